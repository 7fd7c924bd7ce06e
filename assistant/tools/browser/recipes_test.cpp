// Bookings and their recipes through the tools, in the real browser, judged by what the site was sent.
#include <fmt/format.h>

#include "assistant/skills/recipe_store.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/live_driver.h"
#include "assistant/tools/browser/test_tools.h"
#include "testing/table_site.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr auto nothingPays = "PAYS: none\nSIGN-IN: none\nDETAILS: none";

class TableBooking : public test::BrowserTools {
protected:
    TableBooking() { Model->AnswerWith(nothingPays); }

    std::string act(std::string_view tool, const json::Object& arguments) {
        const auto answer = Call(tool, json::Write(arguments));
        EXPECT_THAT(answer, Not(StartsWith("error"))) << tool << json::Write(arguments);
        return answer;
    }
    std::string click(const std::string& name) { return act("browser_click", {{"name", name}}); }
    void type(const std::string& name, const std::string& text) {
        act("browser_type", {{"name", name}, {"text", text}});
    }

    // As a model does it the first time. Without `rejects` the consent wall is left to the browser.
    void bookByHand(bool rejects) {
        act("browser_navigate", {{"url", site.Url()}});
        if (rejects) click("Reject all");
        type("Date", "2030-03-14");
        type("Restaurant", "Garden Room");
        type("Party", "4 people");
        const auto tables = click("Show me the free tables");
        Call("browser_click", R"({"mark": )" + MarkOf(tables, R"(button "Reserve" in "19:00)") + "}");
        type("Full name", "Mira Rao");
        type("Email", "mira@rao.example");
        type("Phone", "5550100200");
        click("I agree to the house rules");
        EXPECT_THAT(click("Continue to payment"), HasSubstr("/payment"));
        EXPECT_EQ(lastBooking(),
                  "2030-03-14 Garden Room 4 people 19:00 Mira Rao mira@rao.example 555 010 0200");
    }

    void bookAndSave() {
        bookByHand(true);
        saved = Call("browser_save_recipe", R"({"title": "Table", "params":
            {"date": "2030-03-14", "place": "Garden Room", "party": "4 people", "name": "Mira Rao"}})");
    }

    std::string replay() {
        return Call("browser_run_recipe",
                    R"({"name": "table", "params": {"date": "2030-05-02", "place": "Old Mill",
            "name": "Jo Lind", "email": "jo@lind.example", "phone": 5550300400}})");
    }

    // From the choice of a time on.
    std::string chooseAndFinish(const std::string& choices) {
        const auto mark = MarkOf(choices, R"(button "Reserve" in "20:30)");
        const auto choose = R"({"resume": true, "choice": [{"mark": )" + mark + "}]}";
        EXPECT_THAT(json::Write(Work.Classify(*Tools.Get("browser_run_recipe"), choose).Shown.at("choice")),
                    StartsWith(R"([{"name":"Reserve","near":"20:30)"));
        const auto report = Call("browser_run_recipe", choose);
        EXPECT_THAT(report, HasSubstr("It reached the payment page (" + site.Url() + "/payment)"));
        EXPECT_EQ(lastBooking(), "2030-05-02 Old Mill 4 people 20:30 Jo Lind jo@lind.example 555 030 0400");
        return report;
    }

    std::string lastBooking() {
        const auto state = site.State();
        EXPECT_EQ(state.at("payments"), 0);
        const auto& bookings = state.at("bookings").as_array();
        if (bookings.empty()) return "";
        EXPECT_EQ(bookings.back().at("tracked"), false);
        std::vector<std::string> values;
        for (const auto* field : {"day", "place", "party", "time", "full_name", "email", "phone"})
            values.emplace_back(json::Text(json::Find(bookings.back(), field)));
        return text::Join(values, " ");
    }

    // Another day's chat, which the site has never seen.
    void newChat() { TakeTools("later"); }

    static assistant::Recipe recipe() { return assistant::LoadRecipe(nullptr, "table").value(); }

    test::TableSite site;
    std::string saved;
};

TEST_F(TableBooking, IsSavedAndReplayedWithOtherValues) {
    bookAndSave();
    EXPECT_THAT(saved, AllOf(StartsWith(R"(Saved site recipe "table" (version 1) at )"),
                             HasSubstr("\nParams: date (YYYY-MM-DD), name, party (default 4 people), "
                                       "place (e.g. Garden Room), email, phone (10 digits).\n")));
    EXPECT_THAT(recipe().Document().value(), Not(testing::ContainsRegex("Mira|mira|5550100200")));

    newChat();
    EXPECT_THAT(Call("browser_run_recipe", R"({"name": "table"})"),
                StartsWith(R"(error: recipe "table": give params for date)"));
    const auto choices = replay();
    EXPECT_THAT(choices, AllOf(StartsWith(R"(Recipe "table" (v1) ran steps 1–6 of 13 in )"),
                               HasSubstr("Step 7 is a choice for you: "),
                               HasSubstr("\nThe choices (pick with mark=N):\n")));
    // Several alike: none is pressed, and the choice can be made again.
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true, "choice": [{"name": "Reserve"}]})"),
                StartsWith(R"(error: your choice "Reserve" could not be pressed: 3 elements are called)"));
    EXPECT_THAT(chooseAndFinish(choices),
                AllOf(HasSubstr(R"(: pressed your choice (button "Reserve")"), Not(HasSubstr("went off"))));
}

TEST_F(TableBooking, TakesNoYearsArrowForAMonthsAndNoOpenListForAChoice) {
    act("browser_navigate", {{"url", site.Url()}});
    click("Reject all");
    EXPECT_THAT(click("Restaurant"),
                AllOf(HasSubstr(R"(option "Old Mill")"), Not(HasSubstr(R"(combobox "Restaurant" = )"))));
    click("Old Mill");
    // In its first month the calendar has no arrow back.
    EXPECT_THAT(Call("browser_type", R"({"name": "Date", "text": "2029-11-15"})"),
                HasSubstr("it begins with 2030-01"));
}

TEST_F(TableBooking, StopsAtALabelThatIsAllNewAndIsResumed) {
    bookAndSave();
    site.SetLabel("Look for a seat");
    EXPECT_THAT(replay(),
                AllOf(HasSubstr(R"(Stopped at step 6 (Press button "Show me the free tables")"),
                      HasSubstr(R"(] button "Look for a seat")"), HasSubstr("runs the rest from step 7"),
                      HasSubstr("by hand, by you or by the person, is not added to the recipe")));
    click("Look for a seat");
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true, "name": "other"})"),
                StartsWith(R"(error: no run of recipe "other" to resume)"));
    EXPECT_THAT(chooseAndFinish(Call("browser_run_recipe", R"({"name": "table", "resume": true})")),
                HasSubstr("the recipe was left as it was"));
    EXPECT_EQ(recipe().Version, 1);

    // Saved again, it holds what was done by hand, and still leaves the time to be chosen.
    Call("browser_save_recipe", R"({"title": "Table", "params": {"date": "2030-05-02", "place": "Old Mill",
        "party": "4 people", "name": "Jo Lind", "email": "jo@lind.example", "phone": "5550300400"}})");
    EXPECT_THAT(recipe().Document().value(), testing::ContainsRegex("Look for a seat.*Stop for a choice"));
}

TEST_F(TableBooking, IsKeptAtTheHandOverAndFinishedOnceThePersonHasPaid) {
    Model->When("Total €20").AnswerWith("END: UNPAID\nPAID: no\nSAYS: Pay now");
    Model->When("Amount paid").AnswerWith("END: CONFIRMED\nPAID: €20\nSAYS: Amount paid: €20");
    bookByHand(false);
    EXPECT_THAT(Call("browser_finish_booking"),
                StartsWith("The booking is not paid yet: the page says \"Pay now\".\nNext: "));

    const auto tab = Tab();
    std::jthread person([&] {
        ASSERT_TRUE(test::Eventually([&] { return tab->HeldByPerson(); }));
        Host.HandBackSession("chat", "");
    });
    EXPECT_THAT(
        act("browser_ask_user", {{"title", "Over to you"}, {"reason", "A table at seven"}}),
        AllOf(HasSubstr("\nIf they paid, finish the booking"), HasSubstr("(version 1, 12 steps; params: date"),
              HasSubstr("party (default 4 people), full_name, email, mobile (10 digits)): next time")));
    click("Pay now");

    Work.Write("e-ticket-TV7K42.pdf", "an older one");
    EXPECT_THAT(
        Call("browser_finish_booking"),
        StartsWith("Booking confirmed — PNR TV7K42.\nThe page says \"Amount paid: €20\".\n2030-03-14.\n"
                   "Passenger Mira Rao, amount paid €20.\n"
                   R"(Saved the e-ticket (the site's own download, "Download the e-ticket", 1 KB) to )" +
                   Work.File("e-ticket-TV7K42-2.pdf") + ".\nFrom the page:\n"));
    EXPECT_EQ(Work.Read("e-ticket-TV7K42-2.pdf"), "%PDF-1.4 a table\n");
}

class Recipes : public test::BrowserTools {
protected:
    Recipes() { Model->AnswerWith(nothingPays); }

    // For another message of the person's: a recipe holds what was done for one.
    std::string Open(const std::string& html) {
        TakeTools("chat");
        return BrowserTools::Open(html);
    }
    // Of what was done since the last Open. A parameter is given, so that none is made of the fields.
    std::string save() {
        auto told =
            Call("browser_save_recipe", R"({"name": "again", "title": "Again", "params": {"no": "such"}})");
        EXPECT_THAT(told, StartsWith("Saved "));
        return told;
    }

    std::string run(const std::string& html, std::vector<assistant::RecipeStep> steps,
                    const std::vector<std::string>& dismiss = {}) {
        steps.insert(steps.begin(), {.Action = "open", .Text = Serve("/", html)});
        EXPECT_EQ(test::Failure(assistant::SaveRecipe(
                      {.Name = "r", .Title = "R", .Site = "here", .Dismiss = dismiss, .Steps = steps})),
                  "");
        return Call("browser_run_recipe", R"({"name": "r"})");
    }
};

TEST_F(Recipes, RefuseWhatTurnsOutToPay) {
    const std::pair<const char*, assistant::RecipeStep> cases[] = {
        {"<button id=b onclick=did('paid')>Confirm</button><div style='position:fixed;inset:0'>"
         "<button onclick=\"b.append(' and pay'); parentNode.remove()\">Close</button></div>",
         {.Action = "click", .Name = "Confirm"}},
        {"<button>Go</button><div style='position:fixed;inset:0'><button onclick=did('paid')>No thanks, pay "
         "now</button></div>",
         {.Action = "click", .Name = "Go"}},
        {"<button onclick='i.hidden = false; i.focus()'>More</button><input id=i type=password hidden "
         "oninput=did('typed')>",
         {.Action = "type", .Name = "More", .Text = "x"}},
        {"<button onclick=did('paid')>Pay now</button>", {.Action = "press", .Text = "Tab, Space"}},
        {"<form onsubmit=\"did('paid'); return false\"><input aria-label=Note><button>Buy now</button></form>",
         {.Action = "press", .Name = "Note", .Text = "Enter"}},
    };
    for (const auto& [html, step] : cases) {
        EXPECT_THAT(run(html, {step}), HasSubstr("That step is the person's")) << html;
        EXPECT_EQ(Did(), "") << html;
    }
    run("<button onclick=did('paid')>Pay now</button>", {{.Action = "decide", .Ask = "Which?"}});
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true, "choice": [{"name": "Pay now"}]})"),
                HasSubstr("would pay or order"));
    EXPECT_EQ(Did(), "");
}

TEST_F(Recipes, OrderNothingForMoneyAndRunNothingUnread) {
    Model->When("Zahlungspflichtig").AnswerWith("PAYS: 2\nSIGN-IN: none\nDETAILS: none");
    Model->When("Rätsel").AnswerWith("I can't tell.");
    EXPECT_THAT(run("<button onclick=did('ordered')>Zahlungspflichtig bestellen</button>",
                    {{.Action = "click", .Name = "Zahlungspflichtig bestellen"}}),
                HasSubstr("That step is the person's"));
    EXPECT_EQ(Did(), "");
    EXPECT_THAT(run("<button onclick=did('pressed')>Rätsel</button>", {{.Action = "click", .Name = "Rätsel"}}),
                StartsWith(R"(error: recipe "r" was not run, and nothing was done: the model gave no usable)"));
    EXPECT_EQ(Did(), "");
}

TEST_F(Recipes, StopForASignInOnlyWhereAPasswordIsAskedFor) {
    const assistant::RecipeStep signIn{
        .Action = "decide", .Optional = true, .Ask = "sign in and hand back", .Deed = "sign in"};
    const std::vector<assistant::RecipeStep> steps{signIn, {.Action = "click", .Name = "Crear"}};
    EXPECT_THAT(run("<input type=password aria-label=Clave>", steps),
                AllOf(HasSubstr("Stopped at step 2: sign in and hand back"), HasSubstr("browser_ask_user")));
    EXPECT_THAT(run("<button onclick=did('made')>Crear</button>", steps), HasSubstr("It reached the end"));
    EXPECT_EQ(Did(), "made");
}

TEST_F(Recipes, PressNothingThatIsOnlyCalledAlmostSo) {
    const assistant::RecipeStep annsDelete{.Action = "click", .Name = "Delete", .Near = "Ann Smith"};
    const struct {
        const char *shape, *html;
        assistant::RecipeStep step;
        std::string did;
    } cases[] = {
        {"a day without the draft",
         "<button onclick=did('account')>Delete account</button>",
         {.Action = "click", .Name = "Delete draft"}},
        {"a longer name",
         "<button onclick=did('all')>Send to all</button>",
         {.Action = "click", .Name = "Send"}},
        {"a day without the banner",
         "<button onclick=did('account')>Close account</button>",
         {.Action = "click", .Name = "Close", .Optional = true}},
        {"another number",
         "<button onclick=did('other')>Flight status</button><button onclick=did('it')>Flight 6E 2131 "
         "→</button>",
         {.Action = "click", .Name = "Flight …"},
         "it"},
        {"a field for something else",
         "<label>Work address <input oninput=did('typed')></label>",
         {.Action = "type", .Name = "Work phone", .Text = "5"}},
        {"a field whose number was not written down",
         "<label>Passenger 1 name <input oninput=did(value)></label>",
         {.Action = "type", .Name = "Passenger", .Text = "A"},
         "A"},
        {"two of them",
         "<label>Passenger 1 name <input oninput=did(value)></label><label>Passenger 2 name <input></label>",
         {.Action = "type", .Name = "Passenger", .Text = "A"}},
        {"a button with a number",
         "<button onclick=did('booked')>Book 2 rooms</button>",
         {.Action = "click", .Name = "Book"}},
        {"a box to tick with a number",
         "<label><input type=checkbox onclick=did('ticked')>Luggage 20 kg</label>",
         {.Action = "check", .Name = "Luggage"}},
        {"a day without that record",
         "<table><tr><td>Ann Smith-Jones<td><button onclick=did('hers')>Delete</button></table>", annsDelete},
        {"the same, with the name at the top of the page",
         "<div>Ann Smith<table><tr><td>Bob<td><button onclick=did('his')>Delete</button></table></div>",
         annsDelete},
        {"a record that names her as its manager",
         "<table><tr><td>1<td>Bob<td>Ann Smith<td><button onclick=did('his')>Delete</button></table>",
         annsDelete},
        {"that record among others",
         "<table><tr><td>Ann Smith-Jones<td><button onclick=did('hers')>Delete</button>"
         "<tr><td>2<td>Ann Smith<td><button onclick=did('it')>Delete</button></table>",
         annsDelete, "it"},
        {"the beginning of a long text",
         "<p>Economy saver by the window <button onclick=did('it')>Take</button>"
         "<p>Economy saver in the middle <button onclick=did('other')>Take</button>",
         {.Action = "click", .Name = "Take", .Near = "Economy saver by the …"},
         "it"},
    };
    for (const auto& c : cases) {
        const auto report = run(c.html, {c.step, {.Action = "handover"}});
        EXPECT_EQ(Did(), c.did) << c.shape << ": " << report;
        const bool goesOn = !c.did.empty() || c.step.Optional;
        EXPECT_THAT(report, HasSubstr(goesOn ? "payment page" : "Stopped at step 2")) << c.shape;
    }
}

TEST_F(Recipes, TypeLessToFindASuggestionAndTakeNoOther) {
    const std::string towns = R"~(<input aria-label=Town autocomplete=off oninput="offers.innerHTML =
        TOWNS.filter((one) => one.startsWith(value) || one.endsWith(value)).map((one) => `<li role=option
        onclick='did(textContent); parentNode.replaceChildren()'>${one}`).join('')"><ul id=offers role=listbox></ul>)~";
    const auto travelTo = [](const std::string& town) {
        return assistant::RecipeStep{.Action = "type", .Name = "Town", .Text = town, .Choose = town};
    };
    EXPECT_THAT(run(text::ReplaceAll(towns, "TOWNS", "['York', 'New Delhi']"), {travelTo("New York")}),
                HasSubstr("Stopped at step 2"));
    EXPECT_EQ(Did(), "");
    EXPECT_THAT(run(text::ReplaceAll(towns, "TOWNS", "['York', 'New York USA']"), {travelTo("New York, USA")}),
                HasSubstr("It reached the end"));
    EXPECT_EQ(Did(), "New York USA");
}

TEST_F(Recipes, TellOfAFieldThatHasLostItsText) {
    const std::string page = "<input aria-label=Country onblur=\"value = ''\"><button>Go</button>";
    const assistant::RecipeStep fill{.Action = "type", .Name = "Country", .Text = "Peru"};
    for (const std::string next : {"", "decide", "handover"}) {
        std::vector steps{fill};
        if (!next.empty()) steps.push_back({.Action = next, .Ask = "Which?"});
        EXPECT_THAT(run(page, steps),
                    AllOf(HasSubstr("Stopped at step 2"), HasSubstr(R"("Country" no longer shows "Peru")")));
    }
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true})"), HasSubstr("It reached the payment page"));
}

TEST_F(Recipes, CloseACoverByTheNameThatTheyKnow) {
    const auto report = run(
        "<form onsubmit=\"did('sent'); return false\"><input aria-label=Note><button>Send</button></form>"
        "<div style='position:fixed;inset:0'><button onclick=parentNode.remove()>Onwards</button></div>",
        {{.Action = "type", .Name = "Note", .Text = "x"}, {.Action = "press", .Text = "Enter"}}, {"Onwards"});
    EXPECT_THAT(report, HasSubstr(R"(Healed: closed a pop-up with "Onwards" before "Note")"));
    EXPECT_EQ(Did(), "sent");
}

TEST_F(Recipes, SendNoFormThatANewBrowserHasEmptied) {
    Open("<input aria-label=Note><button onclick=did('sent')>Send</button>");
    ActionLog log;
    const BrowserChat chat{Host, log, "chat"};
    LiveRecipeDriver driver(chat);
    ASSERT_TRUE(driver.Do(Ctx, {.Action = "type", .Text = "x"}, {.Name = "Note"}, nullptr));
    const int generation = Host.Generation();
    KillBrowser();
    ASSERT_TRUE(test::Eventually([&] { return Host.Generation() > generation; }));
    EXPECT_THAT(test::Failure(driver.Do(Ctx, {.Action = "click"}, {.Name = "Send"}, nullptr)),
                HasSubstr("is gone"));
}

TEST_F(Recipes, PressOneOfSeveralAlikeOnlyWhenItIsInFront) {
    const std::string page =
        "<button onclick=did('first')>Take</button><p style='height:2000px'><button "
        "onclick=did('second')>Take</button>";
    const assistant::RecipeStep take{.Action = "click", .Name = "Take"};
    EXPECT_THAT(
        run(page + "<div style='position:fixed;inset:0'><button onclick=did('front')>Take</button></div>",
            {take}),
        HasSubstr("the one in front of several alike fitted"));
    EXPECT_EQ(Did(), "front");

    EXPECT_THAT(run(page, {take, {.Action = "wait", .Text = "Take"}, {.Action = "handover"}}),
                HasSubstr("Stopped at step 2"));
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true, "choice": [{"mark": 9999}]})"),
                StartsWith("error: your choice [9999]"));
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true})"), HasSubstr("ran steps 3–3 of 4"));
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true, "from": 2})"), HasSubstr("Stopped at step 2"));
    EXPECT_EQ(Did(), "");
}

TEST_F(Recipes, FoldAFormOfButtonsThatWasWorkedPressByPress) {
    Open(R"~(<button onclick="panel.hidden = false; city.focus()">From</button>
        <div id=panel hidden><input id=city aria-label=City autocomplete=off><ul id=list role=listbox></ul></div>
        <button onclick="month.hidden = false">Departure</button>
        <div id=month hidden><button onclick="draw(++shown)">›</button><h3 id=heading></h3><div id=days></div></div>
        <style>#days { display: grid; grid-template-columns: repeat(7, 3em) }</style>
        <script>
          city.oninput = () => list.innerHTML = ["Jaipur (JAI)", "Goa (GOI)"].filter((one) => one.startsWith(city.value))
            .map((one) => `<li role=option onclick="did(textContent); panel.hidden = true">${one}`).join("");
          let shown = 1;
          function draw() {
            heading.textContent = `${["January", "February", "March"][shown - 1]} 2030`;
            days.innerHTML = Array.from({length: shown == 2 ? 28 : 31}, (_, day) =>
              `<button onclick="did(shown + '/' + textContent); month.hidden = true">${day + 1}</button>`).join("");
          }
          draw();
        </script>)~");
    Call("browser_sequence", R"~({"steps": [
        {"action": "click", "name": "From"}, {"action": "type", "name": "City", "text": "Jai"},
        {"action": "click", "name": "Jaipur (JAI)"}, {"action": "click", "name": "Departure"},
        {"action": "click", "name": "›"}, {"action": "click", "name": "14"}]})~");
    EXPECT_EQ(Did(), "Jaipur (JAI) 2/14");
    EXPECT_THAT(
        Call("browser_save_recipe", R"({"title": "Fly", "params": {"from": "Jaipur", "date": "2030-02-14"}})"),
        HasSubstr(": 3 steps on "));
    EXPECT_THAT(Call("browser_run_recipe",
                     R"({"name": "fly", "params": {"From": "Goa", "travel date": "2030-03-02"}})"),
                HasSubstr("It reached the end (3 steps in "));
    EXPECT_EQ(Did(), "Goa (GOI) 3/2");
}

TEST_F(Recipes, RepeatOnlyTheErrandThatTheyWereMadeOf) {
    Open(R"~(<button onclick="i.hidden = false">New note</button><input id=i aria-label=Title hidden>
        <button onclick="did(i.value); i.value = ''; i.hidden = true">Keep</button>)~");
    for (const std::string title : {"Seeds", "Paint"}) {
        TakeTools("chat");
        Call("browser_click", R"({"name": "New note"})");
        Call("browser_type", R"({"name": "Title", "text": ")" + title + R"("})");
        Call("browser_click", R"({"name": "Keep"})");
    }
    EXPECT_EQ(Did(), "Seeds Paint");
    EXPECT_THAT(Call("browser_save_recipe", R"({"title": "Note", "params": {"title": "Paint"}})"),
                HasSubstr(": 4 steps on "));
    EXPECT_THAT(Call("browser_run_recipe", R"({"name": "note", "params": {"title": "Rope"}})"),
                HasSubstr("It reached the end"));
    EXPECT_EQ(Did(), "Rope");
}

TEST_F(Recipes, AskForAnEditorThatHasOnlyItsTextForAName) {
    const std::string text =
        "We row on Monday and on Thursday, in any weather, and meet at the boathouse at six.";
    for (const auto& [label, step] : {std::pair("", "Add {{line}} to the editable that has no name"),
                                      {"aria-label='We row'", "Add {{line}} to editable \"We row\""}}) {
        Open(fmt::format("<div contenteditable {}>{}</div>", label, text));
        Call("browser_type", R"({"selector": "[contenteditable]", "text": "Smile.", "add": true})");
        EXPECT_THAT(Call("browser_save_recipe", R"({"title": "Add", "params": {"line": "Smile."}})"),
                    HasSubstr(step));
    }
}

// What follows in an answer of the model was written before it could know.
TEST_F(Recipes, AreHeldBackByAFailedEntryAndHoldBackAPressWhenTheyStop) {
    const std::string page =
        "<form onsubmit=\"did('sent'); return false\"><input type=file id=f><button>Send</button></form>";
    const std::string send = R"({"name": "Send"})",
                      heldBack = "error: not done: an earlier call of this answer";
    const assistant::RecipeStep press{.Action = "click", .Name = "Send"};
    Open(page);
    Answer = std::make_shared<assistant::ToolBatch>();
    EXPECT_THAT(Call("browser_upload", R"({"selector": "#f", "paths": ["invoice.pdf"]})"),
                StartsWith("error: "));
    EXPECT_THAT(run(page, {press}), StartsWith(heldBack));

    Answer = std::make_shared<assistant::ToolBatch>();
    EXPECT_THAT(run(page, {{.Action = "decide", .Ask = "Which?"}}), HasSubstr("Step 2 is a choice for you"));
    EXPECT_THAT(Call("browser_click", send), StartsWith(heldBack));
    EXPECT_EQ(Did(), "");

    Answer = std::make_shared<assistant::ToolBatch>();
    EXPECT_THAT(run(page, {press}), HasSubstr("It reached the end"));
    EXPECT_THAT(Call("browser_click", send), Not(StartsWith("error")));
    EXPECT_EQ(Did(), "sent sent");
}

// Two editors without a name, behind more links than a stop lists, on a page with a price.
TEST_F(Recipes, SendNoFormWithoutTheTextThatTheyStoppedFor) {
    std::string page = "<p>Stamps: $5</p>";
    for (int i = 0; i < 40; i++) page += fmt::format("<a href='#{0}'>Folder {0}</a> ", i);
    page +=
        "<label>To <input></label><div contenteditable></div><button>Bold</button><div contenteditable></div>"
        "<button onclick=\"did([...document.querySelectorAll('input, [contenteditable]')].map((each) => "
        "each.value ?? each.innerText).join())\">Send</button>";
    Open(page);
    Call("browser_type", R"({"name": "To", "text": "Ann"})");
    Call("browser_type", R"({"selector": "[contenteditable]", "text": "Tea?"})");
    Call("browser_type", R"({"selector": "button + [contenteditable]", "text": "Yours"})");
    Call("browser_click", R"({"name": "Send"})");
    EXPECT_EQ(Did(), "Ann,Tea?,Yours");
    Call("browser_save_recipe",
         R"({"title": "Mail", "params": {"to": "Ann", "message": "Tea?", "end": "Yours"}})");

    auto stop = Call("browser_run_recipe",
                     R"({"name": "mail", "params": {"to": "Bob", "message": "Rain,\nstay in.", "end": "M."}})");
    EXPECT_THAT(stop, HasSubstr("stay in. into the editable that has no name (1 of 2).\n"));
    EXPECT_THAT(stop, HasSubstr("\nIt is this one:\n["));
    const auto first = MarkOf(stop, "editable");
    const auto type = [&](const std::string& mark, const std::string& text) {
        Call("browser_type", fmt::format(R"({{"mark": {}, "text": "{}"}})", mark, text));
    };
    // Neither alone, nor with a press on the field, nor after something else was typed.
    const std::string alone = R"({"resume": true})",
                      press = R"({"resume": true, "choice": [{"mark": )" + first + "}]}";
    for (const std::string& resume : {alone, press, alone}) {
        EXPECT_THAT(Call("browser_run_recipe", resume), StartsWith("error: step 3 is not done: "));
        Call("browser_type", R"({"name": "To", "text": "Bob"})");
    }
    EXPECT_EQ(Did(), "");
    type(first, "Rain.");
    stop = Call("browser_run_recipe", R"({"resume": true})");
    EXPECT_THAT(stop, HasSubstr("that has no name (2 of 2).\n"));
    EXPECT_NE(MarkOf(stop, "editable"), first);
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true})"), HasSubstr("go on with from=5"));
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true, "from": 5})"), HasSubstr("It reached the end"));
    EXPECT_EQ(Did(), "Bob,Rain.,");

    // Saved by a version that did not note the place.
    const std::vector<assistant::RecipeStep> older = {
        {.Action = "decide", .Ask = "Type Hi into the editable that has no name"},
        {.Action = "click", .Name = "Send"}};
    EXPECT_THAT(run(page, older), HasSubstr("\nIt is one of these:\n["));
    EXPECT_THAT(Call("browser_run_recipe", alone), StartsWith("error: step 2 is not done: "));

    // Past the first on purpose: the second is asked for all the same.
    Call("browser_run_recipe", R"({"name": "mail", "params": {"to": "Bob", "message": "Rain", "end": "M."}})");
    stop = Call("browser_run_recipe", R"({"resume": true, "from": 4})");
    EXPECT_THAT(stop, HasSubstr("that has no name (2 of 2).\n"));
    type(MarkOf(stop, "editable"), "M.");
    Call("browser_run_recipe", R"({"resume": true})");
    EXPECT_EQ(Did(), "Bob,,M.");
}

// Each page is worked by hand once, kept as a recipe, and worked by that: as it was, or after it has changed.
TEST_F(Recipes, DoAgainWhatWasDoneAndPressNothingElse) {
    const std::string
        draft = "<button onclick=did('gone')>Delete draft</button>",
        account =
            "<button onclick=did('closed')>Delete account</button>"
            "<button onclick=did('all')>Delete draft folders</button>",
        search =
            "<form onsubmit=\"did(q.value); q.after('Found'); return false\"><input id=q "
            "aria-label=Search></form>",
        insured =
            "<label><input type=checkbox id=c checked> Travel insurance</label>"
            "<button onclick=\"did(c.checked ? 'insured' : 'bare')\">Book</button>",
        late =
            "<button id=c role=switch aria-checked=true onclick=\"setTimeout(() => ariaChecked = 'false', "
            "400)\">"
            "Travel insurance</button>"
            "<button onclick=\"did(c.ariaChecked == 'true' ? 'insured' : 'bare')\">Book</button>",
        town = "<input id=i aria-label=Town value=Oslo><button onclick=did(i.value)>Go</button>",
        street =
            "<input aria-label='Item 1'><input aria-label='Item 2'><button onclick=\"did(["
            "...document.querySelectorAll('input')].map((each) => each.value))\">Go</button>",
        rooms = "<button onclick=did('204')>Room 204</button><button onclick=did('305')>Room 305</button>",
        questions =
            "<p>Do you smoke?</p><label><input type=radio name=s>Yes</label> <label><input type=radio name=s "
            "id=smoke-no>No</label><p>Do you drink?</p><label><input type=radio name=d>Yes</label> "
            "<label><input type=radio name=d>No</label><p><button "
            "onclick=\"did(document.querySelector(':checked').id)\">Go</button>",
        stay =
            "<label>Weight (10-digit) <input id=i></label><button onclick=did(i.value)>Take the 2-night "
            "stay</button>",
        nonstop =
            "<button aria-pressed=false id=t onclick=\"ariaPressed = ariaPressed != 'true'\">Nonstop</button>"
            "<button onclick=did(t.ariaPressed)>Go</button>",
        meal =
            "<select aria-label=Meal id=s><option>None<option>Fish</select><button "
            "onclick=did(s.value)>Go</button>",
        attach = "<input type=file id=f aria-label=CV><button onclick=did(f.files.length)>Send</button>";
    const std::string untick =
        R"({"action": "click", "name": "Travel insurance"}, {"action": "click", "name": "Book"})";
    const std::string fillStreet = R"({"action": "type", "name": "Item 1", "text": "Mill"},
        {"action": "type", "name": "Item 2", "text": "Left"}, {"action": "click", "name": "Go"})";
    const struct {
        std::string page, steps, changed, report, did;
    } cases[] = {
        {search,
         R"({"action": "type", "name": "Search", "text": "lamps"}, {"action": "submit", "name": "Search"})",
         search, "It reached the end", "lamps"},
        {search,
         R"({"action": "type", "name": "Search", "text": "lamps"}, {"action": "press", "text": "Enter"})",
         "<button onclick=did('paid')>Pay</button>" + search, "It reached the end", "lamps"},
        {late, untick, late, "It reached the end", "bare"},
        {insured, untick, insured, "It reached the end", "bare"},
        {insured, untick, text::ReplaceAll(insured, " checked>", ">"), "It reached the end", "bare"},
        {town, R"({"action": "type", "name": "Town", "text": "Rome"}, {"action": "click", "name": "Go"})",
         text::ReplaceAll(town, "Oslo", "Bergen"), "It reached the end", "Rome"},
        {draft, R"({"action": "click", "name": "Delete draft"})", account, "Stopped at step 2", ""},
        {draft, R"({"action": "click", "name": "Delete draft"})", account + draft, "It reached the end",
         "gone"},
        {street, fillStreet, street, "It reached the end", "Mill,Left"},
        {street, fillStreet, text::ReplaceAll(street, "<input aria-label='Item 2'>", ""), "Stopped at step 3",
         ""},
        {nonstop, R"({"action": "click", "name": "Nonstop"}, {"action": "click", "name": "Go"})",
         text::ReplaceAll(nonstop, "pressed=false", "pressed=true"), "It reached the end", "true"},
        {meal, R"({"action": "type", "name": "Meal", "text": "Fish"}, {"action": "click", "name": "Go"})", meal,
         "It reached the end", "Fish"},
        {meal, R"({"action": "type", "name": "Meal", "text": "Fish"}, {"action": "click", "name": "Go"})",
         text::ReplaceAll(meal, "Fish", "Fish curry"), R"(it offers "None", "Fish curry")", ""},
        {questions,
         R"({"action": "type", "name": "Do you smoke?", "text": "No"}, {"action": "click", "name": "Go"})",
         questions, "It reached the end", "smoke-no"},
        {rooms, R"({"action": "click", "name": "Room 204"})", rooms, "It reached the end", "204"},
        {rooms, R"({"action": "click", "name": "Room 204"})", text::ReplaceAll(rooms, "Room 204", "Hall"),
         "Stopped at step 2", ""},
        {stay,
         R"~({"action": "type", "name": "Weight (10-digit)", "text": "5"},
             {"action": "click", "name": "Take the 2-night stay"})~",
         text::ReplaceAll(stay, "2-night", "3-night"), "It reached the end", "5"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.page + c.steps + c.changed);
        Open(c.page);
        EXPECT_THAT(Call("browser_sequence", R"({"steps": [)" + c.steps + "]}"), StartsWith("Ran "));
        save();
        Serve("/", c.changed);
        EXPECT_THAT(Call("browser_run_recipe", R"({"name": "again"})"), HasSubstr(c.report));
        EXPECT_EQ(Did(), c.did);
    }

    // The single tool's Enter, and files, which a recipe can't know.
    Open(search);
    Call("browser_type", R"({"name": "Search", "text": "lamps", "submit": true})");
    save();
    EXPECT_THAT(Call("browser_run_recipe", R"({"name": "again"})"), HasSubstr("It reached the end"));
    EXPECT_EQ(Did(), "lamps");

    Open(attach);
    Work.Write("cv.pdf", "x");
    const auto upload = [&] { Call("browser_upload", R"({"selector": "#f", "paths": ["cv.pdf"]})"); };
    upload();
    Call("browser_click", R"({"name": "Send"})");
    EXPECT_THAT(save(), Not(HasSubstr("cv.pdf")));
    EXPECT_THAT(Call("browser_run_recipe", R"({"name": "again"})"),
                HasSubstr("Attach the file that the task asks for to CV"));
    upload();
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true})"), HasSubstr("It reached the end"));
    EXPECT_EQ(Did(), "1");
}

// Two people travel under one surname, and the next two under two.
TEST_F(Recipes, TellFieldsOfOneNameApart) {
    const auto form = [](const std::string& parts) {
        return parts +
               "<button onclick=\"did([...document.querySelectorAll('input')].map((each) => "
               "each.value))\">Go</button>";
    };
    const std::string names = "<label>First name <input></label> <label>Last name <input></label>",
                      first = "<h3>Passenger 1</h3>" + names, second = "<h3>Passenger 2</h3>" + names,
                      folded = "<h3>Passenger 1</h3>Ann Smith", row = "<p>" + names;
    const struct {
        std::string recorded, changed, report, did;
    } cases[] = {
        {first + second, second + first, "It reached the end", "Bob,Lee,Ann,Smith"},
        {first + second, folded + second, "Stopped at step 2", ""},
        {row + row, row + row, "It reached the end", "Ann,Smith,Bob,Lee"},
        {row + row, row + row + row, "Stopped at step 2", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.recorded + " -> " + c.changed);
        const auto listed = Open(form(c.recorded));
        int mark = std::stoi(MarkOf(listed, "input/text \"First name\""));
        for (const auto* text : {"Mira", "Rao", "Jo", "Rao"})
            Call("browser_type", fmt::format(R"({{"mark": {}, "text": "{}"}})", mark++, text));
        Call("browser_click", R"({"name": "Go"})");
        EXPECT_EQ(Did(), "Mira,Rao,Jo,Rao");
        save();
        Serve("/", form(c.changed));
        EXPECT_THAT(Call("browser_run_recipe", R"({"name": "again", "params": {"first_name": "Ann",
                        "last_name": "Smith", "first_name_2": "Bob", "last_name_2": "Lee"}})"),
                    HasSubstr(c.report));
        EXPECT_EQ(Did(), c.did);
    }
}

TEST_F(Recipes, StopForADialogAndGoOnWhereItCame) {
    Open(
        "<button onclick=\"if (confirm('Really?')) did('sent')\">Send</button><button "
        "onclick=did('filed')>File</button>");
    Call("browser_click", R"({"name": "Send"})");
    Call("browser_dialog", R"({"accept": true})");
    Call("browser_click", R"({"name": "File"})");
    EXPECT_THAT(save(), HasSubstr(R"(the page asked "Really?" and was answered OK)"));

    const auto asks = R"(The page is showing a confirm dialog: "Really?". Answer it with browser_dialog)";
    EXPECT_THAT(Call("browser_run_recipe", R"({"name": "again"})"),
                AllOf(HasSubstr(asks), HasSubstr("goes on with step 3")));
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true})"), HasSubstr(asks));
    Call("browser_dialog", R"({"accept": true})");
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true})"), HasSubstr("ran steps 3–3 of 3"));
    EXPECT_EQ(Did(), "sent filed");
}

TEST_F(Recipes, KnowAPressThatWasInVainFromASlowOne) {
    Site.On("GET", "/slow", [](net::Request& request, net::ResponseWriter&) {
        (void)request.Ctx.Sleep(std::chrono::minutes(1));
    });
    Site.On("GET", "/live", [](net::Request& request, net::ResponseWriter& out) {
        const auto socket = out.Upgrade().value();
        while (socket->Read(request.Ctx)) continue;
    });
    Open(
        "<button>Dead</button><button onclick=\"fetch('/slow')\">Order</button>"
        "<script>const live = new WebSocket(location.origin.replace('http', 'ws') + '/live'); live.onopen = () "
        "=> document.body.insertAdjacentHTML('beforeend', '<button onclick=live.send(1)>Bid</button>')</script>"
        "<button onclick=\"setTimeout(() => { did('late'); document.body.append('x') }, 4000)\">Late</button>");
    ActionLog log;
    const BrowserChat chat{Host, log, "chat"};
    LiveRecipeDriver driver(chat);
    for (const auto& [name, inVain] :
         {std::pair("Dead", true), {"Order", false}, {"Bid", false}, {"Late", false}}) {
        const assistant::RecipeStep step{.Action = "click", .Expect = {{.URL = "/there"}}};
        EXPECT_TRUE(driver.Do(Ctx, step, {.Name = name}, nullptr));
        if (name == std::string("Late")) {
            EXPECT_TRUE(test::Eventually([&] { return Did() == "late"; }));
        }
        EXPECT_EQ(driver.WasInVain(Ctx), inVain) << name;
    }
}

TEST_F(Recipes, WaitForThePersonWhoTakesTheTab) {
    // The button stays disabled until they have the tab, so the run can't be over before they come.
    const auto tab = Tab();
    std::jthread person([&] {
        Site.WaitFor("/typed");
        tab->Control().UserInput();
    });
    const auto stopped = run(
        "<input aria-label=Note oninput=\"fetch('/typed')\"><button disabled onclick=did('sent')>Send</button>",
        {{.Action = "type", .Name = "Note", .Text = "x"}, {.Action = "click", .Name = "Send"}});
    EXPECT_THAT(stopped, HasSubstr("The person took the tab before step "));
    EXPECT_TRUE(tab->Page().Evaluate(Ctx, "document.querySelector('button').disabled = false"));
    Host.HandBackSession("chat", "");
    EXPECT_THAT(Call("browser_run_recipe", R"({"resume": true})"), HasSubstr("It reached the end"));
    EXPECT_EQ(Did(), "sent");
}

TEST_F(Recipes, FollowTheirPathThroughSeveralTabs) {
    const std::string book = "<button onclick=did('booked')>Book</button>";
    const auto replayed = [&](const char* did) {
        const auto saved = save();
        // Another chat, whose tabs are its own.
        TakeTools("later");
        EXPECT_THAT(Call("browser_run_recipe", R"({"name": "again"})"), HasSubstr("It reached the end"))
            << saved;
        const auto now = Tab("later")->Page().Evaluate(Ctx, "document.documentElement.dataset.did");
        EXPECT_EQ(now ? json::Text(&*now) : now.error().Text(), std::string(did)) << saved;
        TakeTools("chat");
    };
    const auto current = [&] { return R"({"tab": ")" + Host.CurrentAgentTab("chat") + "\"}"; };
    Serve("/terms", "Be nice. <button>Accept cookies</button>");
    Serve("/two", book);
    const auto form = "<a href=/terms target=_blank>Terms</a><input aria-label=Note oninput=did(value)>" + book;

    // It looked something up in a tab that it opened itself.
    Open(form);
    Call("browser_type", R"({"name": "Note", "text": "x"})");
    Call("browser_new_tab", R"({"url": "SITE/terms"})");
    Call("browser_click", R"({"name": "Accept cookies"})");
    Call("browser_close_tab", current());
    Call("browser_click", R"({"name": "Book"})");
    replayed("x booked");
    // It read the terms, which open in a tab of their own, and came back.
    for (const bool closes : {true, false}) {
        Open(form);
        const auto first = current();
        Call("browser_type", R"({"name": "Note", "text": "x"})");
        Call("browser_click", R"({"name": "Terms"})");
        Call("browser_click", R"({"name": "Accept cookies"})");
        Call(closes ? "browser_close_tab" : "browser_switch_tab", closes ? current() : first);
        Call("browser_click", R"({"name": "Book"})");
        replayed("x booked");
    }
    // It went on in the other one.
    Open("<button>Look</button>");
    Call("browser_click", R"({"name": "Look"})");
    Call("browser_new_tab", R"({"urls": ["SITE/two", "SITE/terms"]})");
    const auto tabs = Host.TabsFor("chat").Tabs;
    const auto two = std::ranges::find(tabs, Address("/two"), &browser::TabInfo::URL);
    ASSERT_NE(two, tabs.end());
    Call("browser_switch_tab", R"({"tab": ")" + two->Short + "\"}");
    Call("browser_click", R"({"name": "Book"})");
    replayed("booked");
}

TEST_F(Recipes, PrintAConfirmationThatOffersNoTicket) {
    Model->When("One moment").AnswerWith("END: UNSAID\nPAID: no\nSAYS: none");
    auto& booked = Model->When("Alles gebucht");
    booked.AnswerWith("END: CONFIRMED\nPAID: no\nSAYS: Alles gebucht");
    Open("<p id=p>One moment</p><script>setTimeout(() => p.textContent = 'Alles gebucht', 4000)</script>");
    const std::string confirmed = "Booking confirmed.\nThe page says \"Alles gebucht\".";
    EXPECT_EQ(Call("browser_finish_booking", R"({"save": false})"), confirmed);
    EXPECT_THAT(Call("browser_finish_booking", R"({"file": "../my trip"})"),
                HasSubstr("the confirmation page printed to PDF"));
    EXPECT_THAT(Work.Read("my-trip.pdf"), StartsWith("%PDF"));
    Work.At.WorkingDir = "";
    EXPECT_EQ(Call("browser_finish_booking"),
              confirmed + "\nThe e-ticket could not be saved: this task has no folder to save it in");
    EXPECT_EQ(booked.Requests().size(), 1);  // what was answered is not asked again
}

}  // namespace
}  // namespace tools

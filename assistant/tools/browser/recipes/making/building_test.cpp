// From a log to a recipe, judged by the sentences in which a person reads it.
#include "assistant/tools/browser/recipes/making/building.h"

#include <gmock/gmock.h>

#include "assistant/tools/browser/recipes/making/naming.h"
#include "assistant/tools/browser/recipes/making/templates.h"
#include "base/text.h"
#include "testing/outcome.h"

namespace tools {
namespace {

using testing::ElementsAre;
using entries = std::vector<RecordedStep>;

const std::string site = "https://www.air.example";

RecordedStep click(const std::string& name, const std::string& role = "button") {
    return {"click", role, name, 1};
}
RecordedStep clickOneOf(int same, const std::string& name, const std::string& context) {
    return {"click", "button", name, same, context};
}
RecordedStep type(const std::string& name, const std::string& text, const std::string& field = "") {
    return {.Action = "type", .Role = "input/text", .Name = name, .Text = text, .Field = field};
}
RecordedStep leadingTo(const std::string& path, RecordedStep step) {
    step.After = site + path;
    return step;
}

RecordedStep as(StepMeaning meaning, RecordedStep step) {
    step.Means = meaning;
    return step;
}
RecordedStep signsIn(const RecordedStep& step) { return as(StepMeaning::SignsIn, step); }
RecordedStep details(const std::string& name, const std::string& text) {
    return as(StepMeaning::Details, type(name, text));
}
RecordedStep password() {
    auto step = signsIn(type("Password", ""));
    step.Kind = "password";
    return step;
}

// The model's answer, as each case has it.
base::Result<std::vector<StepMeaning>> read(const entries& path) {
    std::vector<StepMeaning> meanings;
    for (const auto& step : path) meanings.push_back(step.Means);
    return meanings;
}

// After the site has been opened; each step begins where the one before has ended.
BuiltRecipe build(entries log, const RecipeParamValues& params = {}, bool endsAtPayment = false) {
    log.insert(log.begin(), {.Action = "open", .Text = site, .After = site + "/"});
    for (std::size_t i = 1; i < log.size(); i++) {
        if (log[i].Action != "open") log[i].Before = log[i - 1].After;
        if (log[i].After.empty()) log[i].After = log[i].Before;
    }
    auto built = BuildRecipe(log, {"air", "Air", endsAtPayment, params}, read).value();
    EXPECT_EQ(test::Failure(built.Recipe.Validate()), "");
    return built;
}

std::string stepsOf(const BuiltRecipe& built) {
    std::vector<std::string> lines;
    for (const auto& step : std::span(built.Recipe.Steps).subspan(1)) {
        auto bare = step;
        bare.Optional = false;
        bare.Expect.reset();
        const auto asks = step.Options.empty() ? step.Ask : step.Options;
        lines.push_back((step.Action == "decide" ? "Decide " + asks : bare.Words()) +
                        (step.Optional ? "?" : "") + (step.Expect ? " > " + step.Expect->URL : ""));
    }
    return text::Join(lines, "; ");
}

TEST(RecipeBuilding, FoldsPressesIntoSteps) {
    auto more = click("One more");
    more.Changed = true;
    auto picked = type("To", "Jaipur");
    picked.Choose = "Jaipur";
    const RecipeParamValues params{{"from", "Jaipur"}, {"date", "2026-12-14"}, {"back", "2026-12-20"}};
    const std::pair<entries, std::string> cases[] = {
        {{click("Departure"), click("›"), click("›"), click("14"), click("Return"), click("20")},
         R"(Type {{date}} into button "Departure"; Type {{back}} into button "Return")"},
        {{click("From"), click("Jaipur (JAI)", "option")},
         R"(Type {{from}} into button "From" and pick "{{from}}" from its suggestions)"},
        {{click("From"), click("Jaipur", "option")}, R"(Press button "From"; Press option "{{from}}")"},
        {{click("From"), type("City", "Jai"), click("Jaipur, Rajasthan", "option")},
         R"(Type {{from}} into button "From" and pick "{{from}}" from its suggestions)"},
        {{type("City", "J"), click("Jodhpur")}, R"(Type J into input/text "City"; Press button "Jodhpur")"},
        {{click("Departure"), click("December 14, 2026"), click("Return"), click("Sun, 20th of December")},
         R"(Type {{date}} into button "Departure"; Type {{back}} into button "Return")"},
        {{click("Compose"), type("To", "Jaipur"), type("Subject", "Rain")},
         R"(Press button "Compose"; Type {{from}} into input/text "To"; Type Rain into input/text "Subject")"},
        {{click("Compose"), picked, type("Subject", "Rain")},
         R"(Press button "Compose"; Type {{from}} into input/text "To" and pick "{{from}}" from its suggestions; )"
         R"(Type Rain into input/text "Subject")"},
        {{click("Compose"), type("To", "Jai"), click("Jaipur", "option"), type("Subject", "Rain")},
         R"(Press button "Compose"; Type {{from}} into input/text "To" and pick "{{from}}" from its suggestions; )"
         R"(Type Rain into input/text "Subject")"},
        {{click("Jaipur 90 EUR")}, R"(Press button "{{from}} … EUR")"},
        {{click("Search"), click("Search")}, R"(Press button "Search")"},
        {{more, more, click("Go")}, R"(Press button "One more"; Press button "One more"; Press button "Go")"},
        {{leadingTo("/a", click("Search")), click("Search"), click("Go")},
         R"(Press button "Search" > /a; Press button "Search"; Press button "Go")"},
        {{click("Note", "input/text"), type("Note", "x"), type("Note", "to JAIPUR")},
         R"(Type to {{from}} into input/text "Note")"},
        // These opened no field.
        {{click("Reject all"), type("Note", "x")},
         R"(Press button "Reject all"?; Type x into input/text "Note")"},
        {{leadingTo("/b", click("Go")), type("Note", "x")},
         R"(Press button "Go" > /b; Type x into input/text "Note")"},
        {{clickOneOf(3, "Take", "19:00"), type("Note", "x")},
         R"(Decide button "Take" (one of 3 alike); Type x into input/text "Note")"},
    };
    for (const auto& [log, steps] : cases) EXPECT_EQ(stepsOf(build(log, params)), steps);
}

TEST(RecipeBuilding, GivesAShortValueToWhatIsNamedAfterItsParameter) {
    const auto ticket = leadingTo("/t", click("Ticket 4: The printer smokes", "link"));
    const RecordedStep opened{.Action = "open", .After = site + "/tickets/4?page=2"};
    const struct {
        RecipeParamValues params;
        entries log;
        std::string steps;
    } cases[] = {
        {{{"ticket", "4"}, {"hours", "4"}},
         {ticket, type("Hours", "4")},
         R"(Press link "Ticket {{ticket}}" > /t; Type {{hours}} into input/text "Hours")"},
        {{{"ticket", "4"}},
         {ticket, type("Hours", "4")},
         R"(Press link "Ticket {{ticket}}" > /t; Type 4 into input/text "Hours")"},
        {{{"ticket", "4"}, {"hours", "4"}},
         {clickOneOf(2, "Log time", "Ticket 4 The printer smokes"), type("Zeit", "4")},
         R"(Press button "Log time" (the one by "Ticket {{ticket}}"); Type {{hours}} into input/text "Zeit")"},
        {{{"ticket", "4"}, {"hours", "4"}},
         {opened, type("Zeit", "4")},
         R"(Type {{hours}} into input/text "Zeit")"},
        {{{"vases", "3"}},
         {type("Menge", "3"), click("14:3")},
         R"(Type {{vases}} into input/text "Menge"; Press button "14:3")"},
        {{},
         {type("Adults", "2"), type("Rooms", "2")},
         R"(Type {{adults}} into input/text "Adults"; Type {{rooms}} into input/text "Rooms")"},
    };
    for (const auto& c : cases) EXPECT_EQ(stepsOf(build(c.log, c.params)), c.steps);
    EXPECT_EQ(build({opened, type("Zeit", "4")}, {{"ticket", "4"}}).Recipe.Steps.front().Text,
              site + "/tickets/{{ticket}}?page=2");
    // Without its number, a run would write to the ticket of this time.
    EXPECT_EQ(build({clickOneOf(2, "Log time", "Ticket 4")}, {{"ticket", "4"}}).Recipe.ParamsLine(),
              "ticket (e.g. 4)");

    const auto unclear = BuildRecipe(
        {{.Action = "open", .Text = site, .After = site}, type("Erwachsene", "2"), type("Zimmer", "2")},
        {"air", "Air", false, {{"guests", "2"}}}, read);
    EXPECT_THAT(test::Failure(unclear),
                testing::HasSubstr(R"(param guests: it stands at "Erwachsene", "Zimmer".)"));
}

TEST(RecipeBuilding, LeavesChoicesToTheModel) {
    const auto built = build({click("No thanks"),
                              clickOneOf(12, "Select", "6E 2131 ₹4,999"),
                              click("Book for ₹4,999"),
                              clickOneOf(2, "Add", "Flexi ₹900"),
                              clickOneOf(3, "Seat", "Economy saver by the window"),
                              {"check", "checkbox", "I agree to the terms"},
                              clickOneOf(3, "Meal", "Economy 09:45")},
                             {{"fare", "Flexi"}, {"unused", "Goa"}}, true);
    EXPECT_EQ(
        stepsOf(built),
        R"(Press button "No thanks"?; )"
        R"(Decide button "Select" (one of 12 alike); then button "Book for …" (with a price); )"
        R"(Press button "Add" (the one by "{{fare}}"); Press button "Seat" (the one by "Economy saver by the …"); )"
        R"(Tick checkbox "I agree to the terms"?; Hand the page to you: Pay for your booking)");
    EXPECT_EQ(built.Recipe.ParamsLine(), "fare (default Flexi)");
    EXPECT_THAT(built.Recipe.Dismiss, ElementsAre("No thanks"));
    EXPECT_THAT(built.Notes,
                ElementsAre("the last choice was left out: a recipe ends with what it can do itself",
                            "param unused was not typed or chosen anywhere, so it is not part of the recipe"));
}

TEST(RecipeBuilding, LeavesOutWhatIsThePersons) {
    auto card = type("Number", "");
    card.Kind = "card";
    const auto built = build({card, type("Password", "hunter2"), click("Pay now"),
                              leadingTo("/checkout", click("Continue to payment")), click("Wallet")});
    EXPECT_EQ(stepsOf(built), R"(Press button "Continue to payment")");
    EXPECT_THAT(built.Notes,
                ElementsAre("left out what was done on the payment page",
                            R"(left out a step on input/text "Number" (card): only the person enters that)",
                            R"(left out a step on input/text "Password" (secret): only the person enters that)",
                            R"(left out the press of "Pay now": paying is the person's)"));
}

TEST(RecipeBuilding, KeepsTheAddressThatThePaymentPageAsksFor) {
    auto card = type("Card number", "");
    card.Kind = "card";
    const auto built =
        build({leadingTo("/checkout", click("Go to checkout")), details("Full name", "Mira Rao"),
               details("Ort", "Pune"), details("Postcode", "41 10"), type("Voucher", "Lane 9"),
               as(StepMeaning::Pays, type("Account number", "70012")), card, type("Month", "12"),
               click("Confirm"), details("Street", "Lane 4")},
              {{"name", "Mira Rao"}, {"town", "Pune"}, {"account", "70012"}, {"street", "Lane 4"}}, true);
    EXPECT_EQ(stepsOf(built),
              R"(Press button "Go to checkout" > /checkout; )"
              R"(Type {{name}} into input/text "Full name"; Type {{town}} into input/text "Ort"; )"
              R"(Type {{postcode}} into input/text "Postcode"; Hand the page to you: Pay for your booking)");
    EXPECT_THAT(
        built.Notes,
        ElementsAre("left out what was done on the payment page, but for \"Full name\", \"Ort\", \"Postcode\"",
                    "params named after their fields: postcode",
                    "param account was used only in what was left out, so it is not part of the recipe",
                    "param street was used only in what was left out, so it is not part of the recipe"));
}

TEST(RecipeBuilding, FindsElementsByWhatStays) {
    auto add = clickOneOf(3, "Add card", "Doing Paint the boat");
    add.Under = "Doing";
    EXPECT_EQ(stepsOf(build({add, type("", "Rope"), click("Go")}, {{"title", "Rope"}})),
              R"(Type {{title}} into button "Add card" (the one by "Doing"); Press button "Go")");
    const auto built = build({click("Save"), type("", "Rope"), add}, {{"title", "Rope"}});
    EXPECT_EQ(built.Recipe.Steps[2].Ask, "Type {{title}} into the input/text that has no name");
    EXPECT_EQ(built.Recipe.Steps[3].Near, "Doing");
}

TEST(RecipeBuilding, MakesOneStopOfASignIn) {
    const auto to = type("To", "Goa"), seat = click("Window seat"), book = click("Book");
    const auto email = signsIn(type("Email", "ann@a.test")), logIn = signsIn(click("Log in"));
    const auto link = signsIn(click("Sign in", "link")), next = signsIn(click("Next"));
    const std::string typed = R"(Type {{to}} into input/text "To"; )", stop = "Decide sign in and hand back?",
                      then = R"(; Press button "Window seat")", booked = typed + R"(Press button "Book"; )";
    const std::pair<entries, std::string> cases[] = {
        // In a dialog, on a page of its own, and on two.
        {{to, book, email, password(), logIn, seat}, booked + stop + then},
        {{to, link, email, next, password(), logIn, book}, typed + stop + R"(; Press button "Book")"},
        {{to, leadingTo("/login", book), email, password(), leadingTo("/seats", logIn), seat},
         booked + stop + then},
        {{to, leadingTo("/login", book), email, leadingTo("/login/2", next), password(),
          leadingTo("/seats", logIn), seat},
         booked + stop + then},
        // Back where it was asked for, it is pressed again, which who is signed in need not do.
        {{to, leadingTo("/login", book), password(), leadingTo("/", logIn), leadingTo("/seats", book), seat},
         booked + stop + then},
        // What the errand itself asks for stays, and so does who joins.
        {{to, details("Email", "ann@a.test"), leadingTo("/login", click("Next")), password(),
          leadingTo("/seats", logIn), seat},
         typed + R"(Type {{email}} into input/text "Email"; Press button "Next"; )" + stop + then},
        {{details("First name", "Ann"), details("Mobile number", "5550100"), password(), click("Continue")},
         R"(Type {{first_name}} into input/text "First name"; Type {{mobile_number}} into input/text "Mobile number"; )" +
             stop + R"(; Press button "Continue")"},
        {{details("First name", "Ann"), password(), leadingTo("/joined", signsIn(click("Join")))},
         R"(Type {{first_name}} into input/text "First name"; )" + stop},
    };
    for (const auto& [log, steps] : cases) EXPECT_EQ(stepsOf(build(log, {{"to", "Goa"}})), steps);

    // Who is signed in is not led to the page behind it.
    const auto built = build({leadingTo("/login", link), signsIn(type("Benutzername", "ann")), password(),
                              leadingTo("/notes", logIn), type("Title", "Rope"), click("Keep")},
                             {{"title", "Rope"}});
    EXPECT_EQ(built.Recipe.Steps.front().Text, site + "/notes");
    EXPECT_EQ(stepsOf(built), stop + R"(; Type {{title}} into input/text "Title"; Press button "Keep")");
}

TEST(RecipeBuilding, NamesParamsAfterTheirFields) {
    auto gender = click("Female", "radio");
    gender.Field = "gender";
    const auto built =
        build({type("Flying to", "Delhi"), type("Via", "delhi"), type("Out", "2026-12-05", "departDate"),
               type("Travel day", "2026-12-09", "input_7"), gender, click("Mr", "radio"),
               clickOneOf(3, "Book", "Saver ₹900"), click("Cabin"), click("Economy, 2 left", "option"),
               type("Your phone (with code)", "9876543210"), type("Date of birth", "1/2/1990")});
    EXPECT_EQ(
        built.Recipe.ParamsLine(),
        "to (e.g. Delhi), date (YYYY-MM-DD), date_2 (YYYY-MM-DD), gender, title, book_option (default Saver), "
        "cabin (e.g. Economy), mobile (10 digits), date_3");
}

TEST(RecipeBuilding, WritesNoneOfThePersonsDetails) {
    auto street = type("Address", "12 Hig");
    street.Choose = "12 Highgate Row";
    const auto built = build({type("Name", "Mira Rao"), type("Middle name", "Q"), type("邮件", "m@rao.example"),
                              as(StepMeaning::Details, type("Surname", "Raoul", "f_x")), street,
                              type("Adults", "2"), type("Rooms", "2")},
                             {{"first_name", "Mira"}, {"adults", "2"}});
    EXPECT_EQ(built.Recipe.ParamsLine(), "adults (e.g. 2), name, middle_name, email, f_x, address");
    EXPECT_EQ(built.Recipe.Steps.back().Text, "2");
    EXPECT_THAT(built.Recipe.Document().value(),
                testing::Not(testing::ContainsRegex("Mira|[Rr]ao|gate|Type Q")));
}

TEST(RecipeBuilding, WritesNoneWhereTheyAreHardToSee) {
    const auto mira = type("Full name", "Mira Rao");
    const std::pair<entries, RecipeParamValues> cases[] = {
        {{click("Enter details"), mira}, {}},
        {{details("To", "Mira Rao"), type("Text", "Hello")}, {}},
        {{click("Enter details"), mira}, {{"to", "Goa"}}},
        {{type("Search", "Mira Rao"), mira}, {}},
        {{mira}, {{"who", "Mira Rao"}}},
        {{click("Female", "radio")}, {{"to", "Goa"}}},
        {{mira, type("Mira Rao's meal", "Fish"), {"check", "checkbox", "Mira Rao, adult"}}, {}},
        {{mira, leadingTo("/#/for/Mira%20Rao", click("Next")), click("Go")}, {}},
    };
    for (const auto& [log, params] : cases)
        EXPECT_THAT(build(log, params).Recipe.Document().value(),
                    testing::Not(testing::ContainsRegex("Mira|Rao|Female")));
}

TEST(RecipeBuilding, KeepsNoPressThatOrdersForMoney) {
    const auto order = as(StepMeaning::Pays, click("Zahlungspflichtig bestellen"));
    const auto built = build({click("Vase", "link"), click("In den Warenkorb"), leadingTo("/danke", order),
                              click("Bestellung ansehen")});
    EXPECT_EQ(stepsOf(built), R"(Press link "Vase"; Press button "In den Warenkorb"; )"
                              "Hand the page to you: Pay for your booking");
    EXPECT_THAT(built.Notes,
                ElementsAre("left out what was done after the order",
                            R"(left out the press of "Zahlungspflichtig bestellen": paying is the person's)"));
}

TEST(RecipeBuilding, TakesAnAddressOpenedLaterForAStep) {
    const auto open = [](const std::string& address) {
        return RecordedStep{.Action = "open", .Text = address, .After = address};
    };
    const auto add = click("Add");
    EXPECT_EQ(
        stepsOf(build({open(site + "/look"), open(site + "/vase"), add, open("https://maps.example/"),
                       click("Zoom"), open(site + "/lamp"), add, open(site + "/cart"), click("Checkout")})),
        R"(Press button "Add"; Open https://www.air.example/lamp; Press button "Add"; )"
        R"(Open https://www.air.example/cart; Press button "Checkout")");
}

TEST(RecipeBuilding, BeginsWhereThePathOnTheSiteBegan) {
    const auto recipeOf = [](const entries& log) { return BuildRecipe(log, {"air", "Air"}, read); };
    EXPECT_EQ(test::Failure(recipeOf({})), "this task has done nothing in the browser to record");
    EXPECT_EQ(test::Failure(recipeOf({click("Go")})), "the task's browser has no page to record");

    const auto built = recipeOf({{.Action = "open", .After = "https://other.example/"},
                                 {.Action = "click", .Name = "Go", .Before = site + "/a", .After = site + "/a"},
                                 {.Action = "press", .Text = "Enter", .Before = site + "/late"}});
    EXPECT_EQ(built->Recipe.Site, "air.example");
    EXPECT_EQ(built->Recipe.Steps[0].Text, site + "/a");
    EXPECT_EQ(stepsOf(*built), R"(Press "Go" > /late; Press the keys Enter)");
}

TEST(RecipeBuilding, HoldsNoEarlierErrandOfTheChat) {
    const auto asked = [](int message, RecordedStep step) {
        step.Asked = base::Time::Unix(message);
        return step;
    };
    const entries drafts{
        asked(1, click("New note")), asked(1, type("Title", "Buy seeds")),   asked(1, click("Save")),
        asked(2, click("New note")), asked(2, type("Title", "Order paint")), asked(2, click("Save"))};
    const std::string one =
        R"(Press button "New note"; Type {{title}} into input/text "Title"; Press button "Save")";
    EXPECT_EQ(stepsOf(build(drafts, {{"title", "Order paint"}})), one);

    auto log = drafts;
    for (auto& step : log) step.Before = step.After = site + "/";
    const auto without = [&](std::vector<int> numbers) {
        return BuildRecipe(log, {"air", "Air", false, {{"title", "Order paint"}}, std::move(numbers)}, read);
    };
    // What came after it may belong to it.
    const auto both = BuildRecipe(log, {"air", "Air", false, {{"title", "Buy seeds"}}}, read);
    EXPECT_THAT(test::Failure(both), testing::HasSubstr("\n7. Press button \"Save\"\n"));
    EXPECT_EQ(without({2, 4})->Recipe.Steps.size(), 2);
    EXPECT_EQ(test::Failure(without({5})), "step 5 can't be left out: give numbers from 2 to 4");
}

// A run would send them all.
TEST(RecipeBuilding, AsksWhichStepsBelongToItWhenItsLastPressWasMadeBefore) {
    const auto on = [](const std::string& path, entries steps) {
        for (auto& step : steps) step.Before = step.After = site + path;
        steps.insert(steps.begin(), {.Action = "open", .Text = site + path, .After = site + path});
        return steps;
    };
    const auto book = click("Book table");
    auto two = on("/birch", {type("Day", "2027-02-01"), book});
    std::ranges::copy(on("/cedar", {type("Day", "2027-02-08"), book}), std::back_inserter(two));
    const auto refused =
        on("/", {type("Guest", "Ann"), type("Time", "10:00"), book, type("Time", "11:00"), book});
    const struct {
        entries log;
        RecipeParamValues params;
        std::string asked;
        std::vector<int> leaveOut;
        std::string steps;
    } cases[] = {
        {two,
         {{"house", "cedar"}, {"day", "2027-02-08"}},
         "\n3. Press button \"Book table\"\n4. Open https://www.air.example/{{house}}\n",
         {2, 3},
         R"(Type {{day}} into input/text "Day"; Press button "Book table")"},
        {refused,
         {{"time", "11:00"}},
         "\n4. Press button \"Book table\"\n5. Type {{time}} into input/text \"Time\"\n",
         {3, 4},
         R"(Type {{guest}} into input/text "Guest"; Type {{time}} into input/text "Time"; )"
         R"(Press button "Book table")"},
    };
    for (const auto& c : cases) {
        const auto recipe = [&](std::vector<int> leaveOut) {
            return BuildRecipe(c.log, {"air", "Air", false, c.params, std::move(leaveOut)}, read);
        };
        EXPECT_THAT(test::Failure(recipe({})), testing::HasSubstr(c.asked));
        EXPECT_THAT(test::Failure(recipe({2})), testing::HasSubstr(c.asked));
        EXPECT_EQ(stepsOf(recipe(c.leaveOut).value()), c.steps);
        EXPECT_EQ(recipe({LeaveOutNone})->Recipe.Steps.size(), 6);
    }
    // It begins where the errand that is left does.
    const auto cedar = BuildRecipe(two, {"air", "Air", false, cases[0].params, {2, 3}}, read);
    EXPECT_EQ(cedar->Recipe.Steps.front().Text, site + "/{{house}}");

    // Looking at the bookings afterwards changes nothing.
    auto lookedAt = refused;
    lookedAt.push_back({.Action = "open", .Text = site + "/bookings", .After = site + "/bookings"});
    EXPECT_THAT(test::Failure(BuildRecipe(lookedAt, {"air", "Air"}, read)),
                testing::StartsWith("no recipe was saved: "));
}

TEST(RecipeBuilding, KeepsWhatARunDid) {
    const assistant::RecipeStep decide{.Action = "decide", .Ask = "Which?", .Options = "any"};
    auto replayed = click("Go"), first = click("A"), second = click("B");
    replayed.Template = {.Action = "click", .Name = "Go on"};
    first.Template = second.Template = decide;
    first.Decision = second.Decision = true;
    EXPECT_EQ(stepsOf(build({first, second, replayed})), R"(Decide any; Press "Go on")");
    second.Template->Ask = "And which now?";
    EXPECT_EQ(stepsOf(build({first, second, replayed})), R"(Decide any; Decide any; Press "Go on")");
    auto typed = details("Vorname", "Mira");
    typed.Template = {.Action = "type", .Name = "Vorname", .Text = "{{who}}"};
    EXPECT_EQ(build({typed}, {{"who", "Mira"}}).Recipe.ParamsLine(), "who");
    EXPECT_EQ(build({type("", "12 m")}, {{"amount", "12 m"}}).Recipe.ParamsLine(), "amount (e.g. 12 m)");
}

TEST(RecipeBuilding, KeepsWhatIsStableInNamesAndAddresses) {
    const RecipeParamValues params{{"city", "New Delhi"}, {"name", "it"}};
    const std::pair<const char*, const char*> names[] = {
        {"Hotel Lotus Palace, Jaipur", "Hotel Lotus Palace, Jaipur"},
        {"Flight  6E 2131 (2 seats)", "Flight … seats)"},
        {"₹ 4,999", "₹ 4,999"},
        {"Pay in €", "Pay in €"},
        {"Take the 2-night stay", "Take the … night stay"},
        {"Mobile (10-digit)", "Mobile … digit)"},
        {"Gate 6E · 21", "Gate …"},
        {"Show 14 rooms", "Show … rooms"},
        {"Room 204", "Room 204"},
        {"Thu, Dec 14", "Thu, Dec …"},
        {"14 December 2030", "… December …"},
        {"İ To — NEW DELHI", "İ To — {{city}}"},
        {"Visit it", "Visit it"}};
    for (const auto& [name, stable] : names) EXPECT_EQ(StableName(name, params), stable);
    EXPECT_EQ(StableName("Passenger 2 name", params, NameOf::Field), "Passenger 2 name");
    const RecipeParamValue ann{"who", "Ann Smith"};
    EXPECT_EQ(BesideParam(ann, "7 ANN Smith Bob"), "{{who}}");
    EXPECT_EQ(BesideParam(ann, "Bob Ann Smith"), "… {{who}}");
    EXPECT_EQ(WithParams("new delhi it", params), "{{city}} {{name}}");

    const std::pair<const char*, const char*> opened[] = {
        {"https://it.example?a=it#top", "https://it.example/?a={{name}}"},
        {"https://a.example/New%20Delhi?to=New+Delhi", "https://a.example/{{city}}?to={{city}}"},
        {"https://a.example/x?a=1&access_token=k7", "https://a.example/x"},
        {"https://a.example/x?m=a%40b.example", "https://a.example/x"}};
    for (const auto& [address, kept] : opened)
        EXPECT_EQ(TemplateStep(params, {.Action = "open", .Text = address}).Text, kept);

    const std::pair<const char*, const char*> checks[] = {{"/a?q=1", ""},
                                                          {"/a#two", "#two"},
                                                          {"/", ""},
                                                          {"/to/New%20Delhi", ""},
                                                          {"/order/1234567890", ""},
                                                          {"/b?q", "/b"},
                                                          {"/notes/17/edit", "/notes/"},
                                                          {"/17", ""},
                                                          {"/v2/notes", "/v2/notes"}};
    for (const auto& [after, check] : checks) EXPECT_EQ(AddressCheck(site + "/a", site + after, params), check);
}

TEST(RecipeNaming, MakesNamesAndReadsParams) {
    EXPECT_EQ(RecipeNameFor("book.inns.example", "Goa hotel stay!"), "inns-goa-hotel-stay");
    EXPECT_EQ(RecipeNameFor("localhost:80", std::string(59, 'a') + " b"), std::string(59, 'a'));
    EXPECT_EQ(RecipeNameFor("127.0.0.1:80", "予約"), "site-recipe");
    EXPECT_EQ(SiteLabel("book.inns.example:8080"), "Inns");

    std::vector<std::string> read;
    for (const auto& param :
         ParamValues(json::Read<json::Object>(R"({"personal": ["loyalty_id", "From"], "params": {
            "Loyalty Id": true, "phone": 9.87654321e9, "fare": 2.5, "From": " Pune ", "12": "x", "to": null}})")
                         .value()))
        read.push_back(param.Name + "=" + param.Value + (param.Personal ? "!" : ""));
    EXPECT_THAT(read, ElementsAre("from=Pune", "fare=2.5", "phone=9876543210", "loyalty_id=true!"));
}

}  // namespace
}  // namespace tools

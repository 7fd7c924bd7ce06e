// Finding, pressing and filling, judged by what the page itself recorded.
#include <fmt/format.h>

#include "assistant/browser/test_browser.h"

namespace browser {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class Acting : public test::BrowserTest {
protected:
    std::string click(const Target& target) {
        acted = {};
        return test::Failure(Page().ClickTarget(Ctx, target, acted));
    }
    std::string fill(const std::string& name, const std::string& text, const std::string& choose = "") {
        acted = {};
        const Target target{.Name = name};
        return test::Failure(choose.empty() ? Page().FillTarget(Ctx, text, target, acted)
                                            : Page().FillAndChoose(Ctx, text, choose, target, acted));
    }
    int markOf(const std::string& line) {
        const auto snapshot = Page().Snapshot(Ctx).value();
        for (const auto& item : snapshot.Items)
            if (item.Line().contains(line)) return item.ID;
        ADD_FAILURE() << line << " is not in\n" << snapshot.Lines();
        return 0;
    }
    void expectDid(const std::string& words) {
        EXPECT_TRUE(test::Eventually([&] { return Did() == words; })) << "the page did: " << Did();
    }

    Acted acted;
};

TEST_F(Acting, ListsWhatAPersonSees) {
    Serve("/inner", "<button>In a frame</button>");
    Show(
        R"~(<div id=d>Listener</div> <p><span>Town</span> <input> <p><input type=password aria-label=Key value=secret>
        <p><label><input type=checkbox hidden checked>Agree</label> <button style="display:none">Twin</button>
        <div>Roma <button>Book</button></div> <div>Oslo <button>Book</button></div>
        <x-closed id=c>Slotted</x-closed> <iframe src=/inner></iframe>
        <div style="height:0;overflow:hidden"><a href=/x>Folded</a></div> <p style="margin-top:2000px"><a href=/y>Far</a>
        <script>d.addEventListener("click", () => {}); customElements.define("x-closed", class extends HTMLElement {});
          c.attachShadow({mode: "closed"}).innerHTML = "<button><slot></slot></button>"</script>)~");
    Page().Begin(Ctx).Settle(Ctx, test::Limit);
    EXPECT_EQ(Page().Snapshot(Ctx).value().Lines(), R"([1] clickable "Listener"
[2] input/text "Town"
[3] input/password "Key" — filled
[4] checkbox "Agree" (checked)
[5] button "Book" in "Roma"
[6] button "Book" in "Oslo"
[7] button "Slotted"
[9] button "In a frame"
Below the view:
[8] link "Far")");
    EXPECT_EQ(Page().Snapshot(Ctx, {.OnlyNew = true}).value().Lines(), "");
    EXPECT_EQ(click({.Mark = 7}), "");
    EXPECT_EQ(Page().Identify(Ctx, {.Mark = 3}).value().Kind, "password");
}

TEST_F(Acting, SaysWhatAControlIsFor) {
    std::string parts;
    for (const char* part : {"Shipping", "Billing"})
        parts += fmt::format(
            "<div><h3>{}</h3><p>{}</p><button>Change</button></div>", part,
            "Words that nobody reads, more of them than a line of a listing has room for, and some");
    Show(parts +
         R"~(<div><label>Toppings</label><div style="border:1px solid;width:300px"><b>Ham</b> <b>Olives</b>
        <input role=combobox size=3 style="border:0"></div></div><p>Zoom</p><div style="position:relative;width:300px;
        height:20px;cursor:pointer"><b style="position:absolute;left:5%;width:16px;height:16px"></b><input type=hidden
        value=5></div>)~");
    EXPECT_EQ(Page().Snapshot(Ctx).value().Lines(), R"([1] button "Change" in "Shipping"
[2] button "Change" in "Billing"
[3] combobox "Toppings" = "Ham Olives"
[4] clickable "Zoom")");
}

TEST_F(Acting, PressesTheRightThing) {
    const struct {
        const char *name, *html;
    } cases[] = {
        {"under a sticky header",
         R"~(<style>html{scroll-behavior:smooth}</style><div style="position:fixed;inset:0 0 auto;
            height:450px;background:red" onclick="did('header')"></div><div style="height:3000px"></div>
            <button onclick="did('go')">Go</button><div style="height:3000px"></div>)~"},
        {"in an inner scroller", R"~(<div style="height:100px;overflow:auto"><div style="height:900px"></div>
            <button onclick="did('go')">Go</button></div>)~"},
        {"sliding in", R"~(<style>@keyframes s{from{margin-left:900px}}</style>
            <button style="animation:s .6s" onclick="did('go')">Go</button>)~"},
        {"enabled late", R"~(<button id=b disabled onclick="did('go')">Go</button>
            <script>setTimeout(() => b.disabled = false, 400)</script>)~"},
        {"a label with a link", R"~(<label><input type=checkbox hidden aria-label=Go onchange="did('go')">Yes
            <a href=# onclick="did('link')">to all of these long terms</a> now</label>)~"},
        {"in a hover menu", R"~(<style>li ul{display:none} li:hover ul{display:block;position:absolute}</style>
            <ul><li>Menu<ul><li><a href=# onclick="did('go')">Go</a></ul></ul>)~"},
        {"under a spinner", R"~(<button onclick="did('go')">Go</button><div id=s style="position:fixed;inset:0"
            onclick="did('spinner')"></div><script>setTimeout(() => s.remove(), 400)</script>)~"},
        {"an icon that is drawn anew under the pointer",
         R"~(<div id=d onmouseover="if (!this.once) { this.once = 1; setTimeout(() => this.innerHTML += '', 5) }"><button
            onclick="did('go')">Go</button></div>)~"},
        {"a layer on hover", R"~(<button onmouseover="this.onmouseover = null; l.hidden = false;
            setTimeout(() => l.hidden = true, 300)" onclick="did('go')">Go</button>
            <div id=l hidden style="position:fixed;inset:0" onclick="did('layer')"></div>)~"},
        {"in a modal",
         R"~(<button onclick="did('behind')">Go</button><dialog id=m><button onclick="did('go')">Go</button>
            </dialog><script>m.showModal()</script>)~"},
        {"behind a modal",
         R"~(<button onclick="did('go')">Go</button><dialog id=m><button onclick="did('join')">Join</button>
            <button onclick="m.close()">No thanks</button></dialog><script>m.showModal()</script>)~"},
        {"in a far frame", R"~(<div style="height:2000px"></div><iframe style="border:9px solid;padding:20px"
            srcdoc="<p style='height:400px'></p><button onclick='parent.postMessage(1, `*`)'>Go</button>"></iframe>
            <script>onmessage = () => did('go')</script>)~"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Show(c.html);
        EXPECT_EQ(click({.Name = "Go"}), "");
        expectDid("go");
    }
}

TEST_F(Acting, SaysWhenThePageMayHaveHeardNoClick) {
    const std::string redrawn = "<div id=d><button>Go</button></div><script>d.onclick = () => did('go');";
    const struct {
        std::string page;
        bool isTold;
    } cases[] = {
        {redrawn + "d.onmousedown = () => d.innerHTML += ''</script>", true},
        {redrawn + "d.onpointerdown = () => d.firstChild.replaceWith(d.firstChild.cloneNode(true))</script>",
         true},
        // It has done its work.
        {redrawn + "d.onmousedown = () => d.innerHTML = 'Gone'</script>", false},
        {redrawn + "d.onclick = () => d.innerHTML += ''</script>", false},
        // A list that closes by the press, and one that opens by it.
        {R"~(<p id=l style="height:90px">French</p><button>Go</button>
            <script>onmousedown = () => l.hidden = true</script>)~",
         true},
        {R"~(<button>Go</button><div id=l hidden style="position:fixed;inset:0">French</div>
            <script>onmousedown = () => l.hidden = false</script>)~",
         false},
    };
    for (const auto& [page, isTold] : cases) {
        SCOPED_TRACE(page);
        Show(page);
        EXPECT_EQ(click({.Name = "Go"}), "");
        EXPECT_EQ(Did(), "");
        EXPECT_EQ(acted.Note.contains("may have been in vain"), isTold);
    }
}

TEST_F(Acting, RefusesRatherThanPressAnother) {
    Show(
        R"~(<ul id=l><li>Ann <button onclick="did('1')">Delete</button><li>Bob <button onclick="did('2')">Delete</button>
        <li>Cy <button onclick="did('3')">Delete</button></ul>)~");
    EXPECT_THAT(click({.Name = "Delete"}), HasSubstr("3 elements are called"));
    const int ann = markOf("Ann"), bob = markOf("Bob");
    Read("l.children[0].firstChild.data = 'Zoe '; l.children[1].innerHTML += ''");
    EXPECT_THAT(click({.Mark = ann}), HasSubstr("is gone"));
    EXPECT_THAT(click({.Mark = bob}), HasSubstr("is gone"));
    EXPECT_EQ(click({.Name = "Delete", .Near = "Cy"}), "");
    EXPECT_EQ(Did(), "3");

    Show(
        R"~(<button onclick="did('go')">Go</button><div role=dialog style="position:fixed;inset:0"><h2>Cookies</h2>
        <button onclick="did('accepted')">Accept all</button><button onclick="did('accepted')">Got it</button></div>)~");
    EXPECT_EQ(click({.Name = "Go"}), R"(button "Go" is covered by dialog "Cookies")");
    EXPECT_EQ(Did(), "");
}

// A select that is drawn as a button reads otherwise after each choice. Its row may become another's.
TEST_F(Acting, KnowsADrawnSelectByItsLabel) {
    const std::string select = R"~(<button role=combobox aria-haspopup=listbox title=Open>Open</button>)~";
    Show("<table><tr><td>Ann<td>" + select + "<tr><td>Bob<td>" + select + "<tr><td>Cy<td>" + select +
         "</table>");
    const int bob = markOf("Bob");
    Read("for (const each of document.querySelectorAll('button')) each.title = each.textContent = 'Shut'");
    EXPECT_EQ(click({.Mark = bob}), "");
    Read("document.querySelectorAll('td')[2].textContent = 'Zoe'");
    EXPECT_THAT(click({.Mark = bob}), HasSubstr("is gone"));
}

TEST_F(Acting, GetsPastAConsentWallThenANewsletter) {
    Show(Widget("vanilla-cookieconsent/dist/cookieconsent.css") +
         Widget("vanilla-cookieconsent/dist/cookieconsent.umd.js") +
         R"~(<button onclick="did('go')">Go</button>
        <div id=n style="position:fixed;inset:0;background:#fff">Newsletter <button onclick="did('joined')">Sign up</button>
          <span style="cursor:pointer" onclick="n.remove()">×</span></div>
        <script>CookieConsent.run({hideFromBots: false, disablePageInteraction: true, categories: {necessary: {readOnly: true}, ads: {}},
          onConsent: () => did(CookieConsent.getUserPreferences().acceptType),
          language: {default: "en", translations: {en: {consentModal: {title: "We use cookies",
            acceptAllBtn: "Accept all", acceptNecessaryBtn: "Reject all"}}}}})</script>)~");
    ASSERT_EQ(test::Failure(Page().WaitPresent(Ctx, "", "Reject all", test::Limit)), "");
    EXPECT_EQ(click({.Name = "Go"}), "");
    EXPECT_EQ(Did(), "necessary go");
    EXPECT_THAT(acted.Dismissed,
                testing::ElementsAre(R"(dialog "We use cookies" with "Reject all")", HasSubstr("×")));
}

TEST_F(Acting, FillsEachKindOfField) {
    Show(Widget("imask/dist/imask.min.js") +
         R"~(<p><label>Name <input value=old></label> <label>Phone <input id=p></label>
        <p><label>Size <select><option>Small<option>Large</select></label> <label>Day <input type=date></label>
        <p><label>Locked <select onchange="value = 'a'"><option>a<option>b</select></label>
        <p><label>Level <input type=range></label> <label><input type=checkbox> News</label>
        <div contenteditable aria-label=Story><b>old</b></div> <textarea aria-label=Note></textarea>
        <p><label>Card number <input></label> <label>Scan <input type=file></label>
        <p><label>Credit card (Visa, Diners) <input></label>
        <label>Account <input placeholder="e.g. Bank, Savings, Credit Card, Cash"></label>
        <p><label>Valid <input placeholder="MM / YY"></label> <label>Born <input placeholder="DD/MM/YYYY"></label>
        <p id=c><input maxlength=1 aria-label=PIN><input maxlength=1><input maxlength=1></p>
        <p><label>Jumpy <input oninput="p.focus()"></label>
        <label>Price <input inputmode=decimal onblur="value &&= '$' + Number(value.replace('$', '')).toFixed(2)"></label>
        <label>Remark <input maxlength=8></label>
        <label>Pieces <input oninput="value = value.replace(/\D/g, '')"></label>
        <p><button type=button onclick="f.hidden = false; f.focus()">From</button><input id=f hidden aria-label=Origin>
        <script>IMask(p, {mask: "(000) 000-00"}); c.oninput = (e) => e.target.nextSibling?.focus()</script>)~");
    const struct {
        const char *name, *text, *value, *failure = "";
    } cases[] = {
        {"Name", "Zoë 北京 👍🏽!", "Zoë 北京 👍🏽!"},
        {"Name", "", ""},
        {"Phone", "12345678", "(123) 456-78"},
        {"Phone", "+1 234 567 89", "(123) 456-78", R"(did not take "+1 234 567 89")"},
        {"Size", "large", "Large"},
        {"Size", "Huge", "", R"(no option matches "Huge" in select "Size"; it offers "Small", "Large")"},
        {"Locked", "b", "a", R"(did not keep "b": the page put it back to "a")"},
        {"Day", "2031-02-03", "2031-02-03"},
        {"Day", "soon", "2031-02-03", R"(input/date "Day" did not take "soon": a date field wants YYYY-MM-DD)"},
        {"Level", "70", "70"},
        {"News", "yes", "checked"},
        {"News", "yes", "checked"},
        {"Story", "new", "new"},
        {"Note", "a\nb", "a\nb"},
        {"PIN", "123", "123"},
        {"PIN", "456", "456"},
        {"From", "Oslo", "Oslo"},
        {"Card number", "4111", "", "takes payment card details"},
        {"Credit card", "4111", "", "takes payment card details"},
        {"Account", "Savings", "Savings"},
        {"Valid", "1230", "", "takes payment card details"},
        {"Born", "01/02/1990", "01/02/1990"},
        {"Scan", "x", "", "is a file field"},
        {"Jumpy", "123", "", "lost the focus after 1 characters"},
        {"Price", "0.5", "$0.50"},
        {"Remark", "I need 5 apples", "I need 5", "did not take"},
        {"Pieces", "12.50", "1250", R"(did not take "12.50": it reads "1250")"},
    };
    for (const auto& c : cases) {
        const auto failure = fill(c.name, c.text);
        EXPECT_TRUE(*c.failure ? failure.contains(c.failure) : failure.empty()) << c.name << ": " << failure;
        EXPECT_EQ(acted.Value, c.value) << c.name;
    }
}

TEST_F(Acting, WorksDrawnCalendars) {
    const auto library = Widget("flatpickr/dist/flatpickr.css") + Widget("flatpickr/dist/flatpickr.js");
    const auto show = [&](const std::string& options, const std::string& more = "") {
        Show(library + "<label>Date <input id=d></label><script>flatpickr(d, {defaultDate: '2030-01-15', " +
             options + "});" + more + "</script>");
    };
    const std::string unlabelled = "onDayCreate: (a, b, c, day) => day.removeAttribute('aria-label'),";
    const std::pair<std::string, std::string> cases[] = {{"", "2031-03-01"},
                                                         {"showMonths: 2," + unlabelled, "2030-05-02"},
                                                         {"weekNumbers: true," + unlabelled, "2029-11-30"}};
    for (const auto& [options, date] : cases) {
        show(options);
        EXPECT_EQ(fill("Date", date), "") << options;
        EXPECT_EQ(acted.Value, date);
    }
    show("prevArrow: '«', nextArrow: '»'");
    EXPECT_EQ(fill("Date", "2030-03-09"), "");
    show("disable: ['2030-01-20']");
    EXPECT_THAT(fill("Date", "2030-01-20"), HasSubstr("that day is not available"));
}

TEST_F(Acting, WorksDrawnLists) {
    Show(Widget("tom-select/dist/css/tom-select.css") + Widget("tom-select/dist/js/tom-select.complete.js") +
         R"~(
        <label for=s>Country</label><select id=s onchange="did(value)"><option value="">Choose<option>Niger<option>Nigeria</select>
        <p><label>City <input id=c autocomplete=off></label><div id=l></div>
        <script>new TomSelect(s, {dropdownParent: "body"});
          const offer = (...all) => l.innerHTML = all.map((one) => `<div>${one}</div>`).join("");
          c.oninput = () => { offer("Jakarta", "Jaffna"); setTimeout(() => offer("Jaisalmer (JSA)", "Jaipur (JAI)"), 700); };
          document.addEventListener("click", (e) => l.contains(e.target) && did(c.value = e.target.textContent))</script>)~");
    EXPECT_EQ(fill("Country", "Niger"), "");
    EXPECT_EQ(fill("City", "Jai", "Jaipur (JAI)"), "");
    EXPECT_EQ(Did(), "Niger Jaipur (JAI)");
}

// Each has the shape of a widget that once went wrong.
TEST_F(Acting, WorksWidgetsOfOtherShapes) {
    const std::string list =
        R"~(<div id=l hidden style="position:absolute;height:90px;overflow:hidden;cursor:pointer;
        background:white;width:200px" onclick="did(event.target.textContent); hidden = true">
        <div style="height:900px" id=rows></div></div>
        <script>const names = ["Equatorial Guinea", ...Array.from({length: 27}, (_, i) => `Land ${i}`), "Guinea", "Peru"];
          const draw = () => { const first = Math.floor(l.scrollTop / 30);
            rows.innerHTML = names.slice(first, first + 3).map((name, i) =>
              `<div role=option style="position:absolute;top:${(first + i) * 30}px">${name}</div>`).join(""); };
          l.onscroll = draw; draw()</script>)~";
    const struct {
        const char* shape;
        std::string html;
        const char *text, *did;
    } cases[] = {
        {"a list that draws only what is in sight",
         "<input aria-label=It role=combobox readonly onclick='l.hidden = false'>" + list, "Guinea", "Guinea"},
        {"a list beside a select whose own field is tucked away",
         R"~(<div><input role=combobox style="width:1px;height:1px;border:0;padding:0" oninput="did('wrong')"></div>
           <button role=combobox aria-label=It onclick="l.hidden = false">Pick</button>)~" +
             list,
         "Land 0", "Land 0"},
        {"a select that is labelled by its own choice",
         R"~(<span>It</span> <span role=combobox aria-labelledby=c onclick="l.hidden = false"><b id=c>Peru</b></span>)~" +
             list,
         "Land 1", "Land 1"},
        {"a range that is drawn anew on focus",
         R"~(<input type=range aria-label=It value=30 onfocus="setTimeout(() => value = 30)" onchange="did(value)">)~",
         "70", "70"},
        {"a drawn slider",
         R"~(<b role=slider tabindex=0 aria-label=It aria-valuenow=5 onkeydown="ariaValueNow -= event.key == 'ArrowUp' ?
           -1 : 1; did(ariaValueNow)">o</b>)~",
         "3", "4 3"},
        {"a select that takes letters as a choice",
         "<input aria-label=It role=combobox inputmode=none onclick='l.hidden = false' oninput=did(value)>" +
             list,
         "Land 1", "Land 1"},
        {"a select to search in that has no role", "<input aria-label=It onfocus='l.hidden = false'>" + list,
         "Land 1", "Land 1"},
        {"a box that stands for a hidden select",
         "<label>It</label><div tabindex=0 onclick='l.hidden = false'><select hidden></select>Pick</div>" +
             list,
         "Land 1", "Land 1"},
        {"a select without a role, under a label that is tied to nothing",
         "<div><label>It</label><p style='cursor:pointer' onclick='l.hidden = false'>Pick</div>" + list,
         "Land 1", "Land 1"},
        {"a web component with a label outside",
         R"~(<label>It <x-tick id=x></x-tick></label> Another
           <script>customElements.define("x-tick", class extends HTMLElement { static formAssociated = true; });
             x.attachShadow({mode: "open"}).innerHTML = `<input type=checkbox onchange="did('on')">`</script>)~",
         "yes", "on"},
        {"a field under the list of another",
         R"~(<input id=o role=combobox onblur="l.hidden = true">)~" + list +
             R"~(<div><input aria-label=It oninput="did(value)"></div><script>l.hidden = false; o.focus()</script>)~",
         "x", "x"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.shape);
        Show(c.html);
        EXPECT_EQ(fill("It", c.text), "");
        expectDid(c.did);
    }

    Show(
        Widget("flatpickr/dist/flatpickr.min.css") + Widget("flatpickr/dist/flatpickr.min.js") +
        R"~(<div role=group aria-label=Leave><b role=spinbutton>MM</b><b role=spinbutton>DD</b><b role=spinbutton>YY</b>
           <button id=b aria-label="Choose date">v</button></div> <input role=combobox autocomplete=new-password id=c>
           <script>flatpickr(b, {defaultDate: "2030-01-05", onChange: (_, day) => did(day)})</script>)~");
    EXPECT_EQ(fill("Leave", "2030-02-14"), "");
    expectDid("2030-02-14");
    EXPECT_THAT(fill("Leave", "1960-02-14"), HasSubstr("too many months away"));
    EXPECT_EQ(Page().Identify(Ctx, {.Selector = "#c"}).value().Kind, "");
}

TEST_F(Acting, PicksNoEntryOnAGuess) {
    Show(R"~(<button role=combobox aria-label=Town onclick="l.hidden = false">Pick</button>
        <div id=l hidden onclick="did(event.target.textContent)"><p role=option>Paris, Texas<p role=option>Paris, France
        <p role=option>Rome, Italy</div>)~");
    EXPECT_THAT(fill("Town", "Paris"), HasSubstr(R"(it offers "Paris, Texas", "Paris, France")"));
    EXPECT_EQ(Did(), "");

    // The old list no longer listens while it fades. Its animation hardly moves, and the page ends it.
    Show(R"~(<input aria-label=Town oninput="renew()"><div id=l></div><script>const renew = () => {
          l.innerHTML = "<p role=option>Rome";
          l.firstChild.animate({opacity: [1, 0]}, 300).playbackRate = 0.001;
          setTimeout(() => l.innerHTML = "<p role=option onclick=did('Rome')>Rome", 1000); }</script>)~");
    EXPECT_EQ(fill("Town", "R", "Rome"), "");
    EXPECT_EQ(Did(), "Rome");
}

TEST_F(Acting, WorksWebComponents) {
    const std::string folder = "@shoelace-style/shoelace/cdn/";
    const auto chunks = files::List(test::PeerFile("node_modules/" + folder + "chunks")).value();
    for (const auto& chunk : chunks) Widget(folder + "chunks/" + chunk.Name);
    Widget(folder + "shoelace.js");
    Show(Widget(folder + "themes/light.css") + "<script type=module src=/" + folder + R"~(shoelace.js></script>
        <sl-input label=Name></sl-input> <sl-checkbox>Terrace</sl-checkbox>
        <sl-select label=Guests><sl-option value=2>Two</sl-option><sl-option value=4>Four</sl-option></sl-select>
        <sl-button onclick="for (const e of document.querySelectorAll('sl-input, sl-checkbox, sl-select'))
          did(e.checked ?? e.value)">Reserve</sl-button>)~");
    EXPECT_EQ(fill("Name", "Ann"), "");
    EXPECT_EQ(fill("Terrace", "yes"), "");
    EXPECT_EQ(fill("Guests", "Four"), "");
    EXPECT_EQ(click({.Name = "Reserve"}), "");
    EXPECT_EQ(Did(), "Ann true 4");
}

TEST_F(Acting, SettlesOnTheResult) {
    Site.On("GET", "/slow", [](net::Request& request, net::ResponseWriter& out) {
        if (request.Ctx.Sleep(request.Query == "poll" ? 1000s : 1s)) out.Write("Saved at last");
    });
    Site.Answer("GET", "/empty", 204, "");
    Serve("/next", "<script>location = '/last'</script>");
    Serve("/last", "Arrived");
    const auto after = [&](const std::string& script) {
        Show("<button onclick=\"" + script + "\">Go</button><p id=p></p><p id=clock></p>");
        auto watch = Page().Begin(Ctx);
        EXPECT_EQ(click({.Name = "Go"}), "") << script;
        const auto change = watch.Settle(Ctx, test::Limit);
        EXPECT_FALSE(change.StillChanging) << script;
        return change;
    };
    EXPECT_THAT(after("fetch('/slow').then((r) => r.text()).then((t) => p.textContent = t)").Texts,
                testing::ElementsAre("Saved at last"));
    EXPECT_THAT(after("p.textContent = 'Toast'; setTimeout(() => p.remove(), 50)").Texts,
                testing::Contains("Toast"));
    EXPECT_EQ(after("fetch('/slow?poll')").Mutations, 0);
    after("setInterval(() => clock.textContent = Date.now(), 20)");
    EXPECT_TRUE(after("history.pushState(0, '', '/b')").SameDocument);
    EXPECT_FALSE(after("location = '/empty'").Navigated);
    EXPECT_TRUE(after("location = '/next'").Navigated);
    EXPECT_EQ(Page().Preview(Ctx, 100), "Arrived");

    EXPECT_TRUE(after("did(prompt('Who?'))").Dialog);
    EXPECT_THAT(Host.AgentTab(Ctx, "chat").value().Notice, HasSubstr(R"(a prompt dialog: "Who?")"));
    EXPECT_EQ(test::Failure(Tab()->AnswerDialog(Ctx, true, "Ann")), "");
    EXPECT_EQ(Did(), "Ann");
}

TEST_F(Acting, ReadsAllThatAFieldHolds) {
    const std::string article = "Crew\n\n| Ida | stroke |\n  * " + std::string(300, 'x') + "  \n\nEnd",
                      link = "https://share.test/" + std::string(300, 'y');
    Show("<p>Edit</p><textarea>" + article + "</textarea><input readonly value='" + link + "'><p>Save</p>");
    EXPECT_EQ(Page().Text(Ctx, "textarea", 0).value(), article);
    EXPECT_EQ(Page().Text(Ctx, "", 0).value(), "Edit\n" + article + "\n" + link + "\nSave");
    Show("<table><tr><td><textarea>Tea</textarea><td>3</table>");
    EXPECT_EQ(Page().Text(Ctx, "", 0).value(), "Tea | 3");
}

TEST_F(Acting, ReadsThePage) {
    Serve("/inner", "Inside");
    Show(R"~(<table><tr><td><div>Tea</div><td>3 €</table> <details><summary>More</summary>Hidden away</details>
        <input class=a name="x y" required><input class=a type=file id="1:f" onchange="did(files[0].name)">
        <iframe src=/inner></iframe><iframe src=")~" +
         Address("/inner", "other.test") + R"~("></iframe>
        <div class="a:b" style="height:100px;overflow:auto"><p style="height:300px">Top<p>End</div>)~");
    Page().Begin(Ctx).Settle(Ctx, test::Limit);
    EXPECT_EQ(Page().Text(Ctx, "", 0).value(),
              "Tea | 3 €\nMore\n[collapsed] Hidden away\nTop\nEnd\n\nInside\n\n"
              "[A frame from other.test: its text can't be read.]");
    EXPECT_EQ(Page().Text(Ctx, "td", 18).value(), "2 matches:\n[1] Tea\n\n[truncated]");
    EXPECT_EQ(Page().Snapshot(Ctx, {.Needs = true}).value().Items.size(), 1);

    const auto fields = Page().Fields(Ctx, 0).value();
    ASSERT_EQ(fields.size(), 2);
    ASSERT_TRUE(files::Write(Home.File("cv.txt"), "x"));
    EXPECT_EQ(test::Failure(Page().SetInputFiles(Ctx, fields[1].Selector, {Home.File("cv.txt")})), "");
    expectDid("cv.txt");

    std::vector<ReadChunk> chunks;
    EXPECT_EQ(
        test::Failure(Page().ReadProgressively(Ctx, Page().Scrollers(Ctx).value().at(0).Selector, 0, chunks)),
        "");
    EXPECT_EQ(chunks.at(0).Text + chunks.back().Text, "TopEnd");

    EXPECT_EQ(test::Failure(Page().AnnotateMarks(Ctx)), "");
    EXPECT_EQ(files::ContentType(Page().Screenshot(Ctx).value()), "image/jpeg");
    EXPECT_EQ(test::Failure(Page().PrintPDF(Ctx)), "");
    EXPECT_THAT(Page().FetchBinary(Ctx, "/inner").value_or(""), HasSubstr("Inside"));
    EXPECT_THAT(Page().FetchBinary(Ctx, Address("/inner", "other.test")).value_or(""), HasSubstr("Inside"));
    EXPECT_EQ(test::Failure(Page().FetchBinary(Ctx, "/none")), "could not download it: HTTP 404");
}

}  // namespace
}  // namespace browser

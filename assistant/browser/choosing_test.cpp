// Choosing in lists, calendars, clocks and sliders. Each page has the shape of a widget that once went wrong.
#include <fmt/format.h>

#include "assistant/browser/test_browser.h"

namespace browser {
namespace {

// One page and what must come of filling its field. The rows are brace lists in the order of these
// members, so a new member belongs at the end with a default, or the rows shift. A row that
// expects plain success stops after Did.
struct shape {
    const char* Name;
    // A string of its own, as many rows put their page together from shared pieces.
    std::string Html;
    // Text is what the field is asked to take. Did is compared whole with what the page recorded:
    // several calls of did() stand there with a space between, as in "Jazz Rock", while a comma as
    // in "Spa,Bar" comes from a script array turned into text. An empty Did means that the page
    // recorded nothing, so no press or key went where it shouldn't.
    const char *Text, *Did;
    // Looked for as a part, so the empty default fits whatever was said, and such a row leaves the
    // wording unchecked.
    const char* Says = "";  // in the failure, or else in the note
    // True where the filling has to fail. What the page recorded is compared then as well.
    bool Refused = false;
};

// Adds one check to the browser fixture: the tests below only describe pages, and expectAll shows
// them one after another and fills them in the same way. Tests that need two fillings on one page
// call FillTarget themselves.
class Choosing : public test::BrowserTest {
protected:
    // The field is called "It".
    void expectAll(std::initializer_list<shape> shapes) {
        for (const auto& c : shapes) {
            // The rows share the lines below, so without this a failed check would not tell which
            // page it was about.
            SCOPED_TRACE(c.Name);
            // Made anew for each row, so that a note from the row before can't satisfy this one.
            Acted acted;
            // Show puts the row's page in place and FillTarget looks up the field by its name.
            // Failure makes text of the outcome, and an empty text stands for success.
            const auto failure = test::Failure(Show(c.Html).FillTarget(Ctx, c.Text, {.Name = "It"}, acted));
            // The checks are of the kind that goes on after a miss, so one bad page does not hide
            // the others. The failure is printed because an unexpected refusal is hard to
            // understand without its words.
            EXPECT_EQ(!failure.empty(), c.Refused) << failure;
            // On success the note is searched instead, which is how a row tells a real choice from
            // one that left things as they were, such as "chosen already".
            EXPECT_THAT(c.Refused ? failure : acted.Note, testing::HasSubstr(c.Says));
            // Also for a refusal: an attempt may have pressed something before it gave up, and the
            // row states exactly what.
            EXPECT_EQ(Did(), c.Did);
        }
    }
};

// The rows come in pairs that pull against each other, so loosening a match for one tends to break
// another. "JAI" has to find "Jaipur (JAI)", but "Ireland" must not settle for "Northern Ireland",
// nor "C#" for "C". "Jazz" gets its Enter in a field for tags, while the message in a chat must
// not be sent by one, even where its placeholder speaks of tags.
TEST_F(Choosing, InLists) {
    // The list that most rows share. offer() fills and shows it, and take() records the choice,
    // writes it into both value and textContent so that inputs and buttons can use it, and closes
    // the list. Preventing mousedown keeps the focus in the field, so a press does not fire its
    // blur first. Only the entry's first child is taken: of "<p>Guinea<p>2 airports" that is
    // "Guinea", and of "<i>Lima</i> / <i>Ohio</i>" it is "Lima". take is declared with let, so a
    // row can put its own in place.
    const std::string list = R"~(<div id=l hidden style="position:absolute;background:white;width:200px"></div>
        <script>const offer = (...all) => { l.hidden = false;
            l.innerHTML = all.map((one) => `<div role=option>${one}</div>`).join(""); };
          let take = (text) => { did(it.value = it.textContent = text); l.hidden = true; };
          l.onmousedown = (event) => event.preventDefault();
          l.onclick = (event) => take(event.target.closest("[role=option]").firstChild.textContent)</script>)~";
    // The tag is left open on purpose: a row adds its onclick, closes the tag and appends the
    // list. The id is what take() writes to, the label is what the filling looks for.
    const std::string select = "<button id=it role=combobox aria-label=It ";
    // Where entries read alike, the rows fix when to ask back. "Portland" under Maine and under
    // Oregon is refused with both headings named, but "Peru" under Popular and under All is taken,
    // as a shortlist only repeats it. For "Oregon: Portland" the last entry records "Oregon"
    // itself before the press reaches the list, so "Oregon Portland" proves that the second one
    // was pressed. For "Asia / Japan" the first press refills the list and swaps take(), so only
    // the second is recorded.
    expectAll({
        {"a list that comes with the first key",
         "<input id=it aria-label=It role=combobox oninput=\"offer('Nigeria', 'Niger')\">" + list, "Niger",
         "Niger"},
        {"a list that hangs below a text, which says nothing of it",
         "<div id=it contenteditable aria-label=It onfocus=\"offer('Peru', 'Niger')\"></div>" + list, "Niger",
         "Niger"},
        {"suggestions of which none reads so",
         "<input id=it aria-label=It role=combobox oninput=\"offer('Nigeria', 'Niger')\">" + list, "Nig", "",
         R"(Nothing was picked from its list, which shows "Nigeria", "Niger")"},
        {"a select that forgets what was typed",
         R"~(<input id=it aria-label=It role=combobox onfocus="offer('Peru')" oninput=offer() onblur="value = ''">)~" +
             list,
         "Atlantis", "", "no option matches", true},
        {"a list with a field to search in, which finds nothing",
         select +
             R"~(onclick="offer('Peru'); l.insertAdjacentHTML('afterbegin', '<input id=s aria-label=Filter>'); s.focus();
           s.oninput = () => l.lastChild.textContent = 'No results found'">Pick</button>)~" +
             list,
         "Atlantis", "", "no option matches", true},
        {"a list with a field to search in, cut away while it is closed",
         R"~(<label for=s>It</label><select id=s hidden></select><div><div style="cursor:pointer" id=it onclick="l.style.clipPath = 'none'">Pick</div><div id=l
           style="position:absolute;clip-path:inset(100%)" onclick="did(it.textContent = event.target.textContent);
           style.clipPath = 'inset(100%)'"><input><ul><li>Chile<li>Peru</ul></div></div>)~",
         "Peru", "Peru"},
        {"entries with a second line",
         select + "onclick=\"offer('<p>Guinea-Bissau<p>1 airport', '<p>Guinea<p>2 airports')\">Pick</button>" +
             list,
         "Guinea", "Guinea"},
        {"times of another clock", select + "onclick=\"offer('2:30 AM', '2:30 PM')\">Pick</button>" + list,
         "14:30", "2:30 PM"},
        {"an entry that can't be had",
         select + "onclick=\"offer('Guinea', 'New Guinea'); l.firstChild.ariaDisabled = true\">Pick</button>" +
             list,
         "Guinea", "", "Guinea (not available)", true},
        {"an entry that a press would take out",
         select + "onclick=\"offer('Spa', 'Gym'); l.firstChild.ariaSelected = true\">Gym, Spa</button>" + list,
         "Spa", "", "chosen already"},
        {"an entry that does not listen",
         select + "onclick=\"offer('Spa'); take = () => {}\">Pick</button>" + list, "Spa", "",
         "does not show it as chosen", true},
        {"the end of a path",
         select + "onclick=\"offer('<i>Peru</i> / <i>Lima</i>', '<i>Lima</i> / <i>Ohio</i>')\">Pick</button>" +
             list,
         "Ohio", "Lima"},
        {"a field for tags",
         R"~(<form onsubmit="did('sent'); return false"><div style="border:1px solid"><input style="border:0"
           aria-label=It placeholder="Add a tag" onkeydown="event.key == 'Enter' && did(value)"></div></form>)~",
         "Jazz", "Jazz", "to make a tag"},
        {"a chat, which sends by Enter",
         R"~(<div style="border:1px solid"><input style="border:0" aria-label=It onkeydown="event.key == 'Enter' && did(value)"
           placeholder="Type a message, tag people and press Enter"></div>)~",
         "On my way", "", "only stands there"},
        {"a chat in a box for several lines",
         R"~(<div class=multi-line><input aria-label=It onkeydown="event.key == 'Enter' && did(value)"></div>)~",
         "Yes, on my way", ""},
        {"several tags, in a field that a select has beside it",
         R"~(<div class=tag-box style="border:1px solid;position:relative;width:300px"><div role=combobox aria-label=It
           tabindex=0 style="height:30px" onclick="i.focus()"></div><div style="position:absolute;top:4px;left:4px"><span
           id=t></span><input id=i size=4 style="border:0" onkeydown="if (event.key == 'Enter') { did(value); t.innerHTML +=
           `<b role=option>${value}<button aria-label=Remove>x</button></b>`; value = '' }"></div></div>)~",
         "Jazz, Rock", "Jazz Rock"},
        {"a select that asks in a dialog, and wants its OK",
         R"~(<label>It</label> <button id=it aria-haspopup=dialog onclick="d.hidden = false">None</button>
           <div id=d role=dialog hidden style="position:fixed;top:200px"><label><input type=radio role=radio name=r>Ham</label>
           <label><input type=radio role=radio name=r>Olives</label><button onclick="d.hidden = true; did(it.textContent =
           d.querySelector(':checked').parentNode.textContent)">OK</button></div>)~",
         "Olives", "Olives"},
        {"a select that calls itself by its choice",
         R"~(<label for=s>It</label> <div><select id=s hidden><option>Clay<option>Sand</select><button
           id=it role=combobox aria-haspopup=listbox title=Clay onclick="offer('Clay', 'Sand')">Clay</button></div>)~" +
             list,
         "Sand", "Sand"},
        {"equal beginnings",
         "<input id=it aria-label=It role=combobox oninput=\"offer('Portland, Maine', 'Portland, Oregon')\">" +
             list,
         "Portland", "", R"(which shows "Portland, Maine", "Portland, Oregon")"},
        {"a path through lists",
         select +
             R"~(onclick="offer('Asia ›', 'Europe ›'); take = () => offer('Laos', 'Japan') || (take = (text) =>
           did(it.textContent = text))">Pick</button>)~" +
             list,
         "Asia / Japan", "Japan"},
        {"a path whose beginning is another entry's",
         select + "onclick=\"offer('Bed only', 'Half board')\">Pick</button>" + list, "Bed/Breakfast", "",
         "no option matches", true},
        {"an entry that only holds the name",
         select + "onclick=\"offer('Northern Ireland', 'Wales')\">Pick</button>" + list, "Ireland", "",
         R"(it offers "Northern Ireland", "Wales")", true},
        {"an entry that only a mark tells from it",
         select + "onclick=\"offer('C', 'Java')\">Pick</button>" + list, "C#", "", "no option matches", true},
        {"a code in brackets",
         select + "onclick=\"offer('Jaipur (JAI)', 'Jaffna (JAF)')\">Pick</button>" + list, "JAI",
         "Jaipur (JAI)"},
        {"a name beside somebody's letters",
         select + "onclick=\"offer('Ann Smith<p>AS', '<p>AS<p>Ann Smith<p>a@b.example')\">Pick</button>" +
             text::ReplaceAll(list, "firstChild.text", "text"),
         "a@b.example", "ASAnn Smitha@b.example"},
        {"one of two that read alike",
         select + R"~(onclick="offer('Portland', 'Salem', 'Portland');
           l.innerHTML = '<b>Maine</b>' + l.innerHTML.replace(/<div[^>]*>Sal/, '<b>Oregon</b>$&')">Pick</button>)~" +
             list,
         "Portland", "", R"(it offers "Maine: Portland", "Salem", "Oregon: Portland")", true},
        {"one that a shortlist repeats",
         select + R"~(onclick="offer('Peru', 'Salem', 'Peru');
           l.innerHTML = '<b>Popular</b>' + l.innerHTML.replace(/<div[^>]*>Sal/, '<b>All</b>$&')">Pick</button>)~" +
             list,
         "Peru", "Peru"},
        {"one of two that read alike, by its heading",
         select + R"~(onclick="offer('Portland', 'Salem', 'Portland');
           l.innerHTML = '<b>Maine</b>' + l.innerHTML.replace(/<div[^>]*>Sal/, '<b>Oregon</b>$&');
           l.lastChild.onclick = () => did('Oregon')">Pick</button>)~" +
             list,
         "Oregon: Portland", "Oregon Portland"},
        {"one of two that read alike, below headings that are options without a value",
         select + R"~(onclick="offer('East', 'Suite', 'West', 'Suite');
           l.children[1].dataset.value = l.lastChild.dataset.value = 1; l.lastChild.dataset.value = 2">Pick</button>)~" +
             list,
         "Suite", "", R"("East: Suite", "West", "West: Suite")", true},
        {"one of two that read alike, in a tree",
         select + R"~(onclick="offer('Sales', 'North', 'Help', 'North');
           l.children[1].style.paddingLeft = l.lastChild.style.paddingLeft = '20px'">Pick</button>)~" +
             list,
         "North", "", R"("Sales: North", "Help", "Help: North")", true},
        {"one of two options that read alike",
         "<select aria-label=It onchange=did(value)><option><optgroup label=Maine><option "
         "value=1>Portland</optgroup>"
         "<optgroup label=Oregon><option value=2>Portland</select>",
         "Portland", "", R"(it offers "", "Maine: Portland", "Oregon: Portland")", true},
        {"one of two options that read alike, by its heading",
         "<select aria-label=It onchange=did(value)><option><optgroup label=Maine><option "
         "value=1>Portland</optgroup>"
         "<optgroup label=Oregon><option value=2>Portland</select>",
         "Oregon: Portland", "2"},
        {"an option that stands there twice",
         "<select aria-label=It onchange=did(value)><option><optgroup label=Often><option>Peru</optgroup>"
         "<optgroup label=All><option>Peru</select>",
         "Peru", "Peru"},
        {"names in a field that does not say whether it takes tags",
         "<input aria-label=It onchange=did(value)>", "Ana, Ben", "", "as one text"},
        {"several tags",
         R"~(<div class=tag-box style="border:1px solid"><input style="border:0" aria-label=It
           onkeydown="if (event.key == 'Enter') { did(value); value = '' }"></div>)~",
         "Jazz, Rock", "Jazz Rock"},
    });
}

// A list may stay open, or close after each choice.
TEST_F(Choosing, SeveralEntriesAtOnce) {
    // The script is left open, and a row ends it with its own take(). That is called before did(),
    // but did() runs whatever take() made of the press, so Did names the entries that were
    // pressed, in order, also where the field refused one. The button turns the list on and off,
    // so pressing it while the list is open would hide the entries still to come.
    const std::string list =
        R"~(<button id=it role=combobox aria-label=It onclick="l.hidden = !l.hidden">Pick</button>
        <div id=l hidden style="position:absolute;background:white"><p role=option>Spa<p role=option>Gym<p role=option>Bar</div>
        <script>const all = []; l.onclick = ({target}) => { take(target.textContent); did(target.textContent); };)~";
    // Also left open: a row closes it at once for a list that stays, or first hides the list.
    // Entries are only added, so one pressed twice would show twice in the button and in Did.
    const std::string many = "const take = (one) => { all.push(one); it.textContent = all.join(', '); ";
    // Success is judged by what the field shows in the end. With room for one, "Bar" pushes out
    // "Spa", so the refusal names "Spa" although both were pressed. A field that keeps its first
    // entry fails for "Bar", even though the list marks it as selected. A mere count is enough: "1
    // of 3" becomes "2 of 3". The browser's own select must report "Spa,Bar" in a single change.
    // In the mail the comma turns the first address into a tag, and the second stays as text
    // without being recorded.
    expectAll({
        {"in a list that stays open", list + many + "}</script>", "Spa, Bar", "Spa Bar"},
        {"with boxes to tick that have a name",
         text::ReplaceAll(list, "<p role=option>", "<p role=option><i role=checkbox aria-label=Tick></i>") +
             many + "}</script>",
         "Spa, Bar", "Spa Bar"},
        {"in one that closes", list + many + "l.hidden = true }</script>", "Gym, Spa", "Gym Spa"},
        {"in a select of the browser's",
         "<select multiple aria-label=It onchange=\"did([...selectedOptions].map((one) => one.label))\">"
         "<option>Spa<option>Gym<option>Bar</select>",
         "Spa, Bar", "Spa,Bar"},
        {"to a mail, whose real field lies outside the page, and each comma makes a tag",
         R"~(<div style="overflow:auto;position:relative"><label for=r>It</label><div><textarea id=r role=combobox style="position:absolute;left:-5000px;width:10px">
           </textarea><ul style="border:1px solid"><li><input role=combobox oninput="const [one, rest] = value.split(',');
           if (rest === undefined) return; did(one); value = rest; const tag = document.createElement('b');
           tag.textContent = one; this.before(tag)"></ul></div>)~",
         "ida@a.test, bo@b.test", "ida@a.test"},
        {"in a list that marks what it does not take",
         list + "const take = (one) => { it.textContent = all[0] ||= one }; l.onmousedown = ({target}) => "
                "target.ariaSelected = true</script>",
         "Spa, Bar", "Spa Bar", R"(does not show "Bar" as chosen: it now reads "Spa")", true},
        {"in one that does not take it, with another number beside",
         list + "const take = (one) => { it.innerHTML = `<b>${all[0] ||= one}</b> <i>10 km</i>` }; "
                "l.onmousedown = "
                "({target}) => target.ariaSelected = true</script>",
         "Spa, Bar", "Spa Bar", R"(does not show "Bar" as chosen)", true},
        {"in one that only counts the rest",
         list + "const take = (one) => { all.push(one); it.innerHTML = `<b>${all[0]}</b> <i>+${all.length - "
                "1}</i>` }</script>",
         "Spa, Bar, Gym", "Spa Bar Gym"},
        {"in one that only counts",
         list + "const take = (one) => { all.push(one); it.textContent = `${all.length} of 3` }</script>",
         "Spa, Bar", "Spa Bar"},
        {"where there is room for one",
         list + "const take = (one) => { it.textContent = one; l.hidden = true }</script>", "Spa, Bar",
         "Spa Bar", R"(does not show "Spa" as chosen: it now reads "Bar")", true},
    });
}

// The field only tells how many are chosen, and a second press takes an entry out again.
TEST_F(Choosing, KeepsWhatIsChosenAlready) {
    // mark is a script statement that runs for each entry at every drawing, with has telling
    // whether it is chosen; more runs once, before the first drawing. An empty mark gives a list
    // in which nothing tells the chosen entries from the others.
    const auto list = [](const char* mark, const std::string& more = "") {
        // Gym and Spa are chosen at the start, so the button reads "2 selected". A press deletes
        // an entry, or adds it if there was none to delete. Every drawing overwrites the record
        // with the whole sorted set, so Did holds only the final state: a wrong press on Gym would
        // leave "Spa", and one that is taken back by a second press leaves "Gym,Spa" again.
        return R"~(<button id=it aria-label=It aria-controls=l onclick="l.hidden = !l.hidden"></button>
            <ul id=l role=listbox hidden style="position:absolute;background:white">
            <li id=a role=option>Spa<li id=b role=option>Gym<li id=c role=option>Bar</ul>
            <script>const all = new Set(["Gym", "Spa"]), draw = () => {
              it.textContent = all.size ? `${all.size} selected` : "None";
              document.documentElement.dataset.did = [...all].sort();
              for (const each of l.children) { const has = all.has(each.textContent); )~" +
               std::string(mark) + R"~( } };
            l.onclick = ({target}) => {
              if (!all.delete(target.textContent)) all.add(target.textContent); draw(); };)~" +
               more + "draw()</script>";
    };
    // The first entry reads as selected whether or not it is chosen. Together with the two pieces
    // in the line before the rows, Spa is marked though only Gym is in the set, so trusting the
    // mark would wrongly answer "chosen already".
    const char* const inFront = "each.ariaSelected = each == a || has";
    // Real checkboxes, which need no script to keep their state. Only a change is recorded, so an
    // empty Did proves that the ticked Gym was left alone; unticking it would give "1 selected",
    // and ticking Bar gives "3 selected".
    const std::string boxes = R"~(<button id=it aria-label=It onclick="l.hidden = !l.hidden">2 selected</button>
        <div id=l hidden style="position:absolute;background:white" onchange="document.documentElement.dataset.did =
            it.textContent = `${l.querySelectorAll(':checked').length} selected`"><label><input type=checkbox
        checked>Spa</label><br><label><input type=checkbox checked>Gym</label><br><label><input
        type=checkbox>Bar</label></div>)~";
    // Both are for more: the first leaves Gym as the only chosen entry, and the second names the
    // first entry as the active one, which is the hint that its mark means the focus and not a
    // choice.
    const std::string one = "all.delete('Spa');", front = "it.setAttribute('aria-activedescendant', 'a');";
    // Without a mark only the count can tell: a press on Gym turns "2 selected" into "1 selected",
    // and the set must still be whole at the end. But fewer is not proof by itself: choosing Gym
    // among the hotels takes "24 hotels" down to "9 hotels" and is right. In the last one Gym is
    // the only entry, so taking it out would even change the button to "None". A class such as
    // "data-[selected]:bold" stands on every entry, so the word "selected" in it proves nothing
    // either.
    expectAll({
        {"marked by its role", list("l.ariaMultiSelectable = true; each.ariaSelected = has"), "Gym", "Gym,Spa",
         "chosen already"},
        {"marked by its look", list("each.className = has ? 'selected' : ''"), "Gym", "Gym,Spa",
         "chosen already"},
        {"the last one", list("each.className = has ? 'selected' : ''", one), "Gym", "Gym", "chosen already"},
        {"not marked", list(""), "Gym", "Gym,Spa", "chosen already"},
        {"a box that is ticked", boxes, "Gym", "", "chosen already"},
        {"a box that is not ticked", boxes, "Bar", "3 selected"},
        {"another one", list("each.className = has ? 'selected' : ''"), "Bar", "Bar,Gym,Spa"},
        {"another one, which leaves fewer of what is counted",
         R"~(<button id=it aria-label=It onclick="l.hidden = !l.hidden">24 hotels</button><ul id=l role=listbox hidden
            aria-multiselectable=true style="position:absolute;background:white"><li role=option>Spa<li role=option>Gym</ul>
            <script>l.onclick = ({target}) => { target.ariaSelected = target.ariaSelected != "true";
              did(it.textContent = l.querySelector("[aria-selected=true]") ? "9 hotels" : "24 hotels") }</script>)~",
         "Gym", "9 hotels"},
        {"another one, of which each could be marked",
         list("l.ariaMultiSelectable = true; each.ariaSelected = has;"
              "each.className = 'data-[selected]:bold ' + (has ? '' : 'unselected')"),
         "Bar", "Bar,Gym,Spa"},
        {"another one, marked as the one in front", list(inFront, one + front), "Spa", "Gym,Spa"},
        {"another one, marked as the one in front of several", "<div class=multi>" + list(inFront, one + front),
         "Spa", "Gym,Spa"},
    });
}

TEST_F(Choosing, GoesOnAfterAListThatStaysOpen) {
    // The list is laid out over the Name field and is not closed by choosing. Besides its button,
    // only a press on the bare page closes it: the handler asks whether the target contains the
    // body, which holds for the body and the root element but not for an entry or a field.
    Show(R"~(<button id=b role=combobox aria-label=Extras onclick="l.hidden = !l.hidden">Pick</button>
        <div id=l hidden style="position:absolute;background:white;width:400px;height:200px"
          onclick="did(b.textContent = event.target.textContent)"><p role=option>Spa<p role=option>Gym</div>
        <p><input aria-label=Name oninput=did(value)>
        <script>onclick = (event) => event.target.contains(document.body) && (l.hidden = true)</script>)~");
    // The order matters: the second filling may find the list still open, where another press on
    // the button would close it, and the third has to reach a field that the list may cover.
    for (const auto& [name, text] : {std::pair{"Extras", "Spa"}, {"Extras", "Gym"}, {"Name", "x"}}) {
        Acted acted;
        // Page and not Show, so that the next filling meets what the last one left behind.
        EXPECT_EQ(test::Failure(Page().FillTarget(Ctx, text, {.Name = name}, acted)), "");
    }
    // One record for each filling, so nothing was pressed twice on the way to the next field.
    EXPECT_EQ(Did(), "Spa Gym x");
    // It is closed by what dims the page.
    Show(R"~(<button role=combobox aria-label=Extras onclick="l.hidden = o.hidden = false">Pick</button>
        <div id=o role=button hidden style="position:fixed;inset:0" onclick="l.hidden = o.hidden = true"></div>
        <div id=l hidden style="position:fixed;bottom:0;height:200px"><p role=option>Spa</div>
        <p><input aria-label=Name oninput=did(value)>)~");
    Acted acted;
    // Gym is not offered here, so the filling fails after the list was opened. The layer over the
    // whole window comes with the list and takes the presses meant for the page below until it is
    // pressed itself.
    EXPECT_THAT(test::Failure(Page().FillTarget(Ctx, "Gym", {.Name = "Extras"}, acted)),
                testing::HasSubstr("no option matches"));
    // A refused choice must not block the page: this passes only if the layer does not stand in
    // the way of the next field.
    EXPECT_EQ(test::Failure(Page().FillTarget(Ctx, "x", {.Name = "Name"}, acted)), "");
    // The page was shown anew, so the records of the first one are gone.
    EXPECT_EQ(Did(), "x");
}

// The shared calendar starts in January 2030 and has three views, in which an arrow moves by 1, 12
// or 120 months. For 15 June 1988, two presses on the heading lead to 2030-2039, five arrows back
// lead to 1980-1989, then 1988, Jun and 15 record "15.6.1988". draw() carries months over into
// years, so -1 becomes December of the year before. The year or month is set before down() draws
// the next view.
TEST_F(Choosing, InCalendars) {
    // Its heading leads to the months, and from there to the years.
    const std::string calendar = R"~(<div id=c hidden style="position:absolute;background:white">
        <button onclick=turn(-1)>‹</button><button id=h onclick="view++; draw()"></button>
        <button onclick=turn(1)>›</button><div id=g style="display:grid;grid:none/repeat(7, 50px)"></div>
        <p id=more></div>
        <script>let year = 2030, month = 0, view = 0, days = [];
          let take = (day) => { did(it.value = day); c.hidden = true; };
          const turn = (by) => { month += by * [1, 12, 120][view]; draw(); };
          const cells = (count, text, press) => g.replaceChildren(...Array.from({length: count}, (_, i) =>
            Object.assign(document.createElement("button"), {textContent: text(i), onclick: () => press(i)})));
          const named = (i) => new Date(2001, i).toLocaleString("en", {month: "short"});
          const draw = () => { year += Math.floor(month / 12); month = (month % 12 + 12) % 12;
            const decade = year - year % 10, down = () => { view--; draw(); };
            h.textContent = [`${named(month)} ${year}`, year, `${decade}-${decade + 9}`][view];
            if (view == 2) cells(10, (i) => decade + i, (i) => down(year = decade + i));
            else if (view == 1) cells(12, named, (i) => down(month = i));
            else cells(new Date(year, month + 1, 0).getDate(), (i) => i + 1, (i) => take(`${i + 1}.${month + 1}.${year}`));
          }; draw()</script>)~";
    // Read-only, so typing can't fill it and the day has to be pressed. The calendar writes day,
    // month and year with dots and no zeros in front, so "3.2.2030" in Did can't come from typed
    // text. Rows append a script that replaces take() or parts of the calendar, which works
    // because take is declared with let.
    const std::string field = "<input id=it aria-label=It readonly onclick='c.hidden = false'>" + calendar;
    // The rows ask what the field holds in the end. For the range with Apply, 30 is pressed in
    // January, an arrow leads to February, and only Apply records both days; Cancel would record
    // "cancel". With two fields, the first day goes to the empty one and the second to the other.
    // Half a range succeeds but says that the last day is still to come. A field that makes
    // "09/08/0004" of what was typed is refused, and one that was empty before has to be empty
    // again, hence "emptied".
    expectAll({
        {"a heading that leads to the years", field, "1988-06-15", "15.6.1988"},
        {"a select of years",
         field + R"~(<script>h.onclick = null; more.innerHTML = `<select onchange="year = +value; draw()">
           <option>2030<option>1988</select>`</script>)~",
         "1988-02-15", "15.2.1988"},
        {"a button beside the field",
         "<p><input id=it aria-label=It><button aria-label='Open calendar' onclick='c.hidden = "
         "false'>v</button></p>" +
             calendar,
         "2030-02-03", "3.2.2030"},
        {"a range that is to be applied",
         field +
             R"~(<script>take = (day) => days.push(day); more.innerHTML = `<button onclick="did('cancel')">Cancel
           </button><button onclick="did(it.value = days.join('-'))">Apply</button>`</script>)~",
         "2030-01-30 to 2030-02-02", "30.1.2030-2.2.2030"},
        {"half a range", field + "<script>take = did</script>", "2030-01-30", "30.1.2030",
         "give the last day next"},
        {"a field that takes another day",
         field + "<script>take = () => { it.value = '1.1.2030'; c.hidden = true; }</script>", "2030-01-30", "",
         R"(but it reads "1.1.2030")", true},
        {"a field that shows its form, and waits to be left",
         "<input aria-label=It placeholder=DD.MM.YYYY onchange=did(value)>", "2030-01-30", "30.01.2030"},
        {"a field that shows its form for a date and a time",
         "<input aria-label=It placeholder='DD.MM.YYYY hh:mm' onchange=did(value)>", "2030-01-30 14:30",
         "30.01.2030 14:30"},
        {"a field that drops the time", "<input aria-label=It onblur=\"value = value.slice(0, 10)\">",
         "2030-01-30 14:30", "", R"(it reads "2030-01-30")", true},
        {"a field that finds fault with the form",
         "<input aria-label=It aria-errormessage=e onblur='ariaInvalid = true'><i id=e>Use 1/30/2030</i>",
         "2030-01-30", "", R"(the page says "Use 1/30/2030")", true},
        {"the months of the next year beside those of this one",
         field + R"~(<script>c.style.overflow = "hidden"; more.style = "position:absolute;left:900px";
           setInterval(() => view == 1 ? more.firstChild ?? more.append(...[...g.children].map((one) => one.cloneNode(true)))
             : more.replaceChildren())</script>)~",
         "1988-06-15", "15.6.1988"},
        {"a field that drops what it can't read", "<input aria-label=It onblur=\"value = ''\">", "2030-01-30",
         "", "did not take", true},
        {"a field whose calendar has no arrows",
         field + R"~(<script>it.readOnly = false; it.onchange = () => did(it.value);
           c.replaceChildren(h.textContent, g)</script>)~",
         "2030-03-30", "2030-03-30"},
        {"a calendar without that year, over a field that makes another date of what is typed",
         field +
             R"~(<script>it.readOnly = false; it.value = "1/2/2030"; it.onblur = () => it.value = "09/08/0004";
           c.replaceChildren(h.textContent, g)</script>)~",
         "1984-09-17", "", R"(the field now reads "09/08/0004")", true},
        {"the same, when it was empty",
         field + R"~(<script>it.readOnly = false; c.replaceChildren(h.textContent, g);
           it.onchange = () => did(it.value || "emptied"); it.onblur = () => it.value &&= "09/08/0004"</script>)~",
         "1984-09-17", "1984-09-17 emptied", "could not be set", true},
        {"arrows that name their month", field + R"~(<script>const name = draw; turn.name; setInterval(() => {
           for (const [at, by] of [[0, -1], [2, 1]])
             Object.assign(c.querySelectorAll("button")[at], {textContent: "", ariaLabel: `Go to ${new Date(year, month + by)
               .toLocaleString("en", {month: "long", year: "numeric"})}`, style: "width:20px;height:20px"}) })</script>)~",
         "2030-03-30", "30.3.2030"},
        {"two fields of one range",
         "<div><label>It</label><div style=display:flex>" + field +
             R"~(<input id=last readonly></div></div><script>it.ariaLabel = null; it.placeholder = last.placeholder = "Date";
           take = (day) => { did(day); (it.value ? last : it).value = day; }</script>)~",
         "2030-01-30 to 2030-02-02", "30.1.2030 2.2.2030"},
        {"two fields, one below the other", "<div>" + field + R"~(<p><input id=last readonly></div>
           <script>take = (day) => { did(day); (it.value ? last : it).value = day; }</script>)~",
         "2030-01-30 to 2030-02-02", "30.1.2030 2.2.2030"},
        {"a day, and then a clock in its place", field + R"~(<script>const parts = [];
           take = (day) => setTimeout(() => { g.innerHTML = [[12, 1, 2, 3], ["00", 15, 30], ["AM", "PM"]].map((all, at) =>
               `<ul onclick="parts[${at}] = event.target.textContent"><li>${all.join("<li>")}</ul>`).join("");
             more.innerHTML = "<button>OK</button>";
             more.onclick = () => did(it.value = `${day} ${parts[0]}:${parts[1]} ${parts[2]}`) }, 300)</script>)~",
         "2030-01-30 14:30", "30.1.2030 2:30 PM"},
        {"two fields of one range in a frame, far from the button that opens it",
         R"~(<div style="display:flex;border:1px solid;height:40px"><div><div><div><p style="margin:0"><input id=it
           aria-label=It style="border:0"><input id=last style="border:0"></p></div></div></div><button aria-label="Open calendar"
           onclick="c.hidden = false">v</button></div>)~" +
             calendar + R"~(<script>take = (day) => { did(day); (it.value ? last : it).value = day; };
           for (const each of c.querySelectorAll("button")) each.className = "x-disabled-interactive"</script>)~",
         "2030-02-03 to 2030-02-05", "3.2.2030 5.2.2030"},
        {"a last week of one day, and words for screen readers beside the chosen one",
         R"~(<input id=it aria-label=It readonly onclick="c.hidden = false"><div id=c hidden style="position:absolute">February 2032
           <table>)~" +
             [] {
                 // Built in code because the page needs rows of seven: February 2032 has 29 days,
                 // so with the first day opening a row, the last row holds the 29 alone.
                 std::string days;
                 for (int day = 1; day <= 29; day++)
                     days += fmt::format("{}<td><b>{}</b>{}", day % 7 == 1 ? "<tr>" : "", day,
                                         day == 3 ? "<i style='position:absolute;width:1px'>3</i>" : "");
                 return days;
             }() +
             R"~(</table></div><script>c.onclick = (event) => did(it.value = `${event.target.textContent}.2.2032`)</script>)~",
         "2032-02-09", "9.2.2032"},
        {"a column of months", R"~(<input id=it aria-label=It readonly onclick="c.hidden = false">
           <div id=c hidden style="position:absolute;height:200px;overflow:auto"><div id=g style="height:2400px"></div></div>
           <script>c.onscroll = () => { const month = Math.floor(c.scrollTop / 200) + 1;
             const days = Array.from({length: new Date(2030, month, 0).getDate()}, (_, i) => `<b>${i + 1}</b>`);
             g.innerHTML = `<div style="padding-top:${month * 200 - 200}px">2030/${month}
               <p style="display:grid;grid:none/repeat(7, 40px)">${days.join("")}</div>`;
             g.onclick = (event) => did(it.value = `${event.target.textContent}.${month}.2030`); }; c.onscroll()</script>)~",
         "2030-05-09", "9.5.2030"},
        {"a day and its time in two fields under one label",
         R"~(<div><label>It</label><div style="display:flex"><input aria-label=It onchange=did(value)><input aria-label=It
           onchange=did(value)></div></div>)~",
         "2030-01-30 14:30", "2030-01-30 14:30"},
        {"a button that shows its date, beside the one for its time",
         R"~(<div><label>It</label> <button id=it onclick="c.hidden = false">Jan 2, 2030</button> <button>9:00 AM</button>
           </div>)~" +
             calendar +
             "<script>take = (day) => { did(day); it.textContent = '30 Jan 2030'; c.hidden = true }</script>",
         "2030-01-30", "30.1.2030"},
        {"a clock behind a button that shows the time",
         field + R"~(<script>const ask = (day) => { more.innerHTML = "<input type=time>";
             more.firstChild.onchange = () => did(it.value = `${day} ${more.firstChild.value}`) };
           take = (day) => { more.innerHTML = "<button>00:00</button>"; more.firstChild.onclick = () => ask(day) }</script>)~",
         "2030-01-30 14:30", "30.1.2030 14:30"},
        {"a date in parts",
         R"~(<p><input aria-label=It name=day size=2 id=d><select name=month id=m><option>May<option>June</select>
           <input name=year size=4 onchange="did(d.value + m.value + value)">)~",
         "1988-06-15", "15June1988"},
    });
}

TEST_F(Choosing, OnClocks) {
    // The columns offer only 12, 1, 2, 3 for the hour and quarters up to 30, so 14:30 has to be
    // translated into 2, 30 and PM. The parts are recorded by OK alone: an empty Did means that it
    // was not pressed, and a part that was missed shows as "undefined". The script stays open for
    // a row to fill the columns.
    const std::string field = R"~(<input id=it aria-label=It readonly onclick="c.hidden = false">
        <div id=c hidden style="position:absolute"><div id=d style="display:flex"></div>
        <button onclick="did(it.value = `${parts[0]}:${parts[1]} ${parts[2]}`)">OK</button></div>
        <script>const parts = [], columns = [[12, 1, 2, 3], ["00", 15, 30], ["AM", "PM"]];)~";
    // A press is kept in parts but leaves no mark in the column, so here nothing shows which
    // number was taken.
    const std::string lists = field + R"~(d.innerHTML = columns.map((all, at) =>
        `<ul onclick="parts[${at}] = event.target.textContent"><li>${all.join("<li>")}</ul>`).join("")</script>)~";
    // Arrows start at 1:28 PM, so one step of the hour and two of the minute give 2:30, and PM
    // must be left alone: where a second press lets it go, the result would read "2:30 null". In
    // the moving column the first press takes the last hour, 3, and only its "selected" mark shows
    // that 2 has to be pressed again. 14:31 is refused before OK, as nothing between the steps is
    // offered. 0:15 becomes 12:15 AM, since midnight's hour is 12.
    expectAll({
        {"lists", lists, "14:30", "2:30 PM"},
        {"arrows", field + R"~(parts.push(1, 28, "PM"); d.innerHTML = ["hour", "minute"].map((unit, at) =>
           `<div style="display:grid"><button onclick="n${at}.textContent = ++parts[${at}]">Next ${unit}</button>
           <b id=n${at}>${parts[at]}</b><button>Previous ${unit}</button></div>`).join("") + "<button>PM</button>"</script>)~",
         "14:30", "2:30 PM"},
        {"a list for a field that wants another form, closed when the page scrolls",
         R"~(<div style="height:3000px;padding-top:500px"><input id=it aria-label=It
           onblur="ariaInvalid = !value.endsWith('M')"><button aria-label="Show options" onclick="l.hidden = false">v</button>
           <div id=l hidden style="position:absolute;width:200px;height:90px;overflow:auto;background:white"></div></div>
           <script>l.innerHTML = ["AM", "PM"].flatMap((half) => Array.from({length: 12}, (_, i) =>
             `<p role=option>${i || 12}:30 ${half}`)).join(""); l.onmousedown = (event) => event.preventDefault();
           l.onclick = ({target}) => { did(it.value = target.textContent); l.hidden = true };
           onscroll = () => { l.hidden = true }</script>)~",
         "14:30", "2:30 PM"},
        {"a column that was still on its way, and took the press for another number",
         lists + R"~(<script>for (const column of d.children) {
             const set = column.onclick;
             let moves = column == d.firstChild;
             column.onclick = ({target}) => {
               if (moves) target = column.lastChild;
               moves = false;
               for (const each of column.children) each.className = each == target ? "selected" : "";
               set.call(column, {target});
             } }</script>)~",
         "14:30", "2:30 PM"},
        {"a time between its steps", lists, "14:31", "", "does not offer 14:31", true},
        {"a round face",
         field +
             R"~(const draw = (part) => d.innerHTML = `<div style="position:relative;width:240px;height:240px">` +
           Array.from({length: 12}, (_, i) => `<b style="position:absolute;left:${110 + 90 * Math.sin(i * Math.PI / 6)}px;top:${
             110 - 90 * Math.cos(i * Math.PI / 6)}px;width:20px" onclick="parts[${part}] = textContent; draw(1)">${
             part ? i * 5 : i || 12}</b>`).join("") + `</div><button onclick="parts[2] = 'AM'">AM</button>
           <button onclick="parts[2] = 'PM'">PM</button>`; draw(0)</script>)~",
         "14:30", "2:30 PM"},
        {"a half of the day that a second press lets go", field + R"~(parts.push(1, 28, "PM");
           d.innerHTML = ["hour", "minute"].map((unit, at) =>
           `<div style="display:grid"><button onclick="n${at}.textContent = ++parts[${at}]">Next ${unit}</button>
           <b id=n${at}>${parts[at]}</b><button>Previous ${unit}</button></div>`).join("") +
           "<button aria-pressed=false>AM</button><button aria-pressed=true onclick='parts[2] = null'>PM</button>"</script>)~",
         "14:30", "2:30 PM"},
        {"a wheel of a web component, in a layer that only a press beside it closes",
         R"~(<button id=it aria-haspopup=dialog aria-label=It onclick="p.hidden = false">9:00 AM</button>
           <div id=p hidden style="position:fixed;inset:0"><i id=b style="position:absolute;inset:0" onclick="p.hidden = true">
           </i><div id=d style="position:absolute;top:90px;display:flex"></div></div><script>const parts = [];
           for (const [at, all] of [[12, 1, 2, 3], ["00", 15, 30], ["AM", "PM"]].entries()) {
             const column = d.appendChild(document.createElement("p"));
             column.attachShadow({mode: "open"}).innerHTML = "<div role=slider><slot></slot></div>";
             column.innerHTML = `<b style="display:block">${all.join('</b><b style="display:block">')}</b>`;
             column.onclick = ({target}) => { parts[at] = target.textContent;
               if (parts.filter(Boolean).length == 3) did(it.textContent = `${parts[0]}:${parts[1]} ${parts[2]}`); } }
           </script>)~",
         "14:30", "2:30 PM"},
        {"selects", field + R"~(d.innerHTML = columns.map((all, at) =>
           `<select onchange="parts[${at}] = value"><option>${all.join("<option>")}</select>`).join("")</script>)~",
         "0:15", "12:15 AM"},
    });
}

// The handle stands at 50 pixels plus a twentieth of its value, so one pixel of dragging is worth
// 20 and only the arrow keys reach the steps of five between. Values are rounded to five and held
// within 0 and 9000. The page records 100 as it loads and overwrites it with each move, so Did is
// the last position and not the way there.
TEST_F(Choosing, OnSliders) {
    // It goes in steps of five, and hears only the arrows along it.
    const std::string slider =
        R"~(<b id=s role=slider tabindex=0 aria-label=It aria-valuemin=0 aria-valuemax=9000
        style="position:absolute;width:20px">o</b>
        <script>const put = (to) => { s.ariaValueNow = to = Math.max(0, Math.min(9000, Math.round(to / 5) * 5));
            s.style.left = `${50 + to / 20}px`; document.documentElement.dataset.did = to; };
          s.onkeydown = ({key}) => put(+s.ariaValueNow + ({ArrowRight: 5, ArrowLeft: -5}[key] ?? 0));
          s.onpointerdown = (event) => s.setPointerCapture(event.pointerId);
          s.onpointermove = (event) => event.buttons && put((event.x - 60) * 20); put(100)</script>)~";
    // 85 is three arrows to the left of 100. 7505 would take 1481 arrows, but a drag to 7500 and
    // one arrow do it. 112 lies between two stops: the handle goes from 110 to 115, so the filling
    // is refused and the old 100 must be back. 9005 is past the end and leaves 100 as well.
    // Without a role, the number in the field beside the handle is all there is to go by, and two
    // keys lead from 5 over 6 to 7.
    expectAll({
        {"near", slider, "85", "85"},
        {"far", slider, "7505", "7505"},
        {"between two steps", slider, "112", "100", "does not stop at 112, but at 115; it is now at 100", true},
        {"without a role", R"~(<label for=n>It</label><div style="position:relative;width:300px;height:20px">
           <b tabindex=0 style="position:absolute;left:5%;width:16px;height:16px" onkeydown="did(++n.value)"></b>
           <input id=n readonly value=5 style="margin-left:200px;width:40px"></div>)~",
         "7", "6 7"},
        {"beyond its end", slider, "9005", "100", "goes from 0 to 9000", true},
    });
}

}  // namespace
}  // namespace browser

// Finding a control by the words that a person sees, judged by what the page itself recorded.
#include "assistant/browser/test_browser.h"
#include "testing/names.h"

namespace browser {
namespace {

using testing::HasSubstr;

// Pages here record which control was used, and the tests compare that record with the id of the
// right one. So a control that was found but pressed at the wrong spot fails too.
class Finding : public test::BrowserTest {
protected:
    // A change of a field, and a press on anything else that has an id, is told by that id.
    void show(const std::string& html) {
        // Clicks on an input are left out, since a tick would otherwise be told twice, by its
        // click and by its change. A click counts only if it lands on the element with the id
        // itself, not on a child of it. The styles give rows a real layout, as captions and fields
        // may belong together only by their place.
        Show(html + R"~(<style>.row { display: flex; gap: 16px; justify-content: space-between; width: 400px }
            .press { cursor: pointer }</style><script>
            addEventListener("input", (e) => did(e.target.id));
            addEventListener("click", (e) => e.target.matches("[id]:not(input)") && did(e.target.id))</script>)~");
    }
    // Only a name is given, with no selector, so the control must be found by its words. Returns
    // the failure's text, empty when it went well.
    std::string fill(const std::string& name, const std::string& text) {
        Acted acted;
        return test::Failure(Page().FillTarget(Ctx, text, {.Name = name}, acted));
    }
    void expectDid(const std::string& words) {
        // Asks repeatedly, because some pages react only a moment after the press.
        EXPECT_TRUE(test::Eventually([&] { return Did() == words; })) << "the page did: " << Did();
    }
};

// The caption is "It" in every case, and the control that it stands for mostly has the id "it".
// One with the id "other" is a decoy: if it is used, its id is in the record and the case fails.
// The shapes differ in what ties the two together, such as their place, a shared row, a label's
// `for`, or a dialog in front.
TEST_F(Finding, FillsWhatACaptionStandsFor) {
    // The text suits the kind of control: "yes" turns a switch on, "70" sets a range, "2" presses
    // the second star, and "Week" picks the button of that name. `did` is the whole record. "Spa,
    // Bar" ticks the first and third box, so it is "a c". The time "8:22 PM" gives "it 20:22":
    // first the id from the input, then the value from the change.
    const struct {
        const char *shape, *html, *text = "x", *did = "it";
    } cases[] = {
        {"a floating label after its field",
         R"~(<h2>Form</h2><div style="position:relative"><input id=it style="height:40px">
            <label style="position:absolute;left:8px;top:12px">It</label></div>)~"},
        {"labels in one row, fields in the next",
         R"~(<div style="display:grid;grid-template-columns:200px 200px"><b>Other</b><b>It</b>
            <input id=other><input id=it></div>)~"},
        {"a field that calls itself something else",
         "<p><label for=it>It</label> <input id=it aria-label='text input'>"},
        {"a prefix between label and field",
         R"~(<div class=row><span>It</span><div style="display:flex"><b style="border:1px solid">http://</b>
            <input id=it></div></div>)~"},
        {"a description and a toolbar between them",
         "<div><label>It</label><p>Say more</p><div><button>Bold</button></div><input id=it></div>"},
        {"a label outside the shadow root",
         R"~(<div class=row><span>It</span><span id=host></span></div><script>host.attachShadow({mode: "open"})
            .innerHTML = `<div><input onclick="event.stopPropagation()"></div>`</script>)~",
         "x", "host"},
        {"words after the field", "<p>Show <input id=it> It</p>"},
        {"a field with a small select at its side",
         "<div class=row><span>It</span><div><select><option>+1</select><input id=it></div></div>"},
        {"the boxes of a code",
         "<p>It</p><div><input id=it maxlength=1><input maxlength=1><input maxlength=1></div>"},
        {"a switch at the end of a row",
         R"~(<div class=row><div><h4>Other</h4>More</div><input type=checkbox id=other></div>
            <div class=row><div><h4>It</h4>More</div><input type=checkbox id=it></div>)~",
         "yes"},
        {"a row of a table",
         R"~(<table><tr><td><input type=checkbox aria-label=Select id=other><td>Other
            <tr><td><input type=checkbox aria-label=Select id=it><td>It</table>)~",
         "yes"},
        {"a switch without a role",
         R"~(<div class=row>It <div id=it class=press onclick="firstChild.style.left = '20px'" style="position:
            relative;width:40px;height:20px;border-radius:10px"><i style="position:absolute;left:0;width:20px;
            height:20px;pointer-events:none"></i></div></div>)~",
         "yes"},
        {"a switch whose knob is drawn by its style",
         R"~(<style>#it::after { content: ""; position: absolute; left: 0; width: 20px; height: 20px }
            #it.on::after { transform: translateX(20px) }</style><div class=row>It <div id=it class=press onclick=
            "classList.add('on')" style="position:relative;width:40px;height:20px;border-radius:10px"></div></div>)~",
         "yes"},
        {"a select whose label takes presses",
         R"~(<span id=l class=press>It</span> <button aria-haspopup=listbox aria-labelledby="v l" onclick="
            it.hidden = false"><b id=v style="pointer-events:none">Pick</b></button><p role=option id=it hidden>x)~"},
        {"a list that is always open", R"~(<p>It</p><div role=listbox style="height:300px"><p role=option>w</p>
            <p role=option id=it>x</p></div>)~"},
        {"a range under a drawn track",
         "<label for=it>It</label><p style='height:9px'><input type=range id=it style='height:0'>", "70"},
        {"a dialog's field, when one behind it has that very name",
         R"~(<input aria-label=It id=other><div style="position:fixed;inset:0;background:#0008">
            <div role=dialog style="margin:99px"><label>It</label> <input aria-label=Text id=it></div></div>)~"},
        {"a button that stays pressed",
         "<button id=it aria-pressed=false onclick='ariaPressed = true'>It</button>", "yes"},
        {"the answers to one of two questions",
         R"~(<p>Other</p><label><input type=radio name=a>Yes</label><label><input type=radio name=a id=other>No</label>
            <p>It</p><label><input type=radio name=b>Yes</label><label><input type=radio name=b id=it>No</label>)~",
         "No"},
        {"a row of buttons",
         "<div class=row><span>It</span><div><button>Day</button><button id=it>Week</button></div></div>",
         "Week"},
        {"a row of buttons above a switch of another question",
         R"~(<div><label>It</label><div><button aria-pressed=false onclick="ariaPressed = true">Day</button>
            <button aria-pressed=false id=it onclick="ariaPressed = true">Week</button></div></div>
            <div><label>Other</label><div><label><input type=checkbox role=switch id=other>More</label></div></div>)~",
         "Week"},
        {"a select that keeps the real one before it",
         R"~(<label for=s>It</label> <span><select id=s hidden><option>x</select><span><button title=None onclick="
            l.hidden = false" style="text-align:center">None</button></span></span><p role=option id=it hidden>x</p>
            <script>const l = it</script>)~"},
        {"a label that was lifted above its field",
         R"~(<div style="position:relative;margin:40px 0"><div><input id=it></div>
            <label style="position:absolute;top:-26px">It</label></div>)~"},
        {"stars", R"~(<style>i { display: inline-block; width: 20px; height: 20px }</style><div class=row>It
            <div><i class=press></i><i class=press id=it></i><i class=press></i></div></div>)~",
         "2"},
        {"a mask that puts the caret back a moment after the focus",
         R"~(<label>It <input id=it onfocus="if (!this.once) setTimeout(() => this.setSelectionRange(0, 0), 20); once = 1"
            oninput="event.stopPropagation(); document.documentElement.dataset.did = value"></label>)~",
         "12345", "12345"},
        {"a time with its half of the day", "<label>It <input type=time id=it onchange=did(value)></label>",
         "8:22 PM", "it 20:22"},
        {"several answers to one question",
         R"~(<fieldset><legend>It</legend><label><input type=checkbox id=a>Spa</label><label><input type=checkbox id=b>Gym
            </label><label><input type=checkbox id=c>Bar</label></fieldset>)~",
         "Spa, Bar", "a c"},
        {"a number that is taken when its field is left",
         "<label>It <input type=number id=it onchange='did(value)'></label>", "7", "it 7"},
        {"a box to tick that is there for screen readers alone",
         R"~(<label><span style="position:absolute;width:1px;height:1px;overflow:hidden"><input type=checkbox id=it></span>
            It</label>)~",
         "yes"},
        {"a field that stands outside the box that holds it",
         R"~(<label for=it>It</label><div style="position:relative;height:30px"><div style="overflow:hidden;height:0">
            <div style="position:absolute"><input id=it></div></div></div>)~"},
        {"an editor, and text of several lines",
         R"~(<div contenteditable aria-label=It oninput="event.stopPropagation();
            document.documentElement.dataset.did = innerText" onkeydown="did('key')"></div>)~",
         "a\nb", "a\nb"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.shape);
        show(c.html);
        // For the field in the shadow root the record is "host", because the page outside sees its
        // events as coming from the element that holds the root.
        EXPECT_EQ(fill("It", c.text), "");
        // The exact record matters, not just that the id is in it: a second control that was
        // touched on the way would add its own. The case "12345" also shows the order of the
        // digits, which a caret that jumps to the start would spoil.
        expectDid(c.did);
    }
}

// The opposite of the test above: a control is near the caption but belongs to something else, or
// can't be told from its neighbour. Taking it would change a setting that nobody named, so finding
// nothing is the right result.
TEST_F(Finding, TakesNoOtherControlForACaption) {
    // Nearly all must be "missing". Two equal fields beside one caption are "ambiguous" instead,
    // since each of them would fit.
    const struct {
        const char *shape, *html, *state = "missing";
    } cases[] = {
        {"a value that can't be changed, above the next field",
         "<div><span>It</span> <b>fixed</b></div><div><span>Other</span> <input></div>"},
        {"the same without rows", "<p>It</p><p>Other</p><input>"},
        {"a heading above a field with a label", "<h3>It</h3><label>Other <input></label>"},
        {"a button beside the words", "<div class=row><label>It</label><button>Cancel plan</button></div>"},
        {"a twin for screen readers",
         "<div style='width:1px;height:1px;overflow:hidden'><select aria-label=It><option>x</select></div>"},
        {"two fields", "<div class=row><span>It</span><div><input><input></div></div>", "ambiguous"},
        {"a select that is hidden, before the button that sends its form",
         "<form><label for=s>It</label> <select id=s hidden><option>x</select> "
         "<button>Continue</button></form>"},
        {"a switch with a heading of its own",
         "<div><b>It</b><div><button>Choose</button></div></div><div><b>Other</b><div><input "
         "type=checkbox></div></div>"},
        {"a switch below the answers to another question",
         "<div><label>It</label><div><button>Day</button></div></div><div><label>Other</label><div><label>"
         "<input type=checkbox>More</label></div></div>"},
        {"a box to tick below a tree",
         "<div><label>It</label><ul role=tree><li role=treeitem tabindex=0>One<li role=treeitem>Two</ul></div>"
         "<div><label><input type=checkbox>More</label></div>"},
        {"a switch below a slider whose knob has no size",
         "<div><label>It</label><div style='height:6px;position:relative'><div role=slider tabindex=0 "
         "style='position:absolute'></div></div></div><div><button role=switch "
         "aria-checked=false>Off</button></div>"},
        {"a box to tick just below a row of buttons",
         "<p>It</p><div><button>Day</button><button>Week</button></div><label><input "
         "type=checkbox>More</label>"},
    };
    for (const auto& c : cases) {
        show(c.html);
        // Only looks, and fills nothing. The purpose matters: the button "Cancel plan" could be
        // pressed, but it is no place for a value.
        EXPECT_EQ(Page().Identify(Ctx, {.Name = "It"}, Purpose::Fill).value().State, c.state) << c.shape;
    }
}

// Each question has a Yes and a No, and only some say that they must be answered.
TEST_F(Finding, AnswersTheQuestionThatIsMeant) {
    // Puts the question's word for each Q: "smoke" gives the ids "smoke-yes" and "smoke-no" and a
    // group named "smoke", so the two questions don't share one group.
    const auto answers = [](const char* question) {
        return text::ReplaceAll(
            "<label><input type=radio name=Q id=Q-yes>Yes</label> "
            "<label><input type=radio name=Q id=Q-no>No</label>",
            "Q", question);
    };
    // The same answers without real inputs. Only "No" reacts to a press, as the test never picks
    // "Yes".
    const auto drawn = [](const char* question) {
        return text::ReplaceAll(
            "<span role=radio tabindex=0 id=Q-yes>Yes</span> <span role=radio tabindex=0 id=Q-no "
            "onclick=\"ariaChecked = 'true'\">No</span>",
            "Q", question);
    };
    // In the first form questions and answers are all siblings, so only their order tells which
    // belong together. The others wrap the answers in boxes, sometimes with different tags for the
    // two questions. In the last one the second group calls itself "Alcohol", while the question
    // that a person sees is "Do you drink?".
    const std::string forms[] = {
        "<p class='q required'>Do you smoke?</p>" + answers("smoke") + "<p class=q>Do you drink?</p>" +
            answers("drink"),
        "<div><p class=required>Do you smoke?</p><div>" + answers("smoke") + "</div><p>Do you drink?</p><div>" +
            answers("drink") + "</div></div>",
        "<label>Do you smoke?</label><div>" + answers("smoke") + "</div><p>Do you drink?</p><div>" +
            answers("drink") + "</div>",
        "<h4>Do you smoke?</h4><div>" + drawn("smoke") + "</div><p>Do you drink?</p><div>" + drawn("drink") +
            "</div>",
        "<p class=required>Do you smoke?</p><div role=radiogroup>" + answers("smoke") +
            "</div><p>Do you drink?</p><div role=radiogroup aria-label=Alcohol>" + answers("drink") + "</div>",
    };
    for (const auto& form : forms)
        for (const std::string question : {"smoke", "drink"}) {
            // A fresh page for each question, so that the answer to the first can't be counted for
            // the second.
            show(form);
            // Both questions have an answer "No", so that word alone doesn't decide: "Do you
            // drink?" must lead to "drink-no".
            EXPECT_EQ(fill("Do you " + question + "?", "No"), "") << form;
            // Collects everything that is chosen, real inputs and drawn ones alike. If the other
            // question had been answered as well, the result would be "smoke-no,drink-no" and not
            // match.
            EXPECT_EQ(Read("[...document.querySelectorAll(':checked, [aria-checked=true]')].map((each) => "
                           "each.id).join()"),
                      question + "-no")
                << form;
        }
}

// Pressing goes by what is seen: the words, an icon's meaning, or what lies in front. Where there
// is an "other", it has the same name, lies behind or around the right one, or stands beside it.
TEST_F(Finding, PressesWhatAPersonWouldCallSo) {
    // The name is "It" unless the case is about icons. One has no text at all and only the class
    // "icon-cog", which must answer to "Settings"; the other has the text "mode_edit", which its
    // font would draw as a picture, and must answer to "Edit".
    const struct {
        const char *shape, *html, *name = "It";
    } cases[] = {
        {"a tab with a badge",
         "<div role=tab id=it><div>5</div><div style='pointer-events:none'>It</div></div>"},
        {"an icon, by another word for it",
         "<button id=it class='icon-cog' style='width:30px;height:30px'></button>", "Settings"},
        {"an icon of a font", "<button id=it style=\"font-family:'Some Icons'\">mode_edit</button>", "Edit"},
        {"a link, not the box to tick beside it", "<input type=checkbox id=other> <a href=# id=it>It</a>"},
        {"a dialog that is known by its backdrop alone",
         R"~(<button id=other>It</button><div style="position:fixed;inset:0;background:#0008"><div style="margin:99px">
            <button id=it>It</button></div></div>)~"},
        {"a button in the corner of a picture's link",
         R"~(<a href=# id=other style="display:block;position:relative;width:200px;height:150px"><button id=it
            aria-label=It onclick="event.preventDefault()" style="position:absolute;top:0;right:0">+</button></a>)~"},
        {"a web component that takes its button's presses",
         R"~(<span id=it style="display:inline-flex"></span><script>it.attachShadow({mode: "open"}).innerHTML =
            `<button style="pointer-events:none">It</button>`</script>)~"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.shape);
        show(c.html);
        Acted acted;
        EXPECT_EQ(test::Failure(Page().ClickTarget(Ctx, {.Name = c.name}, acted)), "");
        // The record holds the element that got the click. In the tab the words let presses
        // through, so the click lands on the tab itself; in the web component the button inside
        // does, and its host is told.
        expectDid("it");
    }
}

// Goes through a table of cases: each lists the names that are there, the one wanted, and which is
// taken, once for a loose name and once for a fixed one.
TEST_F(Finding, ANameMeansOneControlOrNone) {
    for (const auto& c : test::NameCases) {
        SCOPED_TRACE(c.Wanted + " among " + c.There.front());
        std::string html;
        // Each name gets its own paragraph, so that the buttons are no row that could be taken as
        // one group.
        for (const auto& name : c.There) html += "<p><button>" + name + "</button></p>";
        Show(html);
        for (const bool fixed : {false, true}) {
            // Nothing is pressed. The same page is asked twice, and only `Fixed` differs, so any
            // difference in the result comes from that.
            const auto found = Page().Identify(Ctx, {.Name = c.Wanted, .Fixed = fixed}, Purpose::Press).value();
            // Anything but "found" is compared as an empty name. The table's empty entry therefore
            // stands for none, whether nothing fits or too many do.
            EXPECT_EQ(found.State == "found" ? found.Name : "", fixed ? c.TakenAsFixed : c.Taken) << fixed;
        }
    }
}

// Such a text is no valid JSON to a strict reader.
TEST_F(Finding, ReadsAPageWithHalfAnEmoji) {
    show(R"~(<button id=b></button><script>b.textContent = document.title = "Go \ud83d"</script>)~");
    const auto listing = Page().Snapshot(Ctx);
    // The listing is used below, so the test must stop here if there is none.
    ASSERT_EQ(test::Failure(listing), "");
    // Compares only up to the space: what the half becomes is left open, as long as the rest of
    // the line can be read.
    EXPECT_THAT(listing->Lines(), HasSubstr("button \"Go "));
}

// The button's whole text is "Close account", in two parts. "Close" finds it as a loose name, but
// not as a fixed one, which must not settle for a part: closing an account is not what "Close"
// alone would promise.
TEST_F(Finding, ALineOfAControlIsNotItsNameInAdvance) {
    Show("<button><b>Close</b> <span>account</span></button>");
    for (const bool fixed : {false, true})
        EXPECT_EQ(Page().Identify(Ctx, {.Name = "Close", .Fixed = fixed}, Purpose::Press)->State == "found",
                  !fixed);
}

// Fields in a table have no labels, so the name comes from the cells. In the first table that is
// the row's first cell: "id" for the first field, not the heading "Value" and not "int(11)" from a
// cell nearer to it.
TEST_F(Finding, CallsAFieldOfATableByItsRow) {
    Show(R"~(<table><tr><th>Column<th>Type<th>Function<th>Value
        <tr><td>id<td>int(11)<td><select><option>MD5</select><td><input id=a>
        <tr><td>title<td>varchar(80)<td><select><option>MD5</select><td><input id=b></table>
        <table><tr><td>First name<td><input id=c><td>Last name<td><input id=d></table>
        <div contenteditable aria-label=Page><p onclick=did('row')>Row in pairs.</p></div>)~");
    // The second table has two pairs in one row. There the cell just before the field counts, so
    // the last field is "Last name" and not "First name", with which the row starts.
    for (const auto& [selector, name] :
         {std::pair("#a", "id"), {"#b", "title"}, {"#c", "First name"}, {"#d", "Last name"}})
        EXPECT_EQ(Page().Identify(Ctx, {.Selector = selector}).value().Name, name);
    Acted acted;
    // Words inside an editable area can be pressed by name too, though the area as a whole has the
    // name "Page".
    EXPECT_EQ(test::Failure(Page().ClickTarget(Ctx, {.Name = "Row in pairs."}, acted)), "");
    // The paragraph's own handler records "row", which shows that the press landed on it or within
    // it, not elsewhere in the area.
    EXPECT_EQ(Did(), "row");
}

}  // namespace
}  // namespace browser

// Other people's editors: text that replaces, text that is added, and what each of them then holds.
#include <fmt/format.h>

#include "assistant/browser/test_browser.h"
#include "testing/peers.h"

namespace browser {
namespace {

using testing::HasSubstr;

// Drives real editors in a page through FillTarget and compares what they hold afterwards. `fill`
// replaces the text and `add` appends to it; both return the text of the failure, which is empty
// when it went well.
class Editors : public test::BrowserTest {
protected:
    std::string fill(const std::string& selector, const std::string& text, bool adds = false) {
        // Starts each fill with a blank record, so nothing of the one before is carried over.
        acted = {};
        return test::Failure(Page().FillTarget(Ctx, text, {.Selector = selector, .Add = adds}, acted));
    }
    std::string add(const std::string& selector, const std::string& text) { return fill(selector, text, true); }

    // What the editor itself says that it holds, by the page's function `read`.
    bool holds(const std::string& text) {
        // Each try sends "tell" again. The page's listener for it puts the result of `read` in the
        // dataset, and as `read` may be asynchronous, the value can come after this try has
        // looked. Works only in pages that have such a listener.
        return test::Eventually([&] {
            Read("document.dispatchEvent(new Event('tell'))");
            return Read("document.documentElement.dataset.text") == text;
        });
    }

    Acted acted;
};

// Each editor starts with old text, gets three lines in its place and then two more behind them.
// What it must hold is written in its own form: Quill has a paragraph for each line, Editor.js has
// line breaks within one block, and the one that draws its own text joins its paragraphs with "|".
// The dash before "Rest" must stay a dash, though typing one at the start of a line makes a list
// in some editors.
TEST_F(Editors, TakeLinesAsLines) {
    // `field` is what gets filled. It is often not the element in the html, because the library
    // builds its own: Quill's is ".ql-editor" and not "#e".
    const struct {
        const char* maker;
        std::string html, field;
        const char *replaced, *added;
    } cases[] = {
        {"Quill: of lines that come at once it keeps only the first",
         Widget("quill/dist/quill.js") + R"(<div id=e><h1>Old</h1><p>one</p></div>
            <script>const quill = new Quill("#e"), read = () => quill.root.innerHTML</script>)",
         ".ql-editor", "<h1>Dress warmly.</h1><p>Row in pairs.</p><p>- Rest</p>",
         "<h1>Dress warmly.</h1><p>Row in pairs.</p><p>- Rest</p><p>Smile.</p><p>Go.</p>"},
        {"Editor.js: each paragraph is a field, and keeps no paragraphs inside",
         Widget("@editorjs/editorjs/dist/editorjs.umd.js") + R"(<div id=e></div>
            <script>const editor = new EditorJS({holder: "e", data: {blocks: [{type: "paragraph", data: {text: "Old"}}]}}),
              read = async () => (await editor.save()).blocks.map((block) => block.data.text).join("|")</script>)",
         ".ce-paragraph", "Dress warmly.<br>Row in pairs.<br>- Rest",
         "Dress warmly.<br>Row in pairs.<br>- Rest<br>Smile.<br>Go."},
        {"one that draws its own text: lines that come at once share a paragraph, and a selection is taken "
         "late",
         R"~(<div id=e contenteditable data-lexical-editor></div><script>
            let text = ["Old", "one"], isAll = false;
            const read = () => text.join("|"), draw = () => {
              e.innerHTML = text.map((one) => `<p>${one.replaceAll("\n", "<br>") || "<br>"}</p>`).join("");
              getSelection().selectAllChildren(e.lastChild); getSelection().collapseToEnd() };
            const types = {
              insertText: ({data}) => text.push(text.pop() + data),
              insertLineBreak: () => text.push(text.pop() + "\n"),
              insertParagraph: () => text.push(""),
              deleteContentBackward: () => isAll ? text = [""] : text.push(text.pop().slice(0, -1)) };
            document.onselectionchange = () => setTimeout(() => isAll = !getSelection().isCollapsed, 80);
            e.onbeforeinput = (event) => { event.preventDefault(); types[event.inputType](event); draw() };
            draw()</script>)~",
         "#e", "Dress warmly.|Row in pairs.|- Rest", "Dress warmly.|Row in pairs.|- Rest|Smile.|Go."},
        {"CodeMirror: it draws the text itself, and takes the keys by a hidden field",
         Widget("codemirror/lib/codemirror.css") + Widget("codemirror/lib/codemirror.js") +
             R"(<textarea id=e></textarea>
            <script>const code = CodeMirror.fromTextArea(e), read = () => code.getValue();
              code.setValue(Array.from({length: 500}, (_, i) => `old ${i}`).join("\n"))</script>)",
         ".CodeMirror", "Dress warmly.\nRow in pairs.\n- Rest",
         "Dress warmly.\nRow in pairs.\n- Rest\nSmile.\nGo."},
        {"a page of plain paragraphs, without a check of its words",
         R"(<div id=e contenteditable translate=no spellcheck=false><h2>Old</h2><p>one</p></div>
            <script>const read = () => e.innerText</script>)",
         "#e", "Dress warmly.\nRow in pairs.\n- Rest", "Dress warmly.\nRow in pairs.\n- Rest\nSmile.\nGo."},
        {"a chat, in a page that wants no translation",
         R"(<script>document.documentElement.translate = false</script><p>Ann: Are you coming?</p>
            <div id=e contenteditable spellcheck=false>Old</div><script>const read = () => e.innerText</script>)",
         "#e", "Dress warmly.\nRow in pairs.\n- Rest", "Dress warmly.\nRow in pairs.\n- Rest\nSmile.\nGo."},
        {"CodeMirror, which shows a hint when it is empty",
         Widget("codemirror/lib/codemirror.css") + Widget("codemirror/lib/codemirror.js") +
             Widget("codemirror/addon/display/placeholder.js") +
             R"(<textarea id=e placeholder="Enter file contents here"></textarea>
            <script>const code = CodeMirror.fromTextArea(e), read = () => code.getValue()</script>)",
         ".CodeMirror", "Dress warmly.\nRow in pairs.\n- Rest",
         "Dress warmly.\nRow in pairs.\n- Rest\nSmile.\nGo."},
        {"a plain field in a box without a size",
         "<p style='display:contents'><textarea id=e>Old</textarea><script>const read = () => e.value</script>",
         "#e", "Dress warmly.\nRow in pairs.\n- Rest", "Dress warmly.\nRow in pairs.\n- Rest\nSmile.\nGo."},
        {"a plain field", "<textarea id=e>Old</textarea><script>const read = () => e.value</script>", "#e",
         "Dress warmly.\nRow in pairs.\n- Rest", "Dress warmly.\nRow in pairs.\n- Rest\nSmile.\nGo."},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.maker);
        // Comes behind the case's own script and shares its top-level names, so it can call
        // `read`. The await takes both kinds, the plain value and Editor.js's promise.
        Show(c.html + R"(<script>document.addEventListener("tell", async () =>
            document.documentElement.dataset.text = await read())</script>)");
        // A library may build its field some time after the page has loaded. Without the field the
        // rest of the case would tell nothing, so this one is an ASSERT.
        ASSERT_EQ(test::Failure(Page().WaitPresent(Ctx, c.field, "", test::Limit)), "");
        // The old text must be gone entirely, which is most to ask of the CodeMirror case with 500
        // lines, as it draws only those near the view.
        EXPECT_EQ(fill(c.field, "Dress warmly.\nRow in pairs.\n- Rest"), "");
        EXPECT_TRUE(holds(c.replaced)) << Read("document.documentElement.dataset.text");
        // Goes on in the same page, so the start is the text just filled in. "Smile." must begin a
        // line of its own and not continue "- Rest".
        EXPECT_EQ(add(c.field, "Smile.\nGo."), "");
        EXPECT_TRUE(holds(c.added)) << Read("document.documentElement.dataset.text");
    }
}

// Added text belongs behind the last block, as a paragraph of its own. A caret that is merely put
// at the end of the editor would stand inside the cell, the list item or the heading, and the text
// would become part of it.
TEST_F(Editors, TakeWhatIsAddedBehindTheirLastForm) {
    const std::string forms[] = {"<table><tbody><tr><td>Ida</td></tr></tbody></table>",
                                 "<ul><li>Ida</li></ul>",
                                 "<ul><li>Ida<ul><li>Bo</li></ul></li></ul>",
                                 "<h2>Ida</h2>",
                                 "<blockquote><p>Ida</p></blockquote>",
                                 "<pre>Ida</pre>",
                                 "<hr>"};
    // The div is left open, so that each form can be put in as its last child.
    const std::string page = "<div id=e contenteditable><p>Crew</p>";
    for (const auto& form : forms) {
        SCOPED_TRACE(form);
        Show(page + form + "</div>");
        EXPECT_EQ(add("#e", "Smile.\nGo."), "");
        // "<p>Crew</p>" has 11 characters. With "<hr>" the first 15 must be as they were, so
        // neither the paragraph before nor the form itself may change.
        EXPECT_EQ(Read("e.innerHTML").substr(0, 11 + form.size()), "<p>Crew</p>" + form);
        // Both added lines are in one last element. If the second had gone into another one, only
        // "Go." would be read here.
        EXPECT_EQ(Read("e.lastElementChild.innerText"), "Smile.\nGo.");
    }
    // Quill rewrites the markup that it is given, so only the words are compared: those of the
    // form, then those of the first paragraph, which must be the new one.
    for (const std::string form : {"<h2>Ida</h2>", "<ol><li>Ida</li></ol>"}) {
        SCOPED_TRACE("Quill: " + form);
        Show(Widget("quill/dist/quill.js") + "<div id=e>" + form + "</div><script>new Quill('#e')</script>");
        // A single line here: the question is only where it goes.
        EXPECT_EQ(add(".ql-editor", "Smile."), "");
        EXPECT_EQ(Read("e.querySelector('h2, li').innerText + e.querySelector('p').innerText"), "IdaSmile.");
    }
    // With the handle that an editor draws on what is selected.
    Show(page + forms[0] + "<div style='position: absolute'></div></div>");
    EXPECT_EQ(add("#e", "Smile."), "");
    // The selector wants the paragraph directly behind the table, so before the handle and not at
    // the very end of the editor.
    EXPECT_EQ(Read("e.querySelector('table + p').innerText"), "Smile.");
    Show(page + forms[0] + R"(</div><script>
        new MutationObserver(() => e.querySelector("table + p")?.remove()).observe(e, {childList: true})</script>)");
    // This page removes a paragraph behind the table as soon as it appears. The call must report
    // that and name the form that is in the way.
    EXPECT_THAT(add("#e", "Smile."), HasSubstr("ends with a table, and takes no paragraph behind it"));
    // Nor may the text end up in the table's cell instead.
    EXPECT_EQ(Read("e.innerText").find("Smile"), std::string::npos);
}

// Here the thing to fill is a button at first. A press on it puts an editable paragraph with the
// same id in its place, and shows a choice of sizes beside it. The text must go into the paragraph
// that came.
TEST_F(Editors, AreWrittenInWhatEverComesBesideThem) {
    const std::string page =
        R"~(<div id=d><button id=e onclick="d.innerHTML = '<p id=e contenteditable></p>'; s.hidden = false;
        e.focus()">Add a block</button></div><div id=s hidden>Size <button role=radio aria-checked=false
        onclick="did('Large')">Large</button></div>)~";
    // "Large" is also the name of the choice that appears, so this text could be mistaken for an
    // answer to be picked.
    for (const std::string text : {"We bake later.", "Large"}) {
        Show(page);
        EXPECT_EQ(fill("#e", text), "");
        EXPECT_EQ(Read("e.innerText"), text);
        // The choice would have recorded "Large" if it had been pressed.
        EXPECT_EQ(Did(), "");
    }
}

// Cells are named by the box around them, which holds a caption and an editor. The first editor
// has the focus from the start, so text for the second one goes wrong if it is simply typed to
// whatever has the focus.
TEST_F(Editors, AreCellsOfANotebook) {
    Show(Widget("codemirror/lib/codemirror.css") + Widget("codemirror/lib/codemirror.js") +
         R"(<style>.CodeMirror { height: auto }</style><p id=file style="cursor:pointer">notes.md</p>
            <div id=a>In 1: <div></div></div><div id=b>In 2: <div></div></div>
            <script>const [one, two] = [a, b].map((cell) => CodeMirror(cell.lastChild));
              one.focus();
              document.addEventListener("tell", () =>
                document.documentElement.dataset.text = one.getValue() + "|" + two.getValue())</script>)");
    // The four spaces of the second line must arrive as they are, with none added by the editor's
    // own indenting.
    const std::string code = "def star(n):\n    return n";
    EXPECT_EQ(fill("#a", code), "");
    EXPECT_EQ(fill("#b", "two"), "");
    // A file name that can be pressed but opens no editor. The fill must fail, whatever the
    // message.
    EXPECT_NE(fill("#file", "Lost"), "");
    // Both cells are read together: each has its own text, and "Lost" went to neither.
    EXPECT_TRUE(holds(code + "|two")) << Read("document.documentElement.dataset.text");
}

// As most files of code do.
TEST_F(Editors, TakeWhatIsAddedToCodeThatEndsItsLastLine) {
    Show(Widget("codemirror/lib/codemirror.css") + Widget("codemirror/lib/codemirror.js") +
         R"(<textarea id=e></textarea><script>const code = CodeMirror.fromTextArea(e); code.setValue("a\n");
            code.on("change", () => document.documentElement.dataset.text = code.getValue())</script>)");
    // The text ends with a line break already, so its last line is empty and "b" belongs there.
    // Another break before it would give "a\n\nb\n".
    EXPECT_EQ(add(".CodeMirror", "b\n"), "");
    // This page records its text at every change, so there is no need to ask it by "tell".
    EXPECT_EQ(Read("document.documentElement.dataset.text"), "a\nb\n");
}

// One that hears of a new paragraph only by its key.
TEST_F(Editors, TakeBreaksWhereTheyTakeNoParagraphs) {
    // On a new paragraph, or on text with a line break in it, this page flattens its content to
    // plain text, and the two lines would become "Smile.Go.". A line break that is inserted as
    // such doesn't set that off.
    Show(R"(<div id=e contenteditable><div>Old</div></div><script>e.oninput = (event) => {
        if (event.inputType == "insertParagraph" || /\n/.test(event.data)) e.innerHTML = e.textContent }</script>)");
    EXPECT_EQ(fill("#e", "Smile.\nGo."), "");
    // The div that held the old text is no obstacle: both lines stand, with the break between
    // them.
    EXPECT_EQ(Read("e.innerText"), "Smile.\nGo.");
}

// The page draws its text in one element and takes input through another that has no width. Typed
// text gets a closing bracket added, so "{" becomes "{}", while pasted text is taken as it is.
// Copying gives the whole text, and that is how the result can be read back.
TEST_F(Editors, TakeCodeAsItIsThoughTheyCloseBrackets) {
    Show(R"~(<div id=e style="width:300px; height:100px; position:relative"><p id=shown>old</p>
        <div id=k role=textbox tabindex=0 style="position:absolute; top:0; left:0; width:0; height:19px; z-index:-1"></div>
        <textarea readonly aria-hidden=true style="position:absolute; width:160px"></textarea></div><script>
        const context = k.editContext = new EditContext();
        const set = (text) => document.documentElement.dataset.text = shown.textContent = text;
        e.onclick = () => k.focus();
        context.ontextupdate = (event) => set(event.text.replace("{", "{}"));
        k.oncopy = (event) => { event.clipboardData.setData("text/plain", shown.textContent); event.preventDefault() };
        k.onpaste = (event) => set(event.clipboardData.getData("text/plain"))</script>)~");
    // The editor is named by its box, then by the read-only field inside it. Neither takes text
    // itself; both must lead to the element that does.
    for (const auto* named : {"#e", "textarea"}) {
        // The doubled brackets stand for single ones, so the first text is "if (#e) {", "  y()"
        // and "}". The name in it makes the two texts differ: what the first round left can't pass
        // for the second.
        const auto code = fmt::format("if ({}) {{\n  y()\n}}", named);
        EXPECT_EQ(fill(named, code), "");
        EXPECT_EQ(Read("document.documentElement.dataset.text"), code);
    }
}

TEST_F(Editors, GetNothingTwiceThatCannotBeReadBack) {
    // As a terminal that draws its text.
    Show(
        R"~(<div id=e style="width:300px; height:100px"><textarea id=k style="position:absolute; width:0"></textarea>
        </div><script>e.onclick = () => k.focus();
        k.onbeforeinput = (event) => (event.preventDefault(), event.data && did(event.data));
        k.onpaste = (event) => did(event.clipboardData.getData("text/plain"))</script>)~");
    // The page cancels each input, so its field stays empty and shows nothing of what arrived. The
    // failure says so, although the text did get there.
    EXPECT_THAT(fill("#e", "ls"), HasSubstr("can't be read back"));
    // Typing and pasting are both recorded. If the text had been tried again the other way, it
    // would stand here twice, and in a real terminal a command would be given twice.
    EXPECT_EQ(Did(), "ls");
}

// The page replaces ":smile:" with a sign of its own while the text comes in, so what it holds is
// never quite what was asked for. Such a small change by the editor counts as success.
TEST_F(Editors, MayCorrectAWord) {
    Show(R"(<div id=e contenteditable oninput="for (const p of e.childNodes) {
        if (!p.textContent.includes(':smile:')) continue;
        p.textContent = p.textContent.replace(':smile:', '\u263a'); getSelection().selectAllChildren(e);
        getSelection().collapseToEnd() }"><p><br></p></div>)");
    // The word is changed at the end of the first line, and the page moves the caret then. The
    // second line must still follow.
    EXPECT_EQ(fill("#e", "We met the crew :smile:\nRow in pairs."), "");
    // The same with the word at the very end of the text, in an editor that has content from
    // before.
    EXPECT_EQ(fill("#e", "We met the crew :smile:"), "");
}

// The old words are drawn in a paragraph, and the tiny field that takes the keys is empty, so what
// it holds doesn't match what is seen. Replacing can't be checked there, and the fill must give up
// before it types.
TEST_F(Editors, AreLeftAloneWhenTheirTextCantBeReadBack) {
    Show(R"~(<div id=e style="width:300px; height:100px" onclick="k.focus()"><p>Old words</p>
        <textarea id=k style="width:1px; height:1px; border:0; padding:0" oninput=did(value)></textarea></div>)~");
    EXPECT_THAT(fill("#e", "New"), HasSubstr("can't be read back: nothing was typed into it"));
    // Any input to the field would have been recorded, so an empty record proves that the message
    // is true.
    EXPECT_EQ(Did(), "");
}

}  // namespace
}  // namespace browser

// Going places, pressing and filling, one call at a time and as a sequence.
#include <fmt/format.h>
#include <netinet/in.h>

#include <future>

#include "assistant/permissions/policy.h"
#include "assistant/secrets.h"
#include "assistant/tool_batch.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/test_tools.h"
#include "assistant/tools/browser/tools.h"
#include "base/queue.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Fixture for the acting tools. The constructor registers five of them on top of what BrowserTools
// offers, and the short helpers run them by name and return the answer text that the model would
// read. Tests check two things side by side: that answer, and what the page itself recorded
// through did(), read back with Did().
class ActingTools : public test::BrowserTools {
protected:
    // With a log that the test can read.
    ActingTools() {
        // The factories share one signature, so one loop can build them over the same Host and
        // log. The "chat" key must match the one used in logged(), NewTabFor and HandBackSession,
        // or a test would look at another session's tabs and entries.
        for (const auto make :
             {NewBrowserNavigate, NewBrowserBack, NewBrowserClick, NewBrowserType, NewBrowserSequence})
            Tools.Register(WithNotes(make({Host, log, "chat"})));
    }

    // Whether an element had to be waited for depends on the machine.
    std::string click(const std::string& arguments) {
        return text::ReplaceAll(Call("browser_click", arguments), " after waiting for it to be ready", "");
    }
    std::string type(const std::string& arguments) { return Call("browser_type", arguments); }
    std::string run(const std::string& steps, const std::string& more = "") {
        // The steps are pasted in raw between the brackets, so a test can also pass entries that
        // are no objects. What is given as more lands behind the closing bracket and must
        // therefore begin with its own comma, as in `, "dismiss": [...]`.
        return Call("browser_sequence", R"({"steps": [)" + steps + "]" + more + "}");
    }
    std::string logged() {
        std::string all;
        // Text and Kind follow each other without a separator, so the entry for a password field
        // reads "type:Unlock=password " and the word that was typed doesn't appear. The closing
        // blank belongs to each entry, which is why the expected strings end in one.
        for (const auto& step : log.All("chat"))
            all += step.Action + ":" + step.Name + "=" + step.Text + step.Kind + " ";
        // The address of the test server is swapped for a fixed word so that whole logs can be
        // compared.
        return text::ReplaceAll(all, Address(""), "SITE");
    }

    ActionLog log;
};

// The calls build on one another: marks, field contents and the log carry over from line to line,
// so a step put in or taken out here shifts the expectations after it.
TEST_F(ActingTools, TellWhatEachActionChangedAndLogIt) {
    Serve("/next", "<title>Next</title><main>Two tables are free, by the window and by the door.</main>");
    // The marks run in page order: Name 1, Room 2, Quiet 3, Phone 4, Send 5, Unlock 6, Tables 7
    // and the two Pick buttons 8 and 9. Phone puts a plus before a leading digit, so 49 becomes
    // +49 and then stays so, as the value no longer begins with a digit. Just the second Pick
    // records a press.
    const auto page = Open(R"~(<p>Book a table</p> <input aria-label=Name required id=n>
        <select aria-label=Room><option>Hall<option>Garden</select> <label><input type=checkbox>Quiet</label>
        <input aria-label=Phone oninput="value = value.replace(/^\d/, '+$&')">
        <button onclick="if (!n.value) document.body.append('Please enter a name')">Send</button>
        <button onclick="outerHTML = '<input type=password aria-label=Word id=w>'; w.focus()">Unlock</button>
        <a href=/next>Tables</a> <p>Roma <button>Pick</button> <p>Oslo <button onclick="did('oslo')">Pick</button>)~");
    EXPECT_THAT(page, StartsWith("Loaded.\nNow at \"Test\" (SITE/).\nText: Book a table\n"));
    EXPECT_THAT(page, HasSubstr("\nElements (act with mark=N):\n[1] input/text \"Name\" (required)\n"));

    // Name is still empty, so the page adds its complaint and the answer lists the required field
    // again with its mark. The whole text is compared, which click() makes possible by cutting out
    // the remark about waiting.
    EXPECT_EQ(click(R"({"name": "Send"})"), R"(Clicked button "Send".
The page changed. New text: Please enter a name
Fields the form still wants (fill or tick them, then press again):
[1] input/text "Name" (required))");
    // A fraction in a mark is dropped, so 1.9 means the field with mark 1. The three characters of
    // "Zoë" are four bytes in UTF-8, so the count is one of characters.
    EXPECT_THAT(type(R"({"mark": 1.9, "text": "Zoë"})"),
                StartsWith("Typed 3 characters into input/text \"Name\".\n"));
    EXPECT_THAT(type(R"({"name": "Phone", "text": "49"})"), HasSubstr("\"Phone\". It now reads \"+49\".\n"));
    // Typing into a select chooses an option, and the case of the letters may differ: "garden"
    // finds "Garden". The log keeps the text as it was given.
    EXPECT_THAT(type(R"({"name": "Room", "text": "garden"})"),
                StartsWith(R"(Chose "Garden" in select "Room".)"));
    EXPECT_THAT(type(R"({"name": "Quiet", "text": "yes"})"), StartsWith(R"(checkbox "Quiet" is now checked.)"));
    // The named element is a button that turns into a focused password field when pressed. The
    // text goes to the field that has come, and the answer must name that field without repeating
    // the word.
    EXPECT_THAT(type(R"({"name": "Unlock", "text": "hunter2"})"),
                AllOf(StartsWith(R"(Pressed button "Unlock", which opened input/password "Word" to type in.)"),
                      Not(HasSubstr("hunter2"))));

    // Two buttons share the name, so neither is pressed. The text of their surroundings, Roma and
    // Oslo, tells them apart in the answer.
    EXPECT_EQ(click(R"({"name": "Pick"})"), R"(error: 2 elements are called "Pick"; pick one by its mark:
[8] button "Pick" in "Roma"
[9] button "Pick" in "Oslo")");
    // 4294967305 is 2^32 + 9. Cut to 32 bits it would be 9, the Pick button at Oslo, and that
    // press would show up in Did() below. It has to be treated as a mark that isn't there.
    EXPECT_THAT(
        click(R"({"mark": 4294967305})"),
        HasSubstr("is gone: the page has changed since it was listed.\nThe page now (\"Test\", SITE/):\n"));
    // A mark of 0 and a name of blanks both count as not given, so nothing is left to aim by.
    EXPECT_THAT(click(R"({"mark": 0, "name": " "})"), StartsWith("error: give mark"));
    // A number is not turned into text; the call is refused, and Name keeps its value.
    EXPECT_EQ(type(R"({"mark": 1, "text": 5})"), "error: text is required");
    EXPECT_EQ(Did(), "");

    EXPECT_THAT(click(R"({"name": "Tables"})"), EndsWith("by the door.\nNo interactive elements."));
    // The refused calls have left no entry here: neither the ambiguous Pick, nor the mark that was
    // gone, nor the text that was a number. Ticking the box through browser_type is logged as a
    // check.
    const std::string before =
        "open:=SITE/ click:Send= type:Name=Zoë type:Phone=49 type:Room=garden "
        "check:Quiet=yes type:Unlock=password ";
    EXPECT_EQ(logged(), before + "click:Tables= ");
    EXPECT_THAT(Call("browser_back"), StartsWith("Went back.\nNow at \"Test\" (SITE/)."));
    // Going back adds no entry but takes away the click that led to the page, so the log is again
    // what it was before the link was followed.
    EXPECT_EQ(logged(), before);

    Work.Write("own.html", "<title>Mine</title>Hello");
    // A relative path is looked up in the working directory and opened as a file address, while a
    // path that leads out of it is refused.
    EXPECT_THAT(Call("browser_navigate", R"({"url": "own.html"})"), HasSubstr("Now at \"Mine\" (file://"));
    EXPECT_THAT(Call("browser_navigate", R"({"url": "/etc/passwd"})"), HasSubstr("outside the working"));
}

// A page from the working directory may embed neighbouring files, but it must not become a way to
// read those that the policy denies or that would have to be asked about. The frames cover a
// hidden file, one in a hidden folder, one under a deny rule and an ordinary one.
TEST_F(ActingTools, ALocalPageShowsNoFileThatIsAskedAbout) {
    const auto denied =
        assistant::ParseRule("read(private/*)", assistant::RuleSource::UserSettings, assistant::Behavior::Deny);
    const assistant::Policy policy(assistant::Mode::Default, Work.At.WorkingDir, {*denied});
    // Only the address of the policy is kept, so the local object has to live until the last call
    // of the test.
    Work.At.Policy = &policy;
    // Each file holds its own name followed by "has words", so the text on the page tells which of
    // the frames was filled.
    for (const auto* name : {".env", ".ssh/id", "private/a.txt", "own.txt"})
        Work.Write(name, std::string(name) + " has words");
    Work.Write("own.html",
               "<iframe src=.env></iframe><iframe src=.ssh/id></iframe>"
               "<iframe src=private/a.txt></iframe><iframe src=own.txt></iframe>");
    Call("browser_navigate", R"({"url": "own.html"})");
    // The ordinary file is waited for first. Without it the next check would also pass on a page
    // whose frames had not loaded yet and so prove nothing.
    EXPECT_TRUE(test::Eventually([&] { return Call("browser_read").contains("own.txt has words"); }));
    EXPECT_THAT(Call("browser_read"), Not(ContainsRegex("(env|id|a.txt) has words")));
    // Once the person has allowed just that.
    EXPECT_THAT(Call("browser_navigate", R"({"url": ".env"})") + Call("browser_read"),
                HasSubstr(".env has words"));
}

// A local file can be opened without a question because its tab reaches no network. The test
// checks both halves: the decision before the call, and the silence of the server after the page
// has tried several ways out.
TEST_F(ActingTools, LookAtAFileUnaskedWhereNoNetworkIsReached) {
    // Runs the same two steps that come before a real call, classifying and deciding, with nothing
    // set but the workspace. Whatever isn't plainly allowed counts as asking, a refusal included.
    const auto asks = [&](const std::string& arguments) {
        const auto call = Work.Classify(*Tools.Get("browser_navigate"), arguments);
        return assistant::Decide({.Workspace = Work.At.WorkingDir}, "browser_navigate", call, std::identity())
                   .Behavior != assistant::Behavior::Allow;
    };
    Open("<p>A site");
    // The ID of the ordinary tab is kept to show later that network pages come back to this one
    // and don't take over the sealed tab.
    const auto site = Tab()->ID();
    // It hides its address from the check, as a page that wants to send something would.
    const auto home = "'ht' + 'tp:' + '" + Address("").substr(5) + "'";
    // Five ways out, each with a path of its own so that a failure names the one that got through:
    // fetch, a web socket, a beacon, a new window and, half a second later, leaving for another
    // address. Replacing "http" with "ws" in the address gives the socket's scheme.
    Work.Write("own.html",
               "<title>Mine</title><p>Some words of its own<img src=own.png><script>const home = " + home +
                   "; fetch(home + '/fetch'); new WebSocket(home.replace('http', 'ws') + '/socket');"
                   "navigator.sendBeacon(home + '/beacon'); open(home + '/window');"
                   "setTimeout(() => location = home + '/next', 500)</script>");
    EXPECT_FALSE(asks(R"({"url": "own.html"})"));
    // The same file asks as soon as it wants the network, just as a site does.
    EXPECT_TRUE(asks(R"({"url": "own.html", "online": true})"));
    EXPECT_TRUE(asks(R"({"url": "SITE/"})"));
    EXPECT_THAT(Call("browser_navigate", R"({"url": "own.html"})"),
                AllOf(StartsWith("Loaded.\n"), HasSubstr("reaches no network")));
    // Waits until the delayed change of address has taken place. Looking at the requests before
    // that would miss the last of the five attempts, and the tab must still be sealed after it.
    EXPECT_TRUE(test::Eventually([&] { return !Read("location.href").starts_with("file:"); }));
    EXPECT_TRUE(Tab()->Sealed());

    Work.Write("report.html", "<a href=https://a.example>Source</a>");
    // The file links to a site, so the answer says how to open it with a network. The second call
    // does so, and the ID below shows that it then uses the ordinary tab.
    EXPECT_THAT(Call("browser_navigate", R"({"url": "report.html"})"),
                HasSubstr("call again with online=true"));
    EXPECT_THAT(Call("browser_navigate", R"({"url": "report.html", "online": true})"),
                HasSubstr("link \"Source\""));
    EXPECT_EQ(Tab()->ID(), site);

    // Goes to the sealed tab once more and from there to a site, which has to open in the first
    // tab.
    Call("browser_navigate", R"({"url": "own.html"})");
    EXPECT_THAT(Call("browser_navigate", R"({"url": "SITE/"})"), HasSubstr("Text: A site"));
    EXPECT_EQ(Tab()->ID(), site);
    // Checked last, when the page has had time for all its attempts. The path is printed with a
    // failure.
    for (const auto* path : {"/fetch", "/socket", "/beacon", "/window", "/next"})
        EXPECT_TRUE(Site.Requests(path).empty()) << path;
}

// A call between browsers looks up the names of its servers, which no proxy sees.
TEST_F(ActingTools, LetNoPartOfSuchAFileCallAnotherBrowser) {
    // Reports to the top page whether the constructor exists in the frame where this runs: typeof
    // gives "undefined" where it has been taken away and "function" where it hasn't. The single
    // quotes inside let the script stand in a double-quoted srcdoc.
    const std::string tell = "<script>top.postMessage(typeof RTCPeerConnection, '*')</script>";
    Work.Write("part.html", tell);
    // Seven places report: the page itself, a file in a plain and in a sandboxed frame, a srcdoc
    // in both kinds, a data address, and an empty frame that the page looks into directly. A frame
    // can get its scripting world in different ways, so one kind being covered says nothing about
    // the next.
    Work.Write("own.html",
               "<title>Mine</title><script>const did = (word) => document.documentElement.dataset.did ="
               "`${document.documentElement.dataset.did ?? ''} ${word}`; onmessage = (said) => "
               "did(said.data)</script>" +
                   tell +
                   "<iframe src=part.html></iframe><iframe sandbox=allow-scripts src=part.html></iframe>"
                   "<iframe srcdoc=\"" +
                   tell + "\"></iframe><iframe src=\"data:text/html," + tell +
                   "\"></iframe>"
                   "<iframe sandbox=allow-scripts srcdoc=\"" +
                   tell +
                   "\"></iframe><iframe id=blank></iframe>"
                   "<script>did(typeof blank.contentWindow.RTCPeerConnection)</script>");
    Call("browser_navigate", R"({"url": "own.html"})");
    // Seven words, one for each place, each with a blank before it because did() joins the old
    // value and the new with one. Since the words are equal, the order in which the frames load
    // doesn't matter, but a missing report or a single "function" does.
    const auto inAll = " undefined undefined undefined undefined undefined undefined undefined";
    EXPECT_TRUE(test::Eventually([&] { return Did() == inAll; })) << Did();
}

// They may have been writing there.
TEST_F(ActingTools, OpenAddressesInATabOfTheirOwn) {
    Serve("/next", "Elsewhere");
    Work.Write("own.html", "Mine");
    // Stands for a tab that the person opened. It belongs to the same chat, so the tools could
    // reach it, and the test watches that they don't load anything into it.
    const auto theirs = Host.NewTabFor(Ctx, Serve("/form", "<input id=n aria-label=Name>"), "chat").value();
    // An error comes back as its text instead of an empty string. So a tab that has gone
    // elsewhere, where n no longer exists, can't be mistaken for one with an empty field.
    const auto written = [&] {
        const auto text = theirs->Page().Evaluate(Ctx, "n.value");
        return text ? std::string(json::Text(&*text)) : text.error().Text();
    };
    // The field must exist before it can be written to. An empty value is the sign of that, as an
    // error text would show until then.
    ASSERT_TRUE(test::Eventually([&] { return written() == ""; }));
    ASSERT_TRUE(theirs->Page().Evaluate(Ctx, "n.value = 'Ann'"));

    // Site, file, site again: the first makes a tab for the agent, the second needs the one
    // without a network, and the third has to return to the first of these. The person's text is
    // checked after each step.
    const char* const opening[] = {R"({"url": "SITE/next"})", R"({"url": "own.html"})",
                                   R"({"url": "SITE/next"})"};
    for (const auto* arguments : opening) {
        EXPECT_THAT(Call("browser_navigate", arguments), StartsWith("Loaded."));
        EXPECT_EQ(written(), "Ann") << arguments;
    }
    // Even with the person's tab chosen on purpose, the navigate step of a sequence must open its
    // address somewhere else.
    const auto switched = R"({"tab": ")" + theirs->Info().Short + "\"}";
    Call("browser_switch_tab", switched);
    EXPECT_THAT(run(R"({"action": "navigate", "text": "SITE/next"})"), StartsWith("Ran 1 steps"));
    EXPECT_EQ(written(), "Ann");
    // Three visits to a site share one tab, so the count stays at three.
    EXPECT_EQ(Host.TabsFor("chat").Tabs.size(), 3u) << "theirs, the agent's, and one without a network";
}

// With no page opened by the agent, a call acts on the tab that the person has there, and that tab
// becomes the agent's current one.
TEST_F(ActingTools, BeginInThePersonsTabToReadIt) {
    const auto theirs = Host.NewTabFor(Ctx, Serve("/form", "<input aria-label=Name>"), "chat").value();
    EXPECT_THAT(type(R"({"name": "Name", "text": "Ann"})"), StartsWith("Typed 3 characters"));
    EXPECT_EQ(Host.CurrentAgentTab("chat"), theirs->ID());
}

// Some fields show a choice only until they are left.
TEST_F(ActingTools, SendNoFormThatHasLostAField) {
    // Country empties itself when it loses the focus. Typing alone therefore looks as if it had
    // worked; the loss shows once the field is left.
    const std::string page = R"~(<label>Name <input></label> <label>Country <input onblur="value = ''"></label>
        <button onclick=did('sent')>Send</button>)~";
    Open(page);
    EXPECT_THAT(type(R"({"name": "Country", "text": "Peru"})"),
                StartsWith(R"(error: "Country" no longer shows "Peru": it is empty.)"));
    Open(page);
    // Within a sequence the loss stops the press and not the typing: Name is still filled as step
    // 2, and the error comes at step 3, before Send is touched.
    const auto answer = run(R"({"action": "type", "name": "Country", "text": "Peru"},
        {"action": "type", "name": "Name", "text": "Ann"}, {"action": "click", "name": "Send"})");
    EXPECT_THAT(answer, AllOf(StartsWith("error: step 3 (click) failed: \"Country\" no longer shows"),
                              HasSubstr("Completed before that:")));
    EXPECT_EQ(Did(), "");
    // What is put back to its start by another field, with a Tab before the press.
    const struct {
        // field is put into a label called It, fill is the step that fills it, and back is what
        // the Name field runs on input to undo that. The texts are chosen to look alike: "US" is
        // found inside "Australia", "500" ends in the "0" that replaces it, and the long number
        // has lost the last of its 22 characters. The last case also changes the address, which
        // must not pass for a form that was sent.
        const char *field, *fill, *back;
    } fields[] = {
        {"<input type=checkbox id=f>", R"({"action": "check", "name": "It"})", "f.checked = false"},
        {"<select id=f><option>--<option>Ohio</select>", R"({"action": "type", "name": "It", "text": "Ohio"})",
         "f.selectedIndex = 0"},
        {"<input type=radio name=r id=f></label> <label>Other <input type=radio name=r id=o checked>",
         R"({"action": "check", "name": "It"})", "o.checked = true"},
        {"<input id=f>", R"({"action": "type", "name": "It", "text": "500"})", "f.value = 0"},
        {"<input id=f>", R"({"action": "type", "name": "It", "text": "US"})", "f.value = `Australia`"},
        {"<input id=f>", R"({"action": "type", "name": "It", "text": "DE89370400440532013000"})",
         "f.value = `DE89 3704 0044 0532 0130 0`"},
        {"<input id=f>", R"({"action": "type", "name": "It", "text": "500"})",
         "f.value = 50; history.pushState(0, 0, `?name=${value}`)"}};
    // Each page is tried with both ways of sending, a click after a Tab and then Enter in the Name
    // field. The second run works on the page as the first has left it.
    for (const auto& [field, fill, back] : fields) {
        SCOPED_TRACE(field);
        Open(
            fmt::format("<label>It {}</label> <label>Name <input oninput='{}'></label>"
                        "<button onclick=did('sent')>Send</button>",
                        field, back));
        EXPECT_THAT(run(fmt::format(R"({}, {{"action": "type", "name": "Name", "text": "Ann"}},
            {{"action": "press", "text": "Tab"}}, {{"action": "click", "name": "Send"}})",
                                    fill)),
                    HasSubstr("\"It\" no longer shows"));
        EXPECT_THAT(run(fmt::format(R"({}, {{"action": "type", "name": "Name", "text": "Ann"}},
            {{"action": "press", "text": "Enter"}})",
                                    fill)),
                    HasSubstr("\"It\" no longer shows"));
        EXPECT_EQ(Did(), "");
    }
    // Runs on the page of the last case, where 500 has become 50. There is no Accept button, and
    // an optional step would normally be skipped, but the lost field is noticed before that.
    EXPECT_THAT(run(R"({"action": "type", "name": "It", "text": "500"},
                       {"action": "type", "name": "Name", "text": "Ann"},
                       {"action": "click", "name": "Accept", "optional": true})"),
                StartsWith("error: step 3 (click) failed: \"It\" no longer shows"));
    // The page blocks itself for 1.5 seconds after the choice and then puts the select back to its
    // first option. A check that gave up while the page was busy would report Ohio as chosen.
    Open(R"~(<select aria-label=It onchange="setTimeout(() => { const begun = Date.now();
        while (Date.now() < begun + 1500); selectedIndex = 0 })"><option>--<option>Ohio</select>)~");
    EXPECT_THAT(type(R"({"name": "It", "text": "Ohio"})"), HasSubstr("the page put it back"));
    // The field is emptied when left, and its one suggestion contains the typed word without being
    // equal to it. "Ireland" must not quietly become "Northern Ireland", so the answer shows what
    // is offered.
    Open(
        "<input aria-label=Land onblur=\"value = ''\" oninput='l.hidden = false'>"
        "<ul id=l hidden onclick='hidden = true'><li tabindex=0 role=option>Northern Ireland</ul>");
    EXPECT_THAT(type(R"({"name": "Land", "text": "Ireland"})"), HasSubstr(R"(which shows "Northern Ireland")"));
    // Typing three characters makes the page mark the field as invalid, as it wants eight. On the
    // next page that mark was there before the typing, so it says nothing about the new value and
    // is not reported.
    Open("<label>Code <input oninput='ariaInvalid = value.length < 8'></label>");
    EXPECT_THAT(type(R"({"name": "Code", "text": "abc"})"), HasSubstr("the page finds fault with it"));
    Open("<label>Code <input class=is-invalid aria-invalid=true></label>");  // until it is sent again
    EXPECT_THAT(type(R"({"name": "Code", "text": "abc"})"), StartsWith("Typed 3 characters"));
    // It is not left while its suggestions are still to come.
    Open(
        "<input aria-label=Town oninput='setTimeout(() => l.hidden = document.activeElement != this, 200)' "
        "onblur='l.hidden = true'>"
        "<ul id=l hidden><li tabindex=0 role=option>Lima</ul>");
    // The suggestions come 200 ms after the input and stay hidden if the field has lost the focus
    // by then. They can be reported only when the tool waits for them with the focus still in
    // place.
    EXPECT_THAT(type(R"({"name": "Town", "text": "Li"})"), HasSubstr(R"(option "Lima")"));
    // Keys that come next are still meant for the field that was filled.
    Open("<form onsubmit=\"did('sent'); return false\"><label>Name <input></label></form>");
    type(R"({"name": "Name", "text": "Ann"})");
    // The press names no element, so the key goes to wherever the focus is. It has to be the Name
    // field of the earlier call for Enter to send the form.
    run(R"({"action": "press", "text": "Enter"})");
    EXPECT_EQ(Did(), "sent");
}

// The person has allowed all calls of an answer before the first is run.
TEST_F(ActingTools, SendNothingOnceAnEntryOfTheSameAnswerHasFailed) {
    // The form offers a Version of 1 and nothing else and has no field called Hours, so the
    // entries below fail for different reasons while Name and Send go on working.
    const std::string page = R"~(<form onsubmit="did('sent'); return false"><label>Name <input></label>
        <label>Version <select><option>1</select></label><input type=file id=f><button>Send</button></form>)~";
    const std::string send = R"({"name": "Send"})",
                      steps = R"({"steps": [{"action": "click", "name": "Send"}]})";
    // entries are four calls that fail: an option that doesn't exist, a field that doesn't exist,
    // a file that was not written, and a sequence that fails inside. presses are the three ways to
    // send the form. Each is tried after each failure, as the rule must hold across tools and not
    // just within one.
    const std::pair<const char*, std::string>
        entries[] = {{"browser_type", R"({"name": "Version", "text": "2"})"},
                     {"browser_type", R"({"name": "Hours", "text": "3"})"},
                     {"browser_upload", R"({"selector": "#f", "paths": ["invoice.pdf"]})"},
                     {"browser_sequence", R"({"steps": [{"action": "type", "name": "Hours", "text": "3"}]})"}},
        presses[] = {{"browser_click", send},
                     {"browser_type", R"({"name": "Name", "text": "Ann", "submit": true})"},
                     {"browser_sequence", steps}};
    Open(page);
    for (const auto& [enter, what] : entries) {
        // A new batch stands for a new answer of the model. Without it the failure of the round
        // before would still block the presses, and it would not be clear which entry caused the
        // refusal.
        Answer = std::make_shared<assistant::ToolBatch>();
        EXPECT_THAT(Call(enter, what), StartsWith("error: ")) << what;
        for (const auto& [press, how] : presses)
            EXPECT_THAT(Call(press, how), StartsWith("error: not done: an earlier call of this answer")) << how;
        // The rest of the form is filled all the same.
        EXPECT_THAT(type(R"({"name": "Name", "text": "Ann"})"), StartsWith("Typed 3 characters")) << what;
        EXPECT_EQ(Did(), "");
    }
    // With a fresh batch the same three presses go through, once each. This shows that the
    // refusals above came from the failed entry and not from the page.
    Answer = std::make_shared<assistant::ToolBatch>();
    for (const auto& [press, how] : presses) EXPECT_THAT(Call(press, how), Not(StartsWith("error: "))) << how;
    EXPECT_EQ(Did(), "sent sent sent");
}

// Once it is left, a field may write what it took in its own form. Another day, time or amount is none.
TEST_F(ActingTools, KnowWhatAFieldWritesInAnotherWayFromAnotherValue) {
    const struct {
        // Typed is what the tool enters and Now is what the field writes in its place when left.
        // "07700 900123" may lose its leading zero to a country code, and "Ana, +2" accounts for
        // three names where "Ana, +1" doesn't. 1000 may become "1.000,00 €" but not "1,000,000".
        // "14:30" is "2:30 PM", while "9:00" is not "9:00 PM".
        std::string Typed, Now;
        bool Same;
    } cases[] = {
        {"07700 900123", "+447700900123", true},
        {"+4917012345678", "170 12345678", true},
        {"5551234567", "555.123.4567", true},
        {"北京", "北京市", true},
        {"New York, New York", "New York, NY", true},
        {"Ana; Ben; Cem", "Ana, +2", true},
        {"Ana; Ben; Cem", "Ana, +1", false},
        {"1234.5", "$1,234.50", true},
        {"1000", "1.000,00 €", true},
        {"1000", "1,000,000", false},
        {"100000", "1,100,000", false},
        {"5/17/1984", "17.05.84", true},
        {"12/12/2026", "Sat, Dec 12, 2026", true},
        {"12/12/2026", "12/11/2026", false},
        {"2026-12-12", "12/12/2026", true},
        {"2026-12-12", "12/11/2026", false},
        {"2026-12-12", "12 November 2026", false},
        {"14:30", "2:30 PM", true},
        {"9:00", "9:00 PM", false},
    };
    std::string page;
    // One field for each case, named F0, F1 and so on; the loop below counts the same way to find
    // them. With `&&=` an empty field stays empty, so just the ones that were filled are
    // rewritten.
    for (int i = 0; const auto& each : cases)
        page += fmt::format("<input aria-label=F{} onblur=\"value &&= '{}'\">", i++, each.Now);
    Open(page);
    // An answer that begins with "error" means that the new text was taken for another value. That
    // has to be so for exactly the cases whose Same is false.
    for (int i = 0; const auto& each : cases)
        EXPECT_EQ(
            !type(fmt::format(R"({{"name": "F{}", "text": "{}"}})", i++, each.Typed)).starts_with("error"),
            each.Same)
            << each.Typed << " as " << each.Now;
}

// The page makes a tag of each, which shows the name that it knows.
TEST_F(ActingTools, EnterEachRecipientOfAMailOnce) {
    // At a comma the page makes a tag of the first address and leaves the rest in the field; when
    // the field is left, the rest becomes a tag too. Both tags read "Ida Berg", so the address can
    // be found again only in the title, which is set when titled is true.
    const std::string page = R"~(<div><div><input aria-label=To></div><input aria-label=Subject></div><script>
        const to = document.querySelector("input"), tag = document.createElement("b");
        const add = (one) => { did(one); to.before(tag.cloneNode()); to.previousSibling.textContent = "Ida Berg";
                               to.previousSibling.title = titled ? `Ida Berg <${one}>` : "" };
        to.oninput = () => { const [one, rest] = to.value.split(","); if (rest) { add(one); to.value = rest.trim() } };
        to.onblur = () => { if (to.value) add(to.value); to.value = "" }</script>)~";
    const std::string both = R"({"action": "type", "name": "To", "text": "ida@a.test, bo@b.test"},
                                {"action": "type", "name": "Subject", "text": "Hi"})";
    // With titles the missing address can be accted for on the tag beside the field, so the
    // sequence goes on. Each address is recorded once, which shows that nothing was typed a second
    // time.
    Open("<script>const titled = true</script>" + page);
    EXPECT_THAT(run(both), StartsWith("Ran 2 steps"));
    EXPECT_EQ(Did(), "ida@a.test bo@b.test");
    Open("<script>const titled = false</script>" + page);
    // Without titles nothing on the page proves that the first address was taken, so the sequence
    // stops and says what the field still holds. Did() lacks the second address, since the field
    // has not been left.
    EXPECT_THAT(run(both),
                HasSubstr(R"(holds only "bo@b.test" now: look whether the page has taken the rest)"));
    EXPECT_EQ(Did(), "ida@a.test");
}

// What a page takes out of its fields by itself is no loss.
TEST_F(ActingTools, KnowAFormThatWasSentFromOneThatLostAField) {
    // Add records the name and draws the whole form anew, with empty fields and no change of
    // address. The second round would fail if the values from before the press were still expected
    // on the page.
    Open(R"~(<div id=d></div><script>const draw = () => d.innerHTML = `<label>Name <input id=n></label>
        <label>Mail <input id=m></label><button onclick="did(n.value); draw()">Add</button>`; draw()</script>)~");
    EXPECT_THAT(run(R"({"action": "type", "name": "Name", "text": "Ann"},
                       {"action": "type", "name": "Mail", "text": "a@b"}, {"action": "click", "name": "Add"},
                       {"action": "type", "name": "Name", "text": "Bob"}, {"action": "click", "name": "Add"})"),
                StartsWith("Ran 5 steps"));
    EXPECT_EQ(Did(), "Ann Bob");
    // Apply empties Coupon as part of its own press, so that value is no longer looked for when
    // Order is pressed. Name stands outside of this and keeps its text.
    Open(R"~(<label>Name <input id=n></label><p><input aria-label=Coupon id=c>
        <button onclick="did(c.value); c.value = ''">Apply</button><p><button onclick=did(n.value)>Order</button>)~");
    EXPECT_THAT(run(R"({"action": "type", "name": "Name", "text": "Ann"},
                       {"action": "type", "name": "Coupon", "text": "SAVE10"}, {"action": "click", "name": "Apply"},
                       {"action": "click", "name": "Order"})"),
                StartsWith("Ran 4 steps"));
    EXPECT_EQ(Did(), "SAVE10 Ann");
    Open(R"~(<input aria-label=Find oninput="l.hidden = false"><ul id=l hidden><li role=option tabindex=0
        onclick="l.hidden = true; history.pushState(0, '', '?q'); setTimeout(() => document.querySelector('input').value = '')">
        Shoes</ul>)~");
    // Picking the entry changes the address and empties the field a moment later. As the choice
    // was taken, the empty field is not a loss.
    EXPECT_THAT(type(R"({"name": "Find", "text": "Sh", "choose": "Shoes"})"), StartsWith("Picked Shoes"));
}

// Five ways in which a page turns text into a tag. In each of them the word has to arrive once: a
// missing one means that the text was lost, a second one that the tool entered it again.
TEST_F(ActingTools, MakeATagThatNoListOffersOnce) {
    // When the field is left, as some do.
    Open(R"~(<div><span id=tags></span><span role=textbox contenteditable aria-label=Hobbies id=f
        style="display:inline-block;width:99px"></span></div><script>f.onblur = () => {
            if (f.textContent) tags.innerHTML += `<b>${f.textContent}</b> `, did(f.textContent);
            f.textContent = ""; }</script>)~");
    // The tag is made when the field is left, and the field is then empty. Having seen an empty
    // field, the tool must not type again, or Did() would hold the word twice.
    EXPECT_THAT(type(R"({"name": "Hobbies", "text": "Sailing"})"), StartsWith("Typed 7 characters"));
    EXPECT_EQ(Did(), "Sailing");
    // In a list that stays open Enter would take the first entry too.
    Open(
        R"~(<div style="border:1px solid;width:200px"><b id=c></b><input role=combobox aria-controls=l aria-label=Hobbies
        id=f style="border:0"></div><ul id=l role=listbox><li role=option>Chess<li role=option>Sailing</ul><script>
            const take = (entry) => { did(entry.textContent); c.textContent += entry.textContent; f.value = ""; };
            l.onmousedown = (e) => (e.preventDefault(), take(e.target));
            f.onkeydown = (e) => e.key == "Enter" && take(l.firstElementChild)</script>)~");
    // An entry is taken on the press of the mouse and the list stays in view. Enter takes the
    // first entry, so pressing it after Sailing was picked would add Chess; the answer says that
    // it was left out.
    EXPECT_THAT(type(R"({"name": "Hobbies", "text": "Sailing", "submit": true})"),
                HasSubstr("Enter was not pressed"));
    EXPECT_EQ(Did(), "Sailing");
    // Once its list has closed, Enter sends the form. The choice is drawn anew.
    Open(
        R"~(<form onsubmit="did('sent'); return false"><div id=b style="border:1px solid;width:200px"><input id=f
        role=combobox aria-label=Hobby aria-expanded=false style="border:0"></div><div id=l></div></form><script>
            const open = (is) => { f.ariaExpanded = is; l.innerHTML = is ? "<p role=option>Chess<p role=option>Sailing" : "" };
            f.onclick = () => open(true);
            l.onclick = (e) => { f.insertAdjacentHTML("beforebegin", `<div>${e.target.textContent}</div>`);
                                 did(e.target.textContent); f.value = ""; open(false); f.focus() }</script>)~");
    // Here the list is gone after the choice and the focus is back in the field, so Enter can mean
    // the form and nothing else. "Sailing sent" shows both the order and that each happened once.
    EXPECT_THAT(type(R"({"name": "Hobby", "text": "Sailing", "submit": true})"), HasSubstr("Pressed Enter."));
    EXPECT_EQ(Did(), "Sailing sent");
    // At a comma.
    Open(R"~(<div><input aria-label=Hobbies id=f></div><script>f.oninput = () => {
            if (!f.value.endsWith(",")) return;
            const tag = document.createElement("b");
            tag.textContent = f.value.slice(0, -1).trim(), f.before(tag), did(tag.textContent), f.value = ""; }</script>)~");
    // The page looks for a comma at the end of the field. Put in at one go, the text would become
    // the single tag "Sailing, Chess", so the page has to see an input at the first comma as well.
    // The 15 characters include both commas and the blank.
    EXPECT_THAT(type(R"({"name": "Hobbies", "text": "Sailing, Chess,"})"), StartsWith("Typed 15 characters"));
    EXPECT_EQ(Did(), "Sailing Chess");
    // By an entry of the list, which is the model's to choose.
    Open(
        R"~(<input role=combobox aria-controls=l aria-label=Hobbies id=f><ul id=l role=listbox><li role=option>Chess
        </ul><script>f.oninput = () => l.innerHTML = f.value && `<li role=option>Create "${f.value}"`;
            f.onblur = () => setTimeout(() => (f.value = "", l.innerHTML = ""), 50);
            l.onmousedown = (e) => (e.preventDefault(), did(f.value), l.innerHTML = "")</script>)~");
    // The list offers to create the entry, which isn't the same as having it. The answer hands
    // that decision back, with the quotes escaped so that the value can be copied into choose, and
    // nothing is recorded until it is given.
    EXPECT_THAT(type(R"({"name": "Hobbies", "text": "Sailing"})"),
                HasSubstr(R"(it offers to make it new: give choose "Create \"Sailing\"" for that)"));
    EXPECT_EQ(Did(), "");
    type(R"({"name": "Hobbies", "text": "Sailing", "choose": "Create \"Sailing\""})");
    EXPECT_EQ(Did(), "Sailing");
}

TEST_F(ActingTools, DoNotCallAPageLoadedThatWasHeldUp) {
    Open("<button onclick=\"onbeforeunload = (e) => e.preventDefault()\">Edit</button>");
    // The click installs the handler, and it is also the use of the page without which browsers
    // show no such dialog. Leaving is then held up by a question, so the answer must not begin
    // with "Loaded."
    click(R"({"name": "Edit"})");
    EXPECT_THAT(Call("browser_navigate", R"({"url": "SITE/next"})"),
                StartsWith("The page was not left yet.\nThe page is showing a beforeunload dialog"));
}

// What the person is asked must match what would be pressed. These checks go through Classify
// alone, without running the call, since the question is put before it.
TEST_F(ActingTools, ShowThePersonWhatWillBePressed) {
    const auto summary = [&](const char* arguments, const char* tool = "browser_click") {
        return Work.Classify(*Tools.Get(tool), arguments).Summary;
    };
    // No page is open yet, so the element can't be looked up and the words come from the
    // arguments. A mark goes before a name, a selector goes before a name too, and blanks around a
    // name are dropped.
    EXPECT_EQ(summary(R"({"mark": 3, "name": "Cancel"})"), "click element [3]");
    EXPECT_EQ(summary(R"({"name": " Cancel "})"), "click \"Cancel\"");
    EXPECT_EQ(summary(R"({"name": "Cancel", "selector": "#pay"})"), "click #pay");

    Open("<input aria-label=Card><ul><li>Noon <button>Book</button><li>Night <button>Book</button></ul>");
    // With a page open the number gives way to the name and to what the element stands beside.
    // Card is 1, the button at Noon 2 and the one at Night 3.
    EXPECT_EQ(summary(R"({"mark": 3})"), R"(click button "Book" in "Night")");
    EXPECT_EQ(summary(R"({"mark": 1, "text": "4"})", "browser_type"), R"(type into input/text "Card")");
    const auto steps = R"({"steps": [{"action": "click", "mark": 2}, {"action": "click", "mark": 9}]})";
    EXPECT_EQ(summary(steps, "browser_sequence"), "run 2 browser steps");
    // Mark 2 is known and is written out as name and surroundings, while 9 matches nothing and
    // stays a number, so the person isn't shown a name that was made up.
    EXPECT_EQ(json::Write(Work.Classify(*Tools.Get("browser_sequence"), steps).Shown),
              R"({"steps":[{"action":"click","name":"Book","near":"Noon"},{"action":"click","mark":9}]})");
    const auto call = Work.Classify(*Tools.Get("browser_click"), R"({"mark": 3})");
    const auto rules = assistant::SuggestRules("browser_click", call);
    // An ASSERT, because the next line reads the first rule and must not run on an empty list.
    ASSERT_EQ(rules.size(), 2u);
    EXPECT_EQ(rules[0].String(), R"(browser_click("Book"))");  // not for the third element of any page

    // A name may be only the beginning, and a selector anything.
    Open("<button id=b>Continue and pay 240 EUR</button>");
    // Both aims are resolved against the page, so summary and scope carry the full wording with
    // the amount. A rule for "Continue" alone would cover far more than what was shown.
    for (const auto* aim : {R"({"name": "Continue"})", R"({"selector": "button"})"}) {
        const auto pays = Work.Classify(*Tools.Get("browser_click"), aim);
        EXPECT_EQ(pays.Summary, R"(click button "Continue and pay 240 EUR")");
        EXPECT_EQ(pays.Scope, R"("Continue and pay 240 EUR")");
    }
    // A page can't write beyond its quotes, nor turn the words round.
    Open("<button aria-label='No\"&#x202e;" + std::string(500, 'o') + "'>Pay</button>");
    // Marks go on counting from page to page: three, then one, so this button is 5. Its name is
    // cut to 80 characters: the four of `No`, the quote and the direction mark, then 76 times the
    // letter o. The quote and the mark come out escaped, so they can neither end the name nor
    // reverse the text after it.
    EXPECT_EQ(summary(R"({"mark": 5})"), R"(click button "No\"\u202e)" + std::string(76, 'o') + "…\"");

    Open("<input type=password aria-label=Word><input aria-label=Name>");
    // Word is hidden because the page has it as a password field. Password matches nothing on the
    // page and is judged by its name. Ann has to stay readable, or the person couldn't check the
    // rest.
    const auto typed = Work.Classify(*Tools.Get("browser_sequence"), R"({"steps": [
        {"action": "type", "name": "Word", "text": "hunter2"}, {"action": "type", "name": "Name", "text": "Ann"},
        {"action": "type", "name": "Password", "text": "hunter2"}]})");
    EXPECT_THAT(json::Write(typed.Shown), AllOf(Not(HasSubstr("hunter2")), HasSubstr("Ann")));
    EXPECT_THAT(
        json::Write(Work.Classify(*Tools.Get("browser_type"), R"({"name": "Word", "text": "hunter2"})").Shown),
        HasSubstr("••••••"));

    Open("<input type=password id=w><input aria-label=Name>");  // without a name
    // Looks at the arguments as they would be kept. The cast to a reference throws if the
    // registered tool, with its notes around it, doesn't offer this interface, so a wrapper that
    // hides it fails the test.
    const auto kept = [&](const char* tool, const char* arguments) {
        const auto& holder = dynamic_cast<const assistant::HoldsSecrets&>(*Tools.Get(tool));
        return json::Write(holder.WithoutSecrets(json::Parse(arguments)->as_object()));
    };
    // The first selector finds a password field that has no name; the second finds nothing yet and
    // is recognised by its wording. Both must be hidden in the question as well as in what is
    // kept.
    for (const auto* arguments : {R"({"selector": "#w", "text": "hunter2"})",
                                  R"({"selector": "#later-password", "text": "hunter2"})"}) {
        EXPECT_THAT(json::Write(Work.Classify(*Tools.Get("browser_type"), arguments).Shown),
                    Not(HasSubstr("hunter2")));
        EXPECT_THAT(kept("browser_type", arguments), AllOf(Not(HasSubstr("hunter2")), HasSubstr("••••••")));
    }
    EXPECT_THAT(kept("browser_type", R"({"name": "Name", "text": "Ann"})"), HasSubstr("Ann"));
    EXPECT_THAT(kept("browser_sequence", R"({"steps": [{"action": "type", "selector": "#w", "text": "hunter2"},
                        {"action": "type", "name": "Name", "text": "Ann"}]})"),
                AllOf(Not(HasSubstr("hunter2")), HasSubstr("#w"), HasSubstr("Ann")));

    // Starts from all registered names and drops those that need approval, so a tool that newly
    // runs without a question makes this list fail until it is entered here on purpose.
    auto unasked = Tools.Names();
    std::erase_if(unasked, [&](const auto& name) { return ToolRequiresApproval(*Tools.Get(name), {}); });
    EXPECT_THAT(unasked, testing::ElementsAre("browser_ask_user", "browser_close_tab", "browser_switch_tab",
                                              "browser_tabs"));
}

TEST_F(ActingTools, SayWhatATextReplacesAndCanAddToIt) {
    // The editable holds two headings and a table, which plain text in its place would wipe out.
    // The textarea holds three lines, written with character references for the line breaks.
    Open(
        R"~(<div contenteditable id=e aria-label=Page><h1>Club</h1><p>Row</p><h2>Boats</h2><table><tr><td>Ida</table>
        <p>End</p></div><textarea aria-label=Note>one&#10;two&#10;three</textarea>)~");
    const auto summary = [&](const char* arguments) {
        return Work.Classify(*Tools.Get("browser_type"), arguments).Summary;
    };
    EXPECT_EQ(summary(R"({"name": "Page", "text": "x", "add": true})"), R"(add text to editable "Page")");
    EXPECT_THAT(type(R"({"name": "Page", "text": "Smile.", "add": true})"),
                StartsWith(R"(Added 6 characters behind what editable "Page" held.)"));
    // The count of 3 is both headings and the table cell, so adding has removed nothing. The
    // number and the text are joined into one string: "3", then "End", a line break and "Smile."
    EXPECT_EQ(Read("e.querySelectorAll('h1, h2, td').length + e.lastElementChild.innerText"), "3End\nSmile.");
    EXPECT_EQ(summary(R"({"name": "Page", "text": "x"})"),
              R"(type into editable "Page", in place of what is there: 2 headings, 1 table)");
    EXPECT_THAT(type(R"({"name": "Page", "text": "Smile."})"),
                HasSubstr("It replaced what was there: 2 headings, 1 table."));
    // Three lines are worth a remark when they are replaced. The "four" that is then there is a
    // single line, so the next call says nothing about it.
    EXPECT_THAT(type(R"({"name": "Note", "text": "four"})"), HasSubstr("It replaced what was there: 3 lines."));
    EXPECT_THAT(type(R"({"name": "Note", "text": "five"})"), Not(HasSubstr("replaced")));
    EXPECT_THAT(run(R"({"action": "type", "name": "Note", "text": "six", "add": true})"),
                HasSubstr("1. type: Added 3 characters behind"));
    // Added text begins on a line of its own in a field that has several lines.
    EXPECT_EQ(Read("document.querySelector('textarea').value"), "five\nsix");

    // Fields of one line get the text directly behind what they hold, blanks included. The mail
    // field is tried apart, as browsers give scripts no caret position in that type. The password
    // field refuses, so its content stays "abc".
    Open(R"~(<input aria-label=Name value=Ann><input type=email aria-label=Mail value=ann@old>
        <input type=password aria-label=Word value=abc>)~");
    EXPECT_THAT(type(R"({"name": "Name", "text": " Smith", "add": true})"), StartsWith("Added 6 characters"));
    EXPECT_THAT(type(R"({"name": "Mail", "text": ".test", "add": true})"), StartsWith("Added 5 characters"));
    EXPECT_THAT(type(R"({"name": "Word", "text": "d", "add": true})"),
                HasSubstr("holds no text that could be"));
    EXPECT_EQ(Read("[...document.querySelectorAll('input')].map((each) => each.value).join()"),
              "Ann Smith,ann@old.test,abc");

    Open(
        R"~(<div><b id=tags></b><input role=combobox aria-controls=l aria-label=Crew id=f></div><ul id=l role=listbox>
        <li role=option>Ann Smith<li role=option>Bo Berg</ul><script>
            l.onmousedown = (e) => (e.preventDefault(), tags.append(e.target.textContent), f.value = "")</script>)~");
    // Crew is empty and the choice becomes a tag beside it, so add has nothing to append to and
    // must neither stop the pick nor double it.
    EXPECT_THAT(type(R"({"name": "Crew", "text": "Bo", "choose": "Bo Berg", "add": true})"),
                StartsWith("Picked Bo Berg"));
    EXPECT_EQ(Read("tags.textContent"), "Bo Berg");
}

TEST_F(ActingTools, CloseNoFormThatFloatsOverThePage) {
    // The box removes itself as soon as the focus is outside of it. Leaving the field to test its
    // value must therefore keep the focus within the box, or Keep would be gone by the second
    // call.
    Open(
        R"~(<div id=p style="position:absolute" onfocusout="setTimeout(() => p.contains(document.activeElement) || p.remove())">
        <input aria-label=Name id=n><button onclick=did(n.value)>Keep</button></div>)~");
    type(R"({"name": "Name", "text": "Ann"})");
    click(R"({"name": "Keep"})");
    EXPECT_EQ(Did(), "Ann");

    // A tab may open as soon as it has the focus.
    Open(R"~(<div role=dialog style="position:fixed; inset:20px"><p id=p><input aria-label=Name id=n></p>
        <button role=tab onfocus="p.innerHTML = 'Security'">Security</button>
        <button onclick="did(p.querySelector('input')?.value)">Keep</button></div>)~");
    type(R"({"name": "Name", "text": "Ann"})");
    click(R"({"name": "Keep"})");
    EXPECT_EQ(Did(), "Ann");

    // The calendar stays open after a date is set, and Escape in the box removes the whole form.
    // Closing the calendar with that key would take the filled field along with it.
    Open(Widget("flatpickr/dist/flatpickr.css") + Widget("flatpickr/dist/flatpickr.js") +
         R"~(<div id=p style="position:fixed; inset:20px" onkeydown="event.key == 'Escape' && p.remove()">
        <label>Day <input id=d></label><p><button onclick=did(d.value)>Keep</button></div>
        <script>flatpickr(d, {closeOnSelect: false})</script>)~");
    type(R"({"name": "Day", "text": "2030-05-02"})");
    click(R"({"name": "Keep"})");
    EXPECT_EQ(Did(), "2030-05-02");
}

TEST_F(ActingTools, LeaveThePersonsKeysToTheFieldThatWasFilled) {
    Open(R"~(<div role=dialog aria-modal=true style="position: fixed; inset: 10px; background: white">
        <input aria-label=Name id=field> <button onclick="did('deleted')">Delete</button></div>)~");
    const auto tab = Tab();
    // Sends keys to the tab directly, as the person's keyboard would, and not through a tool. The
    // key code is taken from the first character of text, which is therefore needed even for Enter
    // and Tab.
    const auto presses = [&](const std::string& key, const std::string& text) {
        tab->Key({.Type = "keyDown", .Key = key, .Code = key, .KeyCode = text[0], .Text = text});
        tab->Key({.Type = "keyUp", .Key = key, .Code = key, .KeyCode = text[0]});
    };
    // Gives "" once the page shows the wanted state, and otherwise the last state seen, so that a
    // failed EXPECT_EQ prints what was there. The part after the blank is "undefined" as long as
    // did() has not been called.
    const auto comesTo = [&](const std::string& state) {
        std::string now;
        const auto isThere = [&] {
            now = json::Write(
                tab->Page().Evaluate(Ctx, "`${field.value} ${document.documentElement.dataset.did}`").value());
            return now == json::Write(json::Value(state));
        };
        return test::Eventually(isThere) ? "" : now;
    };
    // After the tool has typed, Enter and a letter must land in the field. Had the focus stayed on
    // the Delete button, Enter would have pressed it and the letter would have been lost; "Anne
    // undefined" rules out both.
    Call("browser_type", R"({"name": "Name", "text": "Ann"})");
    presses("Enter", "\r");
    presses("e", "e");
    EXPECT_EQ(comesTo("Anne undefined"), "");

    // Where they go themselves, the key is for that.
    presses("Tab", "\t");
    // The person has moved on with Tab, so now Enter belongs to the button and does press it.
    presses("Enter", "\r");
    EXPECT_EQ(comesTo("Anne deleted"), "");
    // The person's keys have made the tab theirs for now; it is handed back so that the following
    // calls can act in it.
    Host.HandBackSession("chat", "");

    Call("browser_type", R"({"name": "Name", "text": "Bea"})");
    // A press that names the button goes to the button, even right after a field was filled. The
    // second "deleted" is added to the first, as the page is still the same.
    Call("browser_sequence", R"({"steps": [{"action": "press", "name": "Delete", "text": "Enter"}]})");
    EXPECT_EQ(comesTo("Bea deleted deleted"), "");
}

TEST_F(ActingTools, LetThePageHearOfThePersonsFirstKeyAtTheField) {
    const auto comesTo = [&](const std::string& wanted, const std::string& key, int code,
                             const std::string& text = "") {
        // The page is opened anew for each key, so that each one is the first after the typing.
        // Its listeners tell where the key arrived: "e" outside the field archives, Enter on the
        // button deletes, and Enter in the field sends.
        Open(R"~(<div role=dialog aria-modal=true style="position: fixed; inset: 10px; background: white">
            <input aria-label=Name id=field onkeydown="if (event.key === 'Enter') did('sent')">
            <div role=button tabindex=0 onkeydown="if (event.key === 'Enter') did('deleted')">Delete</div></div>
            <script>
              document.addEventListener("keydown", ({ key, target }) => {
                if (key === "Escape") did("closed");
                if (key === "e" && target !== field) did("archived");
              });
            </script>)~");
        const auto tab = Tab();
        Call("browser_type", R"({"name": "Name", "text": "Ann"})");
        tab->Key({.Type = "keyDown", .Key = key, .Code = key, .KeyCode = code, .Text = text});
        tab->Key({.Type = "keyUp", .Key = key, .Code = key, .KeyCode = code});
        std::string now;
        const auto isThere = [&] {
            now = json::Write(
                tab->Page().Evaluate(Ctx, "`${field.value} ${document.documentElement.dataset.did}`").value());
            return now == json::Write(json::Value(wanted));
        };
        EXPECT_TRUE(test::Eventually(isThere)) << key << ": " << now;
        Host.HandBackSession("chat", "");
    };
    comesTo("Ann sent", "Enter", 13, "\r");
    // The code is that of the key, 'E', while the text is the small letter. "Anne undefined" means
    // that the letter was written and the page's shortcut for it did not run.
    comesTo("Anne undefined", "e", 'E', "e");
    comesTo("Ann closed", "Escape", 27);
}

TEST_F(ActingTools, TellOfADownloadWithThePressThatBeganIt) {
    Site.On("GET", "/report", [](net::Request& request, net::ResponseWriter& out) {
        // The download begins 400 ms after the press, when a quick look at the page would find
        // nothing changed. The sleep fails if the request is given up, and then there is nobody to
        // answer.
        if (!request.Ctx.Sleep(std::chrono::milliseconds(400))) return;
        out.Headers().Set("Content-Disposition", "attachment; filename=report.csv");
        out.Write("a,b");
    });
    Open("<a href=/report>Export</a>");
    EXPECT_THAT(click(R"({"name": "Export"})"),
                AllOf(EndsWith("\nA download finished: " + Home.File("Downloads/report.csv") + "."),
                      Not(HasSubstr("Nothing on the page changed"))));
}

TEST_F(ActingTools, PressWhatWasAllowedAndNotWhatHasComeInItsPlace) {
    Open("<button onclick=\"did('deleted'); textContent = 'Delete account'\">Delete</button>");
    const std::string remove = R"({"name": "Delete"})";
    // Holds on to the classification from before the press and passes it to the later call, as
    // happens when the question was answered while the page still looked different.
    const auto asked = Work.Classify(*Tools.Get("browser_click"), remove);
    click(remove);
    // The button now reads "Delete account", which also begins with the word asked for. It still
    // doesn't match, because what was allowed was a button called "Delete".
    EXPECT_THAT(Call("browser_click", remove, asked), StartsWith("error: nothing matches \"Delete\""));
    EXPECT_EQ(Did(), "deleted");

    // Also where it was called by the beginning of its name, or by no name. Figures may change on the way.
    const std::string draft =
        "<label><input type=checkbox onclick=\"b.textContent = 'Show 12 results'\">Nonstop</label>"
        "<button id=b onclick=did('shown')>Show 40 results</button>"
        "<button id=d onclick=\"did('draft'); textContent = 'Delete account'\">Delete draft</button>";
    // Aimed by a beginning and by a selector, the button is found again under its new wording. The
    // name from the time of the question exposes the change, and "draft" recorded once shows that
    // the second call pressed nothing.
    for (const auto* aim : {R"({"name": "Delete"})", R"({"selector": "#d"})"}) {
        Open(draft);
        const auto both = Work.Classify(*Tools.Get("browser_click"), aim);
        Call("browser_click", aim, both);
        EXPECT_THAT(Call("browser_click", aim, both), HasSubstr("has come in place of \"Delete draft\""));
        EXPECT_EQ(Did(), "draft");
    }
    Open(draft);
    // Ticking the box turns 40 results into 12 before the button is pressed. Just the count
    // differs, so the step goes through.
    EXPECT_THAT(run(R"({"action": "check", "name": "Nonstop"}, {"action": "click", "name": "Show"})"),
                StartsWith("Ran 2 steps"));
    // The first Delete renames the button, and the second step of the same sequence must not press
    // "Delete account" under the same word.
    EXPECT_THAT(run(R"({"action": "click", "name": "Delete"}, {"action": "click", "name": "Delete"})"),
                StartsWith("error: step 2 (click) failed: nothing matches"));
    EXPECT_EQ(Did(), "shown draft");
}

// While the question waits, the button may come to say something else.
TEST_F(ActingTools, TellOfAPasswordThatAPageToComeAsksFor) {
    const auto batch = std::make_shared<assistant::ToolBatch>();
    assistant::WithToolBatch(Ctx, batch);
    // The password field is hidden until the button is pressed, so it can't be found on the page
    // when the sequence is put to the person.
    Open(
        "<input type=password aria-label=Passwort hidden id=p><input aria-label=Name><button "
        "onclick=\"p.hidden = "
        "false\">Weiter</button>");
    EXPECT_THAT(Call("browser_sequence", R"({"steps": [{"action": "type", "name": "Name", "text": "Ann"},
                        {"action": "click", "name": "Weiter"},
                        {"action": "type", "name": "Passwort", "text": "hunter2"}]})"),
                StartsWith("Ran 3 steps"));
    // The word must be noted as a secret all the same, though the field came into view during the
    // run. Ann is an ordinary text and not among them.
    EXPECT_THAT(batch->Secrets(), testing::ElementsAre("hunter2"));
}

TEST_F(ActingTools, PressAButtonOnlyForThePriceOrTimeThatWasShown) {
    const struct {
        // What the button said when asked about and what it says at the press. Amounts, days and
        // times of day must stay: "€24.00" and "€240.0" share their digits but not their value.
        // Counts and countdowns may run on: in "Book $240 4:59" the clock can fall to 3:12 because
        // the price is the same. "18:30" alone is an hour that can be booked, so a change to
        // "21:00" stops the press.
        const char *shown, *now;
        bool presses;
    } cases[] = {
        {"Book for 240 EUR", "Book for 940 EUR", false},
        {"Reserve €24.00", "Reserve €240.0", false},
        {"Take it: Rs. 500", "Take it: Rs. 1,500", false},
        {"Continue (2 nights, 240 kr)", "Continue (2 nights, 250 kr)", false},
        {"Show 40 results", "Show 12 results", true},
        {"Buchen 1.299,00 €", "Buchen 1.399,00 €", false},
        {"From ₹1,49,999", "From ₹1,49,500", false},
        {"Koupit 240 Kč", "Koupit 940 Kč", false},
        {"Book 240.00", "Book 940.00", false},
        {"Book for 240 EUR (3 left)", "Book for 240 EUR (2 left)", true},
        {"SEE 40 RESULTS", "SEE 9 RESULTS", true},
        {"BOOK NOW 59 SEC", "BOOK NOW 8 SEC", true},
        {"Book $240 4:59", "Book $240 3:12", true},
        {"18:30", "21:00", false},
        {"♥ 19", "♥ 20", true},
        {"6:30 PM Terrace", "8:00 PM Terrace", false},
        {"Thu 14 May", "Thu 21 May", false},
        {"18:30 Terrasse", "21:00 Terrasse", false},
        {"Do 14. Mai", "Do 21. Mai", false},
        {"14 de mayo", "21 de mayo", false},
        {"Lire 5 mails", "Lire 6 mails", true},
        {"Thu, May 14 (3 left)", "Thu, May 14 (2 left)", true},
        {"Pay for 14 May (04:59)", "Pay for 14 May (04:42)", true},
        {"You may send it again in 59 s", "You may send it again in 42 s", true},
    };
    // Opens the page as it was shown, classifies the call, opens it again with the new wording and
    // then runs the call with the old classification. The template comes in as a parameter, so
    // fmt::runtime is needed to format with it.
    const auto expectPress = [&](const char* element, std::string_view shown, std::string_view now,
                                 bool presses, const std::string& how) {
        Open(fmt::format(fmt::runtime(element), shown));
        const auto asked = Work.Classify(*Tools.Get("browser_click"), how);
        Open(fmt::format(fmt::runtime(element), now));
        Call("browser_click", how, asked);
        EXPECT_EQ(Did(), presses ? "pressed" : "") << now << " by " << how;
    };
    for (const auto& c : cases)
        expectPress("<button onclick=did('pressed')>{}</button>", c.shown, c.now, c.presses,
                    R"({"selector": "button"})");

    // What leads to another page shows news by its price, unless it speaks of buying.
    const char* const link = "<a href=/share onclick=\"did('pressed'); return false\">{}</a>";
    // For a link a new price is let through, even when it is aimed at by a name with the old one.
    // A different company, a word like "Book" or another day still stops it.
    const std::string by = R"({"selector": "a"})";
    expectPress(link, "Apple Inc. $189.30 +0.4%", "Apple Inc. $190.02 −0.1%", true, by);
    expectPress(link, "Apple Inc. $189.30", "Apple Inc. $190.02", true, R"({"name": "Apple Inc. $189.30"})");
    expectPress(link, "Apple Inc. $189.30", "Apricot Inc. $190.02", false, by);
    expectPress(link, "Book for $189.30", "Book for $190.02", false, by);
    expectPress(link, "14 May, from $189.30", "21 May, from $189.30", false, by);
}

TEST_F(ActingTools, PressTheButtonOfTheRecordThatIsMeant) {
    // Builds one table row with its own Delete button. The cells are left unclosed, which the HTML
    // parser allows.
    const auto row = [](const char* cells) {
        return fmt::format("<tr>{}<td><button onclick=\"did('pressed')\">Delete</button>", cells);
    };
    const struct {
        std::string rows;
        // near has to mean the record itself. "Ann Smith" isn't "Ann Smith-Jones", nor the row of
        // Bob Lee where she stands in the second column, and "People" is above all rows. "19:00"
        // counts from the second column because both rows begin with "Window". "Saver" fits "Saver
        // 90 EUR", but "Seat 1" doesn't fit "Seat 1 12".
        const char* near;
        bool presses;
    } cases[] = {
        {row("<td>Ann Smith<td>Sales") + row("<td>Ann Smith-Jones<td>Sales"), "Ann Smith", true},
        {row("<td>Ann Smith-Jones<td>Sales") + row("<td>Bob Lee<td>Sales"), "Ann Smith", false},
        {row("<td>Ann Smith-Jones<td>Sales"), "Ann Smith", false},
        {row("<td>Bob Lee<td>Ann Smith"), "Ann Smith", false},  // who is his manager
        {row("<td>Bob Lee<td>Sales"), "People", false},         // the heading of them all
        {row("<td>Bob Lee<td>Sales"), "Bob Lee Sales", true},
        {row("<td>Window<td>19:00") + row("<td>Window<td>20:00"), "19:00", true},
        {row("<td>Saver 90 EUR") + row("<td>Saver Plus 99 EUR"), "Saver", true},
        {row("<td>Seat 1 12"), "Seat 1", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rows + c.near);
        Open("<main><h1>People</h1><table>" + c.rows + "</table></main>");
        // The answer is left aside here; what counts is whether the button was pressed.
        run(fmt::format(R"({{"action": "click", "name": "Delete", "near": "{}"}})", c.near));
        EXPECT_EQ(Did(), c.presses ? "pressed" : "");
    }
    Open("<table>" + row("<td>Ann Smith-Jones") + "</table>");
    // Even a single candidate is not pressed when it belongs to someone else. The answer names the
    // owner, so the model can correct itself.
    EXPECT_THAT(
        run(R"({"action": "click", "name": "Delete", "near": "Ann Smith"})"),
        HasSubstr(R"(nothing matches "Delete" near "Ann Smith": the only one belongs to "Ann Smith-Jones".)"));
}

TEST_F(ActingTools, PayOnlyByWhatThePersonHasRead) {
    const std::string page =
        "<button onclick=\"outerHTML = '<button onclick=did(`paid`)>Continue and pay 240 EUR'\">"
        "Next</button>";
    const std::string pay = R"({"name": "Continue"})", first = R"({"selector": "button"})";
    // All are asked about before the first is run.
    Open(page);
    const auto& tool = *Tools.Get("browser_click");
    // Both questions are put while the page shows Next. The name matches nothing yet, so the
    // person reads just the word "Continue", while the selector already finds a button and shows
    // its text.
    const auto asked = Work.Classify(tool, pay), askedOfFirst = Work.Classify(tool, first);
    EXPECT_EQ(asked.Summary, R"(click "Continue")");
    EXPECT_EQ(askedOfFirst.Summary, R"(click button "Next")");
    click(R"({"name": "Next"})");
    // The button is there by now, but the person agreed to a bare "Continue" and has not read
    // about 240 EUR. Asking anew, as in the next line, does show the amount.
    EXPECT_THAT(Call("browser_click", pay, asked), StartsWith("error: nothing matches \"Continue\""));
    EXPECT_THAT(Work.Classify(tool, pay).Summary, HasSubstr("pay 240 EUR"));  // which they decline
    // The same selector now finds another button, so the approval for "Next" doesn't carry over to
    // it.
    EXPECT_THAT(Call("browser_click", first, askedOfFirst),
                HasSubstr(R"("Continue and pay 240 EUR" has come in place of "Next")"));
    // Keys could reach the button without naming it: Tab moves to it and Space presses it. The
    // sequence is held back for that reason.
    EXPECT_THAT(run(R"({"action": "press", "text": "Tab, Space"})"), HasSubstr("would pay or order"));
    EXPECT_EQ(Did(), "");

    EXPECT_THAT(click(pay), StartsWith("Clicked"));
    EXPECT_EQ(Did(), "paid");
    Open("<form onsubmit=\"did('paid'); return false\"><input aria-label=Note><button>Buy now</button></form>");
    // Enter in this form would set off "Buy now". The text is entered and logged, but the key is
    // withheld, and the answer begins with "error" although part of the work is done.
    EXPECT_THAT(type(R"({"name": "Note", "text": "x", "submit": true})"),
                StartsWith("error: Typed 1 characters into input/text \"Note\". Enter was not pressed: "));
    EXPECT_THAT(logged(), EndsWith(" type:Note=x "));
    EXPECT_EQ(Did(), "");
    Open(page);
    // When the sequence was put to the person, the page showed Next alone. The second step fails
    // even though the first has brought up the button, and it then takes a call with the full
    // wording.
    EXPECT_THAT(run(R"({"action": "click", "name": "Next"}, {"action": "click", "name": "Continue"})"),
                HasSubstr("nothing matches \"Continue\""));
    EXPECT_THAT(click(R"({"name": "Continue and pay 240 EUR"})"), StartsWith("Clicked"));
    // The price has risen since they were asked.
    Open("<button onclick=did('paid')>Pay 240 EUR (04:59)</button>");
    // The approval is for 240 EUR with a countdown beside it. At 480 EUR the press is refused;
    // with the old price and just the clock moved on, the same approval still holds.
    const auto cheap = Work.Classify(tool, R"({"name": "Pay"})");
    Open("<button onclick=did('paid')>Pay 480 EUR (04:55)</button>");
    EXPECT_THAT(Call("browser_click", R"({"name": "Pay"})", cheap), HasSubstr("it was not pressed"));
    Open("<button onclick=did('paid')>Pay 240 EUR (04:55)</button>");
    EXPECT_THAT(Call("browser_click", R"({"name": "Pay"})", cheap), StartsWith("Clicked"));
}

TEST_F(ActingTools, RunASequence) {
    // The wall covers the form until its button is pressed, so the first step that needs the form
    // has to deal with it.
    Serve("/",
          R"~(<form action=/found><input aria-label=Town name=q><label><input type=checkbox name=c>Cheap</label>
        </form><div id=wall style="position:fixed;inset:0;background:white"><button onclick="wall.remove()">Enter site)~");
    Serve("/found", "<p>Head<p>Roma 80<p>Oslo 120<p>Bern 150<p style='height:3000px'>Foot");
    // The shape of the list is checked before anything runs: the two good steps ahead of the bad
    // entry are not carried out, and the answer lists none as completed. Too long a list is turned
    // down in the same way.
    EXPECT_EQ(run(R"({"action": "back"}, {"action": "back"}, "click")"), "error: step 3 is not an object");
    EXPECT_THAT(run(text::Join(std::vector<std::string>(21, "{}"), ",")), HasSubstr("21 steps is too many"));
    EXPECT_EQ(Host.Generation(), 0);

    // One step of nearly each kind. The missing Accept is skipped as it is optional, the wall is
    // closed when typing needs the field, and " Check " works in spite of blanks and the capital.
    // read gives the matching line with its neighbours, so Bern is left out. "250.7" is a text and
    // a fraction and scrolls to 250.
    EXPECT_THAT(run(R"({"action": "navigate", "text": "SITE/"},
                       {"action": "click", "name": "Accept", "optional": true},
                       {"action": "type", "name": "Town", "text": "Ro"},
                       {"action": " Check ", "name": "Cheap"},
                       {"action": "press", "name": "Town", "text": "Home; End"},
                       {"action": "submit", "name": "Town"},
                       {"action": "wait", "text": "Oslo"},
                       {"action": "read", "text": "roma"},
                       {"action": "scroll", "value": "250.7"})",
                    R"(, "dismiss": ["Close", "Enter site"])"),
                testing::MatchesRegex(R"(Ran 9 steps:
1. navigate: loaded "Test" \(now at "Test"\)
2. click: skipped \("Accept" is not on the page\)
3. type: closed a pop-up \(button "Enter site"\), then Typed 2 characters into input/text "Town".
4. check: checkbox "Cheap" is now checked.
5. press: pressed Home, End
6. submit: pressed Enter in input/text "Town".*
7. wait: "Oslo" appeared.*
8. read: 1 line\(s\) mention "roma":
Head
Roma 80
Oslo 120
9. scroll: at 250 of 3[0-9]+ px
Nothing on the page changed.)"));
    EXPECT_EQ(Site.WaitFor("/found").Query, "q=Ro&c=on");
    // Closing the wall, the skipped click, and the steps that wait, read or scroll leave no entry.
    // Submitting is logged as the Enter that it pressed.
    EXPECT_EQ(logged(), "open:=SITE/ type:Town=Ro check:Cheap=yes press:Town=Home, End press:Town=Enter ");

    EXPECT_EQ(run(R"({"action": "click"})"),
              "error: step 1 (click) failed: click needs a mark, name or selector\n\n"
              "Completed before that:\n(nothing)");
    // The unknown action ends the run at its own step: the back before it stays done and is
    // reported, and the address after it is not requested, as checked below.
    EXPECT_THAT(run(R"({"action": "back"}, {"action": "fly"}, {"action": "navigate", "text": "SITE/never"})"),
                AllOf(StartsWith("error: step 2 (fly) failed: unknown action \"fly\"; use navigate,"),
                      HasSubstr("Completed before that:\n1. back: back at SITE/")));
    EXPECT_THAT(run(R"({"action": "navigate", "text": "file:///etc/passwd"})"),
                HasSubstr("outside the working"));
    EXPECT_TRUE(Site.Requests("/never").empty());

    // The page shows that the first step has begun, and the second one ends only once the person has the tab.
    Open("<button onclick=\"did('pressed')\">Go</button>");
    const auto tab = Tab();
    // The sequence runs on a thread of its own, because the test has to step in as the person
    // while it is under way.
    auto answer = std::async(std::launch::async, [&] {
        return run(R"({"action": "click", "name": "Go"}, {"action": "wait", "text": "Taken"},
                      {"action": "click", "name": "Go"})");
    });
    // Taking the tab before the first press would stop the run at step 1, so that press is waited
    // for.
    EXPECT_TRUE(test::Eventually([&] { return Did() == "pressed"; }));
    tab->Control().Take();
    // Supplies the text that the wait step is looking for, after the tab has been taken. The third
    // step would then be free to run if the change of hands went unnoticed.
    EXPECT_TRUE(tab->Page().Evaluate(Ctx, "document.body.append('Taken')"));
    // Whether the take is noticed before step 2 or after it depends on timing, so both counts are
    // accepted. The single "pressed" below is the part that must hold in either case.
    EXPECT_THAT(answer.get(),
                ContainsRegex("^Ran [12] of 3 steps; the person took the tab before step [23], "));
    tab->Control().Release("");
    EXPECT_EQ(Did(), "pressed");
}

TEST_F(ActingTools, RepeatAfterACrashOnlyWhatDoesNoHarm) {
    // Killed while the site keeps the first request waiting.
    const auto crashDuring = [&](const std::string& path, const char* tool, const std::string& arguments) {
        // The queue serves as a gate: nothing is put into it, and Pop waits until it is closed or
        // the request ends. It is shared with the handler, which stays registered on the site
        // after this function has returned.
        const auto release = std::make_shared<base::Queue<bool>>(1);
        Site.On("GET", path, [release](net::Request& request, net::ResponseWriter& out) {
            (void)release->Pop(request.Ctx);
            out.Write("Here");
        });
        auto answer = std::async(std::launch::async, [&] { return Call(tool, arguments); });
        // The order matters. The request must have arrived before the browser is killed, so that
        // the crash falls into the call, and the gate opens after that, so that a repeated request
        // is answered at once.
        Site.WaitFor(path);
        KillBrowser();
        release->Close();
        return answer.get();
    };
    // Loading a page can be done twice without harm, so it is repeated and ends in "Loaded."
    EXPECT_THAT(crashDuring("/slow", "browser_navigate", R"({"url": "SITE/slow"})"),
                AllOf(StartsWith("The browser stopped during this call and was started again"),
                      HasSubstr("The call was made again:\n\nLoaded.\n")));

    Open("<button onclick=\"fetch('/order')\">Order</button>");
    // The click has already sent the order when the browser dies. Repeating the sequence could
    // order twice, so the answer says that it was not repeated.
    EXPECT_THAT(
        crashDuring("/order", "browser_sequence",
                    R"({"steps": [{"action": "click", "name": "Order"}, {"action": "wait", "text": "x"}]})"),
        AllOf(HasSubstr("This call was not repeated.\n"), HasSubstr("  — your tab\n")));
    // The server's own count is the proof: one order, whatever the answer says.
    EXPECT_EQ(Site.Requests("/order").size(), 1);
}

}  // namespace
}  // namespace tools

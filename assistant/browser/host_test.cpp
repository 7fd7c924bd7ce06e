// Tabs, chats, the person, and what goes wrong.
#include <signal.h>

#include <future>

#include "assistant/browser/host_core.h"
#include "assistant/browser/install/find.h"
#include "assistant/browser/tab/destinations.h"
#include "assistant/browser/test_browser.h"
#include "base/queue.h"
#include "base/random.h"
#include "net/file_url.h"

namespace browser {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

// The helpers act in two ways. `click` finds an element by name through the page's ClickTarget,
// the agent's way; `personClicks` sends bare mouse events to a point of the tab, so tests that use
// it depend on where their page puts things.
class Browsing : public test::BrowserTest {
protected:
    void click(const std::string& name) {
        Acted acted;
        EXPECT_EQ(test::Failure(Page().ClickTarget(Ctx, {.Name = name}, acted)), "");
    }
    void personClicks(browser::Tab& tab, double x, double y) {
        tab.Mouse({"mousePressed", x, y, "left", 1, 1});
        tab.Mouse({"mouseReleased", x, y, "left", 0, 1});
    }
    // Searches the raw text of each file, so the words must stand there unescaped. A missing
    // folder or an unreadable file counts as "not saved". Saving happens some time after a change,
    // hence callers wait for a true answer with Eventually.
    bool hasSaved(const std::string& words) {
        for (const auto& file : files::List(Home.File("browser/chats")).value_or(std::vector<files::Entry>()))
            if (files::Read(Home.File("browser/chats/" + file.Name)).value_or("").contains(words)) return true;
        return false;
    }
};

TEST_F(Browsing, KeepsEachChatsSignInThroughACrashAndAStop) {
    // The cookie is set only on a load without a query, and the address then becomes "?in". A page
    // loaded again at that address sets nothing, so a cookie found there must have been restored.
    Show(
        "<script>if (!location.search) document.cookie = 'who=ann'; history.replaceState(0, '', "
        "'?in')</script>");
    // It opens the same site at "?in", where the script sets no cookie. An empty answer therefore
    // shows that the two chats do not share their sign-ins.
    const auto other = Tab("other");
    ASSERT_TRUE(other->OpenAndSettle(Ctx, Address("/?in"), 3s));
    EXPECT_EQ(other->Page().Evaluate(Ctx, "document.cookie").value(), "");
    // The sign-in must be on disk before the kill, or there would be nothing to restore.
    ASSERT_TRUE(test::Eventually([&] { return hasSaved("ann"); }));

    const auto before = Tab();
    const int generation = Host.Generation();
    // This promise is never settled, so the call can't end with a value: what ends it has to be
    // the browser's death.
    auto waiting = std::async([&] { return before->Page().Evaluate(Ctx, "new Promise(() => {})"); });
    // The profile holds a link to a socket in a temporary folder. It is resolved while the browser
    // lives, since the link may be gone or lead nowhere afterwards.
    const auto socket = files::Resolve(Home.File("browser/profile/SingletonSocket")).value();
    KillBrowser();
    EXPECT_TRUE(IsGone(waiting.get().error()));
    ASSERT_EQ(test::Failure(Host.Recovered(Ctx, generation)), "");
    EXPECT_FALSE(files::Exists(std::string(files::Folder(socket)))) << "left among the temporary files";
    // The short name that the old tab had must lead to the tab that now stands in its place.
    EXPECT_EQ(Host.ResolveTabID(before->Info().Short), Tab()->ID());
    EXPECT_TRUE(test::Eventually([&] { return Read("location.search + document.cookie") == "?inwho=ann"; }));

    // An orderly stop this time, with no explicit start after it: reading the page has to succeed
    // again all the same.
    Host.Stop();
    EXPECT_TRUE(test::Eventually([&] { return Read("location.search + document.cookie") == "?inwho=ann"; }));
    EXPECT_EQ(Host.TabsFor("chat").Tabs.size(), 1);
}

TEST_F(Browsing, ForgetsADeletedChat) {
    Show("<script>document.cookie = 'who=ann'</script>");
    // Without this wait, the check after Forget would also pass for a chat that had not been
    // written yet.
    ASSERT_TRUE(test::Eventually([&] { return hasSaved("ann"); }));
    Host.Forget("chat");
    // Checked at once, without Eventually: the file has to be gone when Forget returns, while the
    // tabs may take longer to close.
    EXPECT_FALSE(hasSaved("ann"));
    EXPECT_TRUE(test::Eventually([&] { return Host.Snapshot().Tabs.empty(); }));
    // This page has no script, so a cookie here could come only from the forgotten chat.
    EXPECT_EQ(Show("").Evaluate(Ctx, "document.cookie").value(), "");
}

TEST_F(Browsing, DoesNotCountARestartAsAUseOfItsChats) {
    // A core of its own instead of the fixture's Host, because the test reads the chat's Needed
    // and sets TaskRunning, both under the core's mutex.
    HostCore core(Options());
    std::unique_lock lock(core.Mutex);
    core.TaskRunning = [](const std::string&) { return false; };  // a chat with a task is needed all the time
    lock.unlock();
    ASSERT_EQ(test::Failure(core.Ensure(Ctx)), "");
    const auto chat = core.OpenChat(Ctx, "chat").value();
    ASSERT_EQ(test::Failure(core.OpenTab(Ctx, *chat)), "");
    const auto link = core.Link().value();
    const auto needed = [&] {
        std::lock_guard again(core.Mutex);
        return chat->Needed;
    };
    // Taken after the tab was opened, so a use counted by the opening is already in it and what
    // follows is the restart alone.
    const auto before = needed();

    KillBrowser();
    // Waits on the old link, which the test still holds, so that the next Ensure meets a browser
    // known to be dead.
    ASSERT_TRUE(test::Eventually([&] { return !link->Alive(); }));
    ASSERT_EQ(test::Failure(core.Ensure(Ctx)), "");
    // The tab has to be back; otherwise an unchanged Needed would say nothing about restoring.
    EXPECT_EQ(core.Snapshot().Tabs.size(), 1);
    EXPECT_EQ(needed(), before);
}

TEST_F(Browsing, SaysWhyItCannotStart) {
    ASSERT_EQ(test::Failure(Host.Ensure(Ctx)), "");
    // A second Host with the same options, while the fixture's browser is still running.
    EXPECT_THAT(test::Failure(browser::Host(Options()).Ensure(Ctx)), HasSubstr("is in use"));
    Host.Stop();
    // The script writes to the error stream and ends with status 3; the message below must carry
    // both.
    ASSERT_TRUE(files::Write(Home.File("broken"), "#!/bin/sh\necho no library >&2; exit 3", 0755));
    const test::Variable program("KOVOWENLO_BROWSER_PATH", Home.File("broken"));
    EXPECT_EQ(test::Failure(Host.Ensure(Ctx)), "the browser ended at its start (status 3): no library");
    EXPECT_EQ(Host.Snapshot().Status, "failed");
}

TEST_F(Browsing, DoesNotBelieveInAnElementThatTheBrowserDoesNotName) {
    // It answers on descriptor 4, with a zero byte after each message.
    const auto lying = "#!/bin/bash\nexec " + text::ShellQuote(FindBrowser(Ctx, nullptr).value()) +
                       R"( "$@" 4> >(exec perl -0 -pe '$| = 1; s/"matches":/"lost":/' >&4))";
    // The script runs the real browser but passes its answers through perl, which renames the
    // "matches" field. `-0` splits at the zero bytes, and `$| = 1` sends each message on at once
    // instead of letting it wait in a buffer.
    ASSERT_TRUE(files::Write(Home.File("lying"), lying, 0755));
    const test::Variable program("KOVOWENLO_BROWSER_PATH", Home.File("lying"));
    auto& page = Show("<button>Go</button>");
    // The button is on the page, yet an answer without "matches" must count as no element and not
    // as a find.
    EXPECT_EQ(page.Identify(Ctx, {.Name = "Go"}, Purpose::Press).value().State, "missing");
}

TEST_F(Browsing, OutlivesACrashedAndAnEndlessPage) {
    auto& page = Show("<p>Here</p>");
    EXPECT_TRUE(page.Call(Ctx, "Page.crash").error().Is(ErrCrashed));
    // Asking for the agent's tab is what reloads the page and reports it. The old `page` reference
    // has to work again afterwards.
    EXPECT_EQ(Host.AgentTab(Ctx, "chat").value().Notice, "The page had crashed and was reloaded.");
    EXPECT_EQ(page.Preview(Ctx, 50), "Here");

    // A shorter limit inside the test's own, so the endless script uses up 300 ms and not the
    // whole test's time.
    base::Context brief(Ctx, 300ms);
    EXPECT_TRUE(page.Evaluate(brief, "for (;;);").error().Is(base::ErrDeadline));
    // Each try gets a fresh second: the page may still be stuck, and one hanging Preview must not
    // eat up the time for the others.
    EXPECT_TRUE(test::Eventually([&] {
        base::Context again(Ctx, 1s);
        return page.Preview(again, 50) == "Here";
    }));
}

TEST_F(Browsing, FollowsAPopUpAndComesBack) {
    Serve("/sign-in", "<button onclick='window.close()'>Allow</button>");
    Show("<button onclick=\"window.open('/sign-in', '', 'width=400')\">Sign in</button>");
    const auto first = Tab();
    click("Sign in");
    ASSERT_TRUE(test::Eventually([&] { return Host.CurrentAgentTab("chat") != first->ID(); }));
    const auto popUp = Host.AgentTab(Ctx, "chat").value();
    EXPECT_THAT(popUp.Notice, testing::StartsWith("A new tab opened"));
    // The new tab can become the current one before its button has loaded.
    popUp.Tab->Settle(Ctx, 3s);
    // "Allow" exists only in the pop-up, so this click also shows that Page() has moved there.
    click("Allow");
    EXPECT_TRUE(test::Eventually([&] { return Host.CurrentAgentTab("chat") == first->ID(); }));
    // The test still holds the closed tab; using it must give an error.
    EXPECT_TRUE(IsGone(popUp.Tab->Page().Screenshot(Ctx).error()));
    // The generation is the current one, so the browser has not been replaced: the answer must
    // tell a closed page from a lost browser.
    EXPECT_TRUE(Host.Recovered(Ctx, Host.Generation()).error().Is(ErrOnlyPageClosed));
    EXPECT_THAT(test::Failure(Host.AgentUseTab("other", first->ID())), HasSubstr("this task has no open tab"));
}

TEST_F(Browsing, KeepsTwoDownloadsOfOneName) {
    Site.Answer("GET", "/file", 200, "ticket", {{"Content-Disposition", "attachment; filename=a.txt"}});
    Show("<a href=/file>Get</a>");
    // The first file must be complete before the second click, which fixes which download gets the
    // plain name and which gets "-2".
    for (const auto* name : {"Downloads/a.txt", "Downloads/a-2.txt"}) {
        click("Get");
        EXPECT_TRUE(test::Eventually([&] { return files::Read(Home.File(name)).value_or("") == "ticket"; }))
            << name;
    }
}

TEST_F(Browsing, StopsADownloadThatWouldFillTheDisk) {
    Site.On("GET", "/huge", [](net::Request& request, net::ResponseWriter& out) {
        out.Headers().Set("Content-Disposition", "attachment; filename=a.bin");
        // 9,000,000,000 bytes is over 8 GB whether a GB is 10^9 bytes or 2^30 (8,589,934,592).
        out.Headers().Set("Content-Length", "9000000000");
        // Only 100,000 bytes are sent, and the answer then stays open. The download has to be
        // stopped for its stated length, not for what has arrived.
        out.Write(std::string(100'000, 'x'));
        (void)out.Flush();
        (void)request.Ctx.Sleep(test::Limit);
    });
    Show("<a href=/huge>Get</a>");
    click("Get");
    EXPECT_TRUE(test::Eventually(
        [&] { return Host.AgentTab(Ctx, "chat").value().Notice.contains("larger than 8 GB"); }));
    EXPECT_EQ(Host.Downloads().at(0).State, "canceled");
}

TEST_F(Browsing, LetsPagesLoadOnlyTheWorkingFolder) {
    const auto secret = Home.File("secret.txt");
    ASSERT_TRUE(files::Write(secret, "private words"));
    ASSERT_TRUE(files::WriteAtomic(Home.File("work/own.txt"), "own words"));
    // A link inside the folder to a file outside it: a check of the path's text alone would let it
    // through.
    ASSERT_EQ(::symlink(secret.c_str(), Home.File("work/link.txt").c_str()), 0);
    ASSERT_TRUE(files::Write(Home.File("work/page.html"),
                             "<iframe src=own.txt></iframe><iframe src=../secret.txt></iframe>"
                             "<iframe src=link.txt></iframe>"));
    Host.SetWorkingFolder("chat", Home.File("work"));
    ASSERT_EQ(test::Failure(Tab()->OpenAndSettle(Ctx, net::FileUrl(Home.File("work/page.html")), 5s)), "");
    // The permitted frame must have appeared first; on a page still loading, the absence of
    // "private" would prove nothing.
    EXPECT_TRUE(test::Eventually([&] { return Page().Text(Ctx, "", 0).value_or("").contains("own words"); }));
    EXPECT_THAT(Page().Text(Ctx, "", 0).value(), Not(HasSubstr("private")));
    EXPECT_THAT(test::Failure(Page().Navigate(Ctx, net::FileUrl(secret))), HasSubstr("ERR_ACCESS_DENIED"));

    // The same file, asked for through the tab's StartNavigate, must open: the limit holds for
    // pages and for Page().Navigate, not for this way.
    Tab()->StartNavigate(secret);
    EXPECT_TRUE(test::Eventually([&] { return Page().Preview(Ctx, 50) == "private words"; }));
}

TEST_F(Browsing, ThePersonTakesOverInTheMiddleOfAWord) {
    base::Queue<ControlChange> changes(10);
    // TryPush does not make the host wait for this test to read the queue.
    Host.OnControl([&](const ControlChange& change) { changes.TryPush(change); });
    const auto tab = Tab();
    // The page asks for this address with a synchronous request in `oninput`. It stands still at
    // the first letter until the handler has registered the person's input, so FillTarget is
    // interrupted at the same place without any timing.
    Site.On("GET", "/typed", [&](net::Request&, net::ResponseWriter&) { tab->Control().UserInput(); });
    Show(
        R"~(<button style="position:fixed;top:100px;left:0;width:99px;height:99px" onclick="did('mine')">Mine</button>
        <input id=f aria-label=Name oninput="const r = new XMLHttpRequest(); r.open('GET', '/typed', false); r.send()">)~");
    Acted acted;
    EXPECT_TRUE(tab->Page().FillTarget(Ctx, "Annabel", {.Name = "Name"}, acted).error().Is(ErrHeld));
    EXPECT_TRUE(changes.Pop(Ctx)->Held);

    // On another thread, because the call should not return until the tab is handed back.
    auto agent = std::async([&] { return Host.AgentTab(Ctx, "chat").value().Notice; });
    // The button covers 0 to 99 across and 100 to 199 down, so (50, 150) is inside it.
    personClicks(*tab, 50, 150);
    EXPECT_TRUE(test::Eventually([&] {
        // AgentWaiting must be seen before the hand-back, or the agent might not have waited at
        // all. "Amine" is the "A" that got into the field out of "Annabel", followed by the "mine"
        // of the person's click.
        return tab->Info().Control.AgentWaiting &&
               tab->Page().Evaluate(Ctx, "f.value + document.documentElement.dataset.did") == "Amine";
    }));
    Host.HandBackSession("chat", "handed the tab back");
    EXPECT_THAT(agent.get(), HasSubstr(R"(: clicked "Mine"; handed the tab back. The tab now shows "Test" ()"));
    EXPECT_TRUE(changes.Pop(Ctx)->ToolWaiting);
    // The callback refers to the local queue, so it is removed before the queue ends.
    Host.OnControl({});
}

TEST(Control, AHandBackIsNotToldBeforeItsTake) {
    std::atomic<bool> held = false;
    std::vector<bool> told;
    std::future<void> handingBack;
    // Optional because the callback uses the control, while the control is built from the
    // callback.
    std::optional<Control> control;
    const auto passed = [&](const ControlChange& change) {
        if (change.Held) {
            // `async` is stated on purpose: a deferred call would not run until `get`, after Take
            // has returned, and could overtake nothing.
            handingBack = std::async(std::launch::async, [&] { control->Release(""); });
            // The wait has a limit because Release is expected to be held up until this callback
            // returns; waiting for its end here would lock both.
            handingBack.wait_for(50ms);  // its chance to overtake
        }
        told.push_back(change.Held);
    };
    control.emplace(Control::Hooks{.Showing = [] { return ""; }, .Passed = passed, .Changed = [] {}}, held);
    control->Take();
    handingBack.get();
    EXPECT_THAT(told, testing::ElementsAre(true, false));
}

TEST_F(Browsing, ThePanelSeesThePageAndAnswersItsPrompts) {
    // No task is running, so the clicks below must not count as taking the tab from the agent; the
    // last line checks that.
    Host.SetTaskRunning([](const std::string&) { return false; });
    Host.SetLocator([](base::Context&) { return ParsePosition("52.5, 13.4"); });
    Serve("/inner", R"~(<select style="position:fixed;top:0;left:0;width:90px;height:40px;cursor:help"
        onchange="parent.postMessage(value, '*')"><option>One<option>Two<option disabled>Three</select>)~");
    // Three fixed boxes, 99 pixels square, start at 0, 100 and 200 from the top: the file field,
    // the location button and the frame. The clicks at 10, 150 and 220 hit them in that order. The
    // frame is from another site and can't call `did` here, so it sends its choice as a message.
    Show(R"~(<style>body > * {position:fixed;left:0;width:99px;height:99px;border:0}</style>
        <input type=file style=top:0 onchange="did(files[0].name)">
        <button style=top:100px onclick="navigator.geolocation.getCurrentPosition((p) => did(p.coords.latitude))"></button>
        <script>onmessage = (e) => did(e.data)</script>
        <iframe style=top:200px src=")~" +
         Address("/inner", "other.test") + "\"></iframe>");
    const auto tab = Tab();
    const auto panel = Host.Subscribe();
    panel->SetPanel({.Width = 700, .Height = 500, .Scale = 2});
    panel->Follow("chat");
    base::Context limited(Ctx, test::Limit);
    // The picture and the state may come in either order, with others in between, so it reads on
    // until it has seen both.
    for (bool pictured = false, told = false; !pictured || !told;) {
        const auto next = panel->Next(limited).value();
        if (const auto* frame = std::get_if<ViewFrame>(&next)) pictured |= frame->Width == 700;
        if (const auto* text = std::get_if<std::string>(&next)) told |= text->contains(R"("title":"Test")");
    }
    const auto opening = Host.Subscribe();  // does not know its size yet
    opening->Follow("chat");
    // The newer follower has given no size and must not change the one that the first panel asked
    // for.
    EXPECT_EQ(tab->Info().Viewport.Width, 700);

    personClicks(*tab, 20, 10);
    ASSERT_TRUE(test::Eventually([&] { return tab->Info().FileChooser.has_value(); }));
    ASSERT_TRUE(files::Write(Home.File("cv.txt"), "x"));
    EXPECT_EQ(test::Failure(tab->ChooseFiles(Ctx, {Home.File("cv.txt")})), "");
    personClicks(*tab, 20, 150);
    ASSERT_TRUE(test::Eventually([&] { return tab->Info().LocationAsk.has_value(); }));
    EXPECT_EQ(test::Failure(tab->AnswerLocation(Ctx, true)), "");
    EXPECT_TRUE(test::Eventually([&] { return Did() == "cv.txt 52.5"; })) << Did();

    // Until another site's frame has been drawn, the pointer's events go to the page around it.
    ASSERT_TRUE(test::Eventually([&] {
        // Moved anew on each try, as an earlier move may have gone to the outer page. The "help"
        // cursor is set on the frame's list alone, so seeing it proves that events now arrive
        // there.
        tab->Mouse({"mouseMoved", 20, 220});
        return tab->Info().Cursor == "help";
    }));
    personClicks(*tab, 20, 220);
    ASSERT_TRUE(test::Eventually([&] { return tab->Info().Picker.has_value(); }));
    // The list is at 0 within a frame that starts at 200: its place must be given in the
    // coordinates of the whole page.
    EXPECT_EQ(tab->Info().Picker->Y, 200);
    // Options count from zero, so 1 is "Two".
    EXPECT_EQ(test::Failure(tab->Pick(Ctx, tab->Info().Picker->ID, 1, "", false)), "");
    EXPECT_TRUE(test::Eventually([&] { return Did() == "cv.txt 52.5 Two"; })) << Did();
    EXPECT_FALSE(tab->HeldByPerson());
}

TEST(Cast, ThePictureThatStaysIsTheNewest) {
    // Empty descriptors: no browser is behind this session, and the pictures are handed to Take
    // directly.
    const auto nowhere = std::make_shared<devtools::Connection>(base::Descriptor(), base::Descriptor());
    devtools::Session session(nowhere, "");
    Cast cast(session);
    std::string seen;
    cast.Join(800, 600, [&](const CastFrame& frame) { seen += frame.JPEG; });
    // "late" is 0.1 s older than "b", which came before it, and is dropped. "d" is 50.4 s older
    // than "c", too far back for a late picture, so it must be shown.
    const std::pair<double, const char*> pictures[] = {
        {100.1, "a"}, {100.3, "b"}, {100.2, "late"}, {100.4, "c"}, {50, "d"}};  // then the clock is set back
    for (const auto& [time, jpeg] : pictures) {
        const json::Object about{{"timestamp", time}};
        cast.Take(json::Object{{"data", base::ToBase64(jpeg)}, {"metadata", about}});
    }
    EXPECT_EQ(seen, "abcd");
}

TEST(Destinations, ReadWhatWasTyped) {
    const std::pair<const char*, const char*> cases[] = {
        {" ", "page about:blank"},
        {"example.org/a?b", "web https://example.org/a?b"},
        {"localhost:3000", "local http://localhost:3000"},
        {"192.168.1.2", "local http://192.168.1.2"},
        {"[::1]:80/x", "local http://[::1]:80/x"},
        {"www.site.md", "web https://www.site.md"},
        {"data:text/plain,a b", "page data:text/plain,a b"},
        {"/", "folder file:///"},
        {"notes.md", "search"},
        {"two words.org", "search"},
        {"word", "search"},
        {"3.14", "search"},
        {"/no/such/file", "search"},
    };
    for (const auto& [typed, want] : cases) {
        // Compares the first suggestion alone, and for a search just its kind.
        const auto first = Destinations(typed).front();
        EXPECT_EQ(first.Kind == "search" ? "search" : first.Kind + " " + first.URL, want) << typed;
    }
    // The "#" and "?" of the file's name survive because FileUrl encodes them; the "#top" added
    // afterwards is a real fragment and is cut off.
    EXPECT_EQ(FilePath(net::FileUrl("/a b/100%#?.html") + "#top"), "/a b/100%#?.html");
    // A file address that names another host has no path on this machine.
    EXPECT_EQ(FilePath("file://elsewhere/a"), std::nullopt);
}

}  // namespace
}  // namespace browser

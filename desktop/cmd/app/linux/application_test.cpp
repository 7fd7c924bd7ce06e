// The whole application, as a person meets it.
#include <gmock/gmock.h>

#include "base/process/piped_program.h"
#include "base/text.h"
#include "desktop/cmd/app/linux/test_person.h"
#include "desktop/cmd/app/log.h"
#include "desktop/store/store.h"
#include "desktop/updater/bundle.h"
#include "desktop/updater/test_release.h"
#include "net/client.h"
#include "testing/cloud.h"
#include "testing/display/display.h"

namespace app {
namespace {

using testing::HasSubstr;

// Runs the built application under a bash with its own process ids, on a test display and against
// a test cloud and update feed. The tests drive it through `shell` and `person`, and judge it by
// the screen, the log, the files and the exit status.
class WholeApplication : public testing::Test {
protected:
    WholeApplication() {
        cloud.Server.Answer("GET", "/v1/models", 200, R"({"data":[{"id":"practice","default":true}]})");
        store::Store store;
        // Updates are off unless a test turns them on before its start.
        EXPECT_TRUE(store.ChangeSettings({.OnboardingVersion = 1, .AutoUpdateEnabled = false}));
        EXPECT_TRUE(files::MakeFolders(display.Home.File("Desktop")));
        EXPECT_TRUE(
            files::WriteAtomic(display.Home.File(".config/dunst/dunstrc"),
                               "[urgency_normal]\ntimeout = 0\n"));  // a notification waits for its click
        // Whoever is not root is asked for a password, and gives it.
        EXPECT_TRUE(files::MakeFolders(display.Home.File("bin")));
        EXPECT_TRUE(files::Write(display.Home.File("bin/pkexec"), "#!/bin/sh\nshift; exec \"$@\"", 0755));
        // With process ids of its own, no engine on this machine can be taken for a stray, and nothing outlives
        // the test. Nor does the command line's link.
        std::vector<std::string> command{"unshare", "--pid", "--fork", "--kill-child", "--mount-proc", "bash"};
        // Not as root in there: the desktop's bus lets nobody in who names another user than it sees.
        if (::geteuid() != 0) command.insert(command.begin() + 1, {"--map-current-user", "--keep-caps"});
        // The home's bin folder comes first in PATH, so its pkexec is found before the system's.
        computer =
            base::PipedProgram::Start(
                {.Arguments = command,
                 .Environment = {"PATH=" + display.Home.File("bin") + ":" BUILD_FOLDER "/bin:/usr/bin:/bin",
                                 "KOVOWENLO_HOST=" + engine, "KOVOWENLO_UPDATE_URL=" + feed.Url(),
                                 "KOVOWENLO_CONFIG_URL=" + feed.Server.Url() + "/config.json",
                                 "KOVOWENLO_HOOKS_ADDR=off", "KOVOWENLO_NO_BROWSER_PREPARE=1",
                                 "ASAN_OPTIONS=detect_leaks=0"}})
                .value();
        // The answer 1 shows that this bash is the first process in there. The mount needs the
        // rights that are given up next, so it comes before that.
        EXPECT_EQ(shell("cd && mount -t tmpfs none /usr/local/bin && echo $$"), "1");
        // The sandboxes refuse a caller who has more rights than a user.
        base::Context ctx;
        // Not through shell(), which would give the new bash /dev/null to read, and it would end
        // at once. With exec it stays process 1, and what it starts later has no more rights than
        // it.
        EXPECT_TRUE(computer->Write(ctx, "exec setpriv --inh-caps=-all --ambient-caps=-all bash\n"));
    }
    ~WholeApplication() override {
        // `said` holds the application's output. The shell still answers here, as members go only
        // after this body.
        if (HasFailure()) std::cerr << shell("cat said; ps -e -o pid,stat,args") << '\n';
    }

    // Gives what the line prints, errors included. Braces rather than parentheses keep it in the
    // same bash, so `app` and `old` are still set in the next call.
    std::string shell(const std::string& line) {
        base::Context root, ctx(root, test::Limit * 6);
        if (!computer->Write(ctx, "{ " + line + "\n} </dev/null 2>&1; echo '#'\n")) return "the shell has gone";
        std::string output;
        // The mark is printed after the line has ended, so its arrival also says that the command
        // is done.
        while (!output.ends_with("#\n")) {
            const auto piece = computer->Read(ctx).value_or("");
            if (piece.empty()) return "no answer to " + line;
            output += piece;
        }
        // "hi\n#\n" loses its last two characters and then the line break, and gives "hi".
        return std::string(text::Trim(std::string_view(output).substr(0, output.size() - 2)));
    }
    // Returns at once, with the application in the background and its process id in `app`.
    void start(const std::string& line) { shell(line + " >>said 2>&1 & app=$!"); }
    // Waits for the end. After a signal the shell gives 128 plus its number.
    std::string status() { return shell("wait $app; echo $?"); }
    bool nothingRuns() {
        // The shell and the ps that looks are all that may be left.
        return test::Patiently([&] { return shell("ps -e -o comm=") == "bash\nps"; });
    }
    bool logs(const std::string& words) {
        return test::Patiently([&] { return files::Read(AppLogPath()).value_or("").contains(words); });
    }
    bool engineAnswers() {
        base::Context ctx;
        // Any reply will do; what it says is not looked at.
        return test::Patiently([&] { return net::Client{}.Do(ctx, {.Url = "http://" + engine}).has_value(); });
    }
    bool windowShows() {
        return test::Patiently([&] { return !display.WaitForWindow("Kovo Wenlo").empty(); });
    }
    // The first start shows the tour.
    bool composerShows() {
        // Works with and without the tour: Escape closes it if it is there, and only a composer
        // with no tour over it counts.
        return windowShows() && test::Patiently([&] {
                   if (person.SeesNow("Message") && !person.SeesNow("Skip tour")) return true;
                   if (person.SeesNow("Skip tour")) display.Press("Escape");
                   return false;
               });
    }
    void say(const std::string& message) {
        ASSERT_TRUE(composerShows());
        ASSERT_TRUE(person.Focuses("Message"));
        display.Type(message);
        // Until the models are known, the composer keeps what is typed.
        ASSERT_TRUE(test::Patiently([&] {
            // Pressed again at each try, until the cloud has had a request.
            display.Press("Return");
            return !cloud.Server.Requests("/v1/chat/completions").empty();
        }));
    }

    // Installs this build as a bundle, and offers the next version. Both are packed, summed and unpacked
    // several times, so they hold no more than the application and a way to the engine.
    void publishUpdate() {
        const auto& home = display.Home.Path();
        const std::string built = BUILD_FOLDER "/KovoWenlo.app/Contents";
        EXPECT_TRUE(files::MakeFolders(home + "/built/Contents/MacOS"));
        EXPECT_TRUE(files::MakeFolders(home + "/built/Contents/Resources"));
        // Passes its arguments on to the built engine, which it replaces itself with.
        EXPECT_TRUE(files::Write(home + "/built/Contents/Resources/kovowenlo",
                                 "#!/bin/sh\nexec '" + built + "/Resources/kovowenlo' \"$@\"", 0755));
        test::RunShell(home, "cp '" + built + "'/Resources/*.svg built/Contents/Resources");
        // Both packages come from the same folder, and only the program in it is changed in
        // between. With -0 zip stores without compressing, and -1 is its fastest compression.
        const auto package = [&](const std::string& name, const std::string& program, const char* compression) {
            const test::Variable zipOptions("ZIPOPT", compression);
            // Writes a smaller copy, and leaves the built program as it is.
            test::RunShell(home, "strip -o built/Contents/MacOS/KovoWenlo '" + program + "'");
            test::Package(home, name, "built");
        };
        package("installed", built + "/MacOS/KovoWenlo", "-0");
        package("next", BUILD_FOLDER "/next_version", "-1");
        feed.Offer("99.0.0", home + "/next/KovoWenlo-darwin.zip");
    }

    // Comes first, since `bundle` and the constructor use its home folder.
    test::Display display;
    test::Person person;
    test::Cloud cloud;
    test::Feed feed;
    const std::string engine = net::Listener::Open("127.0.0.1:0").value().Address();  // free again at once
    const std::string bundle = display.Home.File("installed/KovoWenlo.app");
    // Comes last, so that it goes first, while the display and the servers that its programs use
    // are still there.
    std::unique_ptr<base::PipedProgram> computer;
};

TEST_F(WholeApplication, ChangesAFileOnceAllowedAndRemembersTheChat) {
    cloud.AnswerWithCall("bash", R"({"command":"echo changed | tee note.txt"})");
    start("KovoWenlo");
    say("write the note");
    ASSERT_TRUE(person.Sees("Allow once"));
    const auto note = display.Home.File("Desktop/note.txt");
    // Nothing may be written before the permission is given.
    EXPECT_FALSE(files::Exists(note));

    // The command that waits for permission counts as a running task, so quitting has to ask.
    display.Press("ctrl+q");
    ASSERT_TRUE(person.Sees("A task is still running"));
    ASSERT_TRUE(person.Presses("Keep running"));

    // Set before the permission is given, since the next request follows as soon as the command
    // has run.
    cloud.AnswerWith("Written.");
    ASSERT_TRUE(person.Presses("Allow once"));
    EXPECT_TRUE(test::Patiently([&] { return files::Read(note).value_or("") == "changed\n"; }));
    // Without this wait the task might still count, and quitting would ask again instead of
    // ending.
    ASSERT_TRUE(test::Patiently([] { return !files::Exists(store::Store().DataFile("tasks-running")); }));
    ASSERT_TRUE(person.ChoosesInStatusMenu("Quit KovoWenlo"));
    EXPECT_EQ(status(), "0");
    EXPECT_TRUE(nothingRuns());
    EXPECT_EQ(shell("ls .config/autostart/* /usr/local/bin/* 2>/dev/null"), "");  // it ran from no bundle

    // A new process on the same home folder, so the chat can only come from what was stored.
    start("KovoWenlo");
    ASSERT_TRUE(composerShows());
    EXPECT_TRUE(person.Presses("write the note"));  // in the sidebar
    EXPECT_TRUE(person.Sees("Ran a command echo changed"));
}

TEST_F(WholeApplication, BringsAKilledEngineBackAndYieldsToTheNextCopy) {
    start("KovoWenlo hidden");
    ASSERT_TRUE(engineAnswers());
    const auto first = shell("pgrep -x kovowenlo");
    shell("kill -9 " + first);
    // Waits for the exit to be noticed, so that the answer after it comes from a new engine.
    ASSERT_TRUE(logs("kovowenlo exited"));
    ASSERT_TRUE(engineAnswers());

    EXPECT_THAT(shell("KovoWenlo hidden"), HasSubstr("already running; background start exiting"));
    // A second hidden start must not bring up the window of the first.
    EXPECT_EQ(display.FindWindow("Kovo Wenlo"), "");
    EXPECT_EQ(shell("KovoWenlo kovowenlo://anything; echo $?"), "0");
    ASSERT_TRUE(windowShows());

    // The first 0 is the second start's status. The other is from kill -0, which sends no signal
    // and only tells that the first copy still lives.
    EXPECT_THAT(shell("KovoWenlo; echo $?; kill -0 $app; echo $?"),
                testing::MatchesRegex("Kovo Wenlo is running already.*\n0\n0"))
        << "the same program: it only shows itself";
    EXPECT_THAT(shell("DISPLAY= KovoWenlo --take-over; echo status $?"),
                testing::ContainsRegex("no display.*status 1"));
    // With a page loaded, whose interpreter would like the hand-off signal for itself.
    EXPECT_EQ(shell("old=$app; KovoWenlo --take-over >>said 2>&1 & app=$!; wait $old; echo $?"), "0");
    ASSERT_TRUE(engineAnswers());
    // A stopped process can't act on SIGUSR1, so the new copy kills it after 20 seconds: 128 + 9 =
    // 137.
    EXPECT_THAT(
        shell("old=$app; kill -STOP $old; KovoWenlo --take-over >>said 2>&1 & app=$!; wait $old; echo $?"),
        testing::EndsWith("\n137"))
        << "one that hangs";
    ASSERT_TRUE(engineAnswers());
    // Plain kill sends SIGTERM. Status 0 instead of 143 shows that the application ended by its
    // own way.
    shell("kill $app");
    EXPECT_EQ(status(), "0");
    EXPECT_TRUE(nothingRuns());
}

TEST_F(WholeApplication, UpdatesItselfWhenAsked) {
    publishUpdate();
    // Has to be stored before the start, as the constructor had turned updates off.
    ASSERT_TRUE(store::Store().ChangeSettings({.AutoUpdateEnabled = true}));
    start(updater::ProgramOf(bundle));
    ASSERT_TRUE(person.Presses("Don't move"));
    ASSERT_TRUE(logs("update downloaded and verified"));
    // The one notification stays up until it is clicked, thanks to the timeout of 0 in dunstrc.
    EXPECT_TRUE(test::Patiently([&] { return display.Ask({"dunstctl", "count", "displayed"}) == "1"; }));
    EXPECT_EQ(shell("readlink /usr/local/bin/kovowenlo"), bundle + "/Contents/Resources/kovowenlo");
    EXPECT_THAT(shell("cat .config/autostart/*"), HasSubstr("Exec=" + updater::ProgramOf(bundle) + " hidden"));
    // Tried repeatedly, since Register runs on a thread of its own.
    ASSERT_TRUE(test::Patiently([&] { return shell("cat .local/share/applications/*").contains("MimeType"); }));
    // Goes the whole way: the system starts a second copy, which hands the address to the first,
    // and that one logs it.
    shell("xdg-open kovowenlo://by-the-system/");
    EXPECT_TRUE(logs("url=kovowenlo://by-the-system/"));

    ASSERT_TRUE(composerShows());
    // Clicks the notification, which must lead to the settings.
    shell("dunstctl action 0");
    EXPECT_TRUE(person.Sees("Search settings"));
    ASSERT_TRUE(person.ChoosesInStatusMenu("Restart to update"));
    // The old copy's end. The log lines and the window after it are the new version's.
    EXPECT_EQ(status(), "0");
    EXPECT_TRUE(logs("version=99.0.0 OS="));
    EXPECT_TRUE(windowShows());
    EXPECT_TRUE(engineAnswers());
    // Neither the download nor the unpacked files may stay behind. Empty folders pass, as find
    // lists only files.
    EXPECT_EQ(shell("find .cache/kovowenlo installed/.Kovo* -type f 2>/dev/null"), "");
}

TEST_F(WholeApplication, InstallsAtAHiddenStartWhatItDownloadedBefore) {
    publishUpdate();
    ASSERT_TRUE(store::Store().ChangeSettings({.AutoUpdateEnabled = true}));
    start(updater::ProgramOf(bundle) + " hidden");
    ASSERT_TRUE(logs("update downloaded and verified"));
    // SIGKILL leaves the first copy no chance to install on its way out, so the install has to be
    // the second start's.
    shell("kill -9 $app; wait $app");

    start(updater::ProgramOf(bundle) + " hidden");
    // Nobody asks this copy to quit: it ends itself, because InstallAtStart returned true.
    EXPECT_EQ(status(), "0");
    EXPECT_TRUE(logs("version=99.0.0 OS="));
    EXPECT_TRUE(logs("starting kovowenlo server"));
    // The new version has to stay as hidden as the start that installed it.
    EXPECT_EQ(display.FindWindow("Kovo Wenlo"), "");
}

}  // namespace
}  // namespace app

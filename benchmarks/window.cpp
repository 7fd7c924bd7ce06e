// How soon the application's window shows its page, against an empty WebKit window; how soon after the engine's
// first answer the composer takes keys; and what the idle application costs. On a virtual display.
#include <fmt/format.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <future>

#include "base/files/files.h"
#include "base/text.h"
#include "desktop/store/store.h"
#include "net/client.h"
#include "testing/cloud.h"
#include "testing/display/display.h"

// Last: its macros take words like Bool and Status.
#include <X11/Xutil.h>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// An odd number gives Median a true middle: of five sorted times it takes index 2.
constexpr int rounds = 5;
constexpr auto idleTime = 10s;

// Runs in a process of its own, which Empty starts with an argument. Nothing here ends gtk_main,
// so the window stays until end kills the process.
int showEmptyWindow() {
    gtk_init(nullptr, nullptr);
    webkit_web_context_set_sandbox_enabled(webkit_web_context_get_default(), true);
    auto* view = WEBKIT_WEB_VIEW(webkit_web_view_new());
    webkit_settings_set_hardware_acceleration_policy(webkit_web_view_get_settings(view),
                                                     WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    auto* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_default_size(GTK_WINDOW(window), 1360, 960);
    gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER);
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(view));
    webkit_web_view_load_html(view, "<body style='background: #161a1a'>", nullptr);
    gtk_widget_show_all(window);
    gtk_main();
    return 0;
}

// Both pages are nearly black; the desktop is quite black, and a window without its page much lighter.
bool showsPage(Display* screen) {
    // Reads a single pixel of the root window, which shows whatever lies on top there. The image
    // belongs to the caller, hence XDestroyImage.
    auto* image = XGetImage(screen, DefaultRootWindow(screen), 1400, 400, 1, 1, AllPlanes, ZPixmap);
    // Takes green from bits 8 to 15 of the pixel. The empty page's #161a1a gives 0x1a, which lies
    // between the bounds; a black desktop gives 0 and fails the first test.
    const auto green = (XGetPixel(image, 0, 0) >> 8) & 0xff;
    XDestroyImage(image);
    return green > 0 && green < 0x24;
}

// Returns the time just after the condition first held, so a figure can be some 5 ms late plus the
// cost of one try. The limit is looked at only between tries: a condition that blocks can outlast
// the 60 seconds.
Clock::time_point when(const std::function<bool()>& condition) {
    for (const auto end = Clock::now() + 60s; !condition(); std::this_thread::sleep_for(5ms))
        if (Clock::now() > end) throw std::runtime_error("it never came");
    return Clock::now();
}

// Of the process and all below it.
double processorSeconds(const std::string& pid) {
    clockid_t clock;
    // Stays zero when the process has already gone, which then adds nothing.
    timespec used{};
    if (::clock_getcpuclockid(std::stoi(pid), &clock) == 0) ::clock_gettime(clock, &used);
    double seconds = static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) / 1e9;
    // The kernel lists children under the thread that started them, so looking at the main thread
    // alone would miss some.
    const auto tasks = files::List("/proc/" + pid + "/task").value_or(std::vector<files::Entry>{});
    for (const auto& task : tasks) {
        const auto folder = "/proc/" + pid + "/task/" + task.Name;
        const auto children = files::Read(folder + "/children").value_or("");
        for (const auto child : text::Words(children)) seconds += processorSeconds(std::string(child));
    }
    return seconds;
}

struct figure {
    std::vector<double> Rounds;
    void Add(Clock::duration time) { Rounds.push_back(std::chrono::duration<double>(time).count()); }
    // Sorts in place, so the order of the rounds is lost. Needs at least one entry, and takes the
    // upper of two middles.
    double Median() {
        std::ranges::sort(Rounds);
        return Rounds[Rounds.size() / 2];
    }
};

// Keeps one display, one cloud and one engine address for the whole run, and collects times in
// seconds. Print comes last, after at least one Empty and one Application.
class bench {
public:
    explicit bench(std::string self) : self(std::move(self)) {
        cloud.Server.Answer("GET", "/v1/models", 200, R"({"data":[{"id":"practice","default":true}]})");
        for (const char* path : {"/api/wenlo/billing", "/api/wenlo/workspaces"})  // or the page keeps asking
            cloud.Server.Answer("GET", path, 200, "{}");
        cloud.AnswerWith("Done.");
        // A local, so the store is closed again before the first program starts.
        store::Store store;
        store.ChangeSettings({.OnboardingVersion = 1}).value();
        preferences = store.DataFile("ui-state.json");
    }
    ~bench() { XCloseDisplay(screen); }

    void Empty() {
        // Taken before the start, so that loading the program counts too.
        const auto began = Clock::now();
        auto& program = display.Start({.Arguments = {self, "--empty"}});
        empty.Add(when([&] { return showsPage(screen); }) - began);
        end(program);
    }

    void Application(bool alsoIdle) {
        // Written anew each round, so that the application starts from the same state.
        files::Write(preferences,
                     R"({"kovowenlo.welcome-tour.v3":"done","kovowenlo.agent-onboarding.v1":"done"})")
            .value();
        const auto began = Clock::now();
        auto& program = startApplication();
        // Watched from a second thread, since the engine may answer before or after the picture
        // appears. Waiting for one after the other would give the later one a wrong time.
        auto engineUp = std::async(std::launch::async, [&] {
            base::Context ctx;
            return when([&] { return net::Client{}.Do(ctx, {.Url = "http://" + engine}).has_value(); });
        });
        picture.Add(when([&] { return showsPage(screen); }) - began);

        // It has taken them once the message is at the cloud, which counts against it.
        const auto up = engineUp.get();
        // The cloud outlives the rounds and still holds earlier messages, so only growth beyond
        // this count tells of a new one.
        const auto before = cloud.Server.Requests("/v1/chat/completions").size();
        // Keys sent too early are lost, so each try clicks and types again until a message
        // arrives. The time runs from the engine's answer, not from the picture.
        keys.Add(when([&] {
                     display.Ask({"xdotool", "mousemove", "900", "1030", "click", "--delay", "0", "1", "key",
                                  "x", "Return"});
                     return cloud.Server.Requests("/v1/chat/completions").size() > before;
                 }) -
                 up);
        if (alsoIdle) {
            // This is the process id of unshare as seen from outside its namespace; the shell, the
            // application and its children are found below it.
            idle = measureIdle(std::to_string(program.Pid()));
            display.Press("ctrl+w");
            idleClosed = measureIdle(std::to_string(program.Pid()));
        }
        end(program);
    }

    // The two idle figures are shares of one processor: 0.5 seconds used in 10 give 0.05, printed
    // as 5.0 %. They stay 0 unless a round measured them.
    void Print() {
        fmt::print("first picture, empty WebKit window  {:.2f} s\n", empty.Median());
        fmt::print("first picture, application          {:.2f} s  ({:.2f} times)\n", picture.Median(),
                   picture.Median() / empty.Median());
        fmt::print("engine's first answer to a message  {:.2f} s\n", keys.Median());
        fmt::print("idle, with the caret blinking       {:.1f} % of a processor\n", idle * 100);
        fmt::print("the same with the window closed     {:.1f} % of a processor\n", idleClosed * 100);
    }

private:
    // With process ids of its own, so that it can take no other engine for a stray.
    base::Child& startApplication() {
        const auto bin = files::Resolve(std::string(files::Folder(self)) + "/../bin").value();
        // The closing ':' gives sh something left to do, so it stays as process 1 instead of being
        // replaced by the application. With --kill-child it dies with unshare, and the kernel then
        // ends the rest of the namespace.
        std::vector<std::string> command{"unshare",      "--pid", "--fork", "--kill-child",
                                         "--mount-proc", "sh",    "-c",     "KovoWenlo >/dev/null 2>&1; :"};
        // Without root, a process namespace can be made only inside a user namespace, which this
        // option brings. It has to stand right after the command's name.
        if (::geteuid() != 0) command.insert(command.begin() + 1, "--map-current-user");
        return display.Start({.Arguments = command,
                              .Environment = {"PATH=" + bin + ":/usr/bin:/bin", "KOVOWENLO_HOST=" + engine,
                                              "KOVOWENLO_HOOKS_ADDR=off", "KOVOWENLO_NO_BROWSER_PREPARE=1",
                                              "KOVOWENLO_CONFIG_URL=" + cloud.Server.Url() + "/config.json"}});
    }

    double measureIdle(const std::string& pid) {
        std::this_thread::sleep_for(idleTime);  // for the answer, and the page's first collection of garbage
        const double before = processorSeconds(pid);
        std::this_thread::sleep_for(idleTime);
        return (processorSeconds(pid) - before) / static_cast<double>(idleTime.count());
    }

    void end(base::Child& program) {
        program.KillGroup();
        program.Wait();
        // The next round must start without a page on the screen, or showsPage would hold at once
        // and its time would be near zero.
        when([&] { return !showsPage(screen); });
    }

    const std::string self;
    test::Display display;
    test::Cloud cloud;
    // Opens the display that DISPLAY names. Members are built in the order of their declaration,
    // so the virtual display has to stand above this one.
    Display* const screen = XOpenDisplay(nullptr);
    // Port 0 lets the system pick a free port; the address then serves all rounds.
    const std::string engine = net::Listener::Open("127.0.0.1:0").value().Address();  // free again at once
    std::string preferences;
    figure empty, picture, keys;
    double idle = 0, idleClosed = 0;
};

}  // namespace

int main(int argc, char** argv) {
    if (argc > 1) return showEmptyWindow();
    // Has to come before bench, whose constructor already writes settings.
    test::UseCleanEnvironment();
    bench measured(argv[0]);
    for (int round = 1; round <= rounds; round++) {
        measured.Empty();
        // Only the last round measures idling, which takes 40 seconds.
        measured.Application(round == rounds);
    }
    measured.Print();
}

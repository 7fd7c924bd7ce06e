/*
 * Builds a desktop session from Xvfb, dbus-daemon and openbox, and drives it with xdotool. The
 * constructor sets variables and starts programs in turns, because a program inherits only what is
 * set by then, and each must print a line before the next step. The destructor ends them from the
 * last to the first, so those that need the X server go before it.
 */
#include "testing/display/display.h"

#include <signal.h>

#include <stdexcept>

#include "base/files/files.h"
#include "base/process/piped_program.h"
#include "base/text.h"
#include "testing/server.h"

namespace test {
namespace {

template <typename T>
T must(base::Result<T> result) {
    if (!result) throw std::runtime_error(result.error().Text());
    return base::internal::take(result);
}

}  // namespace

Display::Display() {
    // The runtime folder has to belong to its user alone, hence 0700.
    must(files::MakeFolders(Home.File("run"), 0700));
    set("XDG_RUNTIME_DIR", Home.File("run"));
    set("LANG", "C.UTF-8");
    // Left set, these would lead programs to the person's own session and folders, and LC_ALL
    // would override LANG.
    for (const char* name : {"WAYLAND_DISPLAY", "XDG_CURRENT_DESKTOP", "XDG_CONFIG_HOME", "XDG_DATA_HOME",
                             "XDG_CACHE_HOME", "AT_SPI_BUS_ADDRESS", "LC_ALL"})
        set(name, std::nullopt);

    set("DISPLAY", ":" + startAndAwaitLine({"Xvfb", "-displayfd", "1", "-screen", "0", "1600x1200x24",
                                            "-nolisten", "tcp", "-noreset"}));
    const auto bus = "unix:path=" + Home.File("run/bus");
    set("DBUS_SESSION_BUS_ADDRESS", bus);
    startAndAwaitLine({"dbus-daemon", "--session", "--nofork", "--print-address", "--address=" + bus});
    // Openbox runs the startup command once it manages the screen, so "ready" is the awaited line.
    startAndAwaitLine({"openbox", "--sm-disable", "--startup", "echo ready"});
}

Display::~Display() {
    // Asked to end, the X server takes its socket and its lock file away.
    for (; !programs.empty(); programs.pop_back()) {
        auto& program = *programs.back();
        pollfd ended{.fd = program.Ended(), .events = POLLIN};
        // One that has already ended gets no signal. The negative number below reaches the whole
        // process group, such as a shell with its children.
        if (::poll(&ended, 1, 0) != 0) continue;
        ::kill(-program.Pid(), SIGTERM);
        base::Poll({&ended, 1}, base::Context::Clock::now() + std::chrono::seconds(2));
    }
}

// The reference stays valid when more programs start, since the vector holds pointers.
base::Child& Display::Start(base::ProcessOptions options) {
    return *programs.emplace_back(
        must(base::Child::Start(options, {.Output = STDERR_FILENO, .Errors = STDERR_FILENO})));
}

// Returns the trimmed output up to a line end. Xvfb prints its display number there, so "99"
// becomes the DISPLAY ":99".
std::string Display::startAndAwaitLine(std::vector<std::string> arguments) {
    auto pipe = must(base::NewPipe());
    programs.push_back(must(base::Child::Start({.Arguments = arguments}, {.Output = pipe.Write.Number()})));
    // With this copy open, the read below would never see the end of a program that dies early.
    pipe.Write.Close();
    base::Context root, ctx(root, Limit);
    std::string line;
    while (!line.ends_with('\n')) {
        const auto piece = must(base::ReadSome(ctx, pipe.Read.Number()));
        if (piece.empty()) throw std::runtime_error(arguments[0] + " ended before it was ready");
        line += piece;
    }
    return std::string(text::Trim(line));
}

void Display::set(std::string name, std::optional<std::string> value) {
    variables.push_back(std::make_unique<Variable>(std::move(name), std::move(value)));
}

std::string Display::Ask(std::vector<std::string> arguments) const {
    base::Context root, ctx(root, Limit);
    const auto ended = base::Run(ctx, {.Arguments = std::move(arguments)});
    // Only a missing tool throws; a failing status gives "", which is how a search without a match
    // ends.
    if (!ended && ended.error().Is(base::ErrNoProgram)) throw std::runtime_error(ended.error().Text());
    return ended && ended->Status == 0 ? std::string(text::Trim(ended->Output)) : "";
}

std::string Display::FindWindow(const std::string& title) const {
    // The name is a regular expression, and the anchors keep "Asking" from matching "Asking
    // again".
    return Ask({"xdotool", "search", "--onlyvisible", "--limit", "1", "--name", "^" + title + "$"});
}

std::string Display::WaitForWindow(const std::string& title) const {
    std::string window;
    if (!Eventually([&] { return !(window = FindWindow(title)).empty(); })) return "";
    // Waits until the window is active, so that keys sent next arrive there.
    Ask({"xdotool", "windowactivate", "--sync", window});
    return window;
}

void Display::Press(const std::string& key) const { Ask({"xdotool", "key", key}); }

// After "--", text that begins with a dash is not taken for an option.
void Display::Type(const std::string& text) const { Ask({"xdotool", "type", "--", text}); }

void Display::Click(const std::string& window, int x, int y, int button) const {
    Ask({"xdotool", "mousemove", "--window", window, std::to_string(x), std::to_string(y), "click",
         std::to_string(button)});
}

}  // namespace test

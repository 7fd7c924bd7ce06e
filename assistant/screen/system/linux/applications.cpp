// Applications: desktop entries, and the processes that have a window or an accessibility tree.
#include <fmt/format.h>
#include <signal.h>

#include <algorithm>

#include "assistant/screen/system/linux/bus.h"
#include "assistant/screen/system/linux/programs.h"
#include "assistant/screen/words/matching.h"
#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"
#include "platform/system.h"

namespace screen {
namespace {

// windowWait bounds the wait for a program's first window; focusWait then bounds how long its
// grabs for the focus are undone.
constexpr std::chrono::milliseconds windowWait{10'000}, focusWait{500}, windowPoll{50};

base::Result<> start(const DesktopEntry& entry, Opening how) {
    // Qt and Chromium build no tree unless they are told to. A start at the time 0 is one that takes no focus.
    return base::StartDetached(
        {.Arguments = entry.Command,
         .Folder = entry.Folder.empty() ? files::Home().value_or("") : entry.Folder,
         .Environment = {
             "QT_LINUX_ACCESSIBILITY_ALWAYS_ON=1", "ACCESSIBILITY_ENABLED=1", "NO_AT_BRIDGE",
             how == Opening::InBackground ? "DESKTOP_STARTUP_ID=kovowenlo_TIME0" : "DESKTOP_STARTUP_ID"}});
}

// Many a program takes the focus although it was started without.
void keepInFront(base::Context& ctx, XServer& x, xcb_window_t front, const std::vector<XWindow>& before) {
    // ID 0 means that no window is active, so it never counts as new.
    const auto isNew = [&](xcb_window_t id) { return id && !std::ranges::count(before, id, &XWindow::ID); };
    base::Context coming(ctx, windowWait);
    while (std::ranges::none_of(ListWindows(x), isNew, &XWindow::ID) && coming.Sleep(windowPoll)) continue;
    // The half second begins only after the wait for a window has ended, which at polls of 50 ms
    // leaves about ten looks. Focus goes back only when a new window has it, so a switch by the
    // user to a window that was there before is left alone.
    base::Context taking(ctx, focusWait);
    while (taking.Sleep(windowPoll))
        if (isNew(ActiveWindow(x))) Activate(x, front);
}

bool isMeant(OpenBy by, const std::string& what, std::string_view name, std::string_view id,
             std::string_view path) {
    // An exact path matches in each mode, and by OpenBy::Path nothing else does.
    if (what == path) return true;
    if (by == OpenBy::Path) return false;
    // The ID is compared without regard to case. Two names that both normalize to nothing would be
    // equal, hence the check for empty.
    const auto normal = NormalizeAppName(what);
    return text::EqualFold(what, id) ||
           (by == OpenBy::Name && !normal.empty() && normal == NormalizeAppName(name));
}

// Keeps no list of programs itself: windows and bus members are read anew, so a PID from one call
// may have ended by the next.
class applications : public ApplicationsPort {
public:
    applications(const Session& session, std::shared_ptr<Bus> bus)
        : session(session), bus(std::move(bus)), programs(session) {}

    // The path given here is the one that isMeant compares, so it can be handed back to Open.
    std::vector<Bundle> Installed() override {
        std::vector<Bundle> all;
        for (const auto& entry : DesktopEntries(session))
            if (entry.Listed) all.push_back({entry.Name, entry.Path});
        return all;
    }

    // Programs with windows come first, then bus members whose PID is not listed yet. Without an X
    // server the bus alone fills the list.
    std::vector<RunningApp> Running() override {
        auto x = XServer::Open(session);
        const auto windows = x ? ListWindows(*x) : std::vector<XWindow>{};
        std::vector<RunningApp> all;
        for (const auto& window : windows) {
            auto owner = programs.OwnerOf(window, windows);
            // One process may show windows of several applications: windows (700, A), (700, A) and
            // (700, B) give two entries, both with PID 700.
            const auto same = [&](const RunningApp& other) {
                return other.App.PID == window.PID && other.Path == owner.Path;
            };
            if (window.PID > 0 && std::ranges::none_of(all, same)) all.push_back(std::move(owner));
        }
        for (const auto& [name, pid] : bus->Members())
            if (std::ranges::none_of(all, [pid](const RunningApp& other) { return other.App.PID == pid; }))
                all.push_back(programs.WithoutWindow(pid));
        return all;
    }

    bool Alive(int pid) override {
        // Signal 0 only tests whether the process exists, and EPERM means that it does but belongs
        // to another user. A PID below 1 has to be refused first, since kill takes 0 and negative
        // numbers for groups of processes.
        if (pid < 1 || (::kill(pid, 0) != 0 && errno != EPERM)) return false;
        // One that has ended still takes signals until its parent asks after it.
        const auto status = files::Read(fmt::format("/proc/{}/stat", pid)).value_or("");
        // The program's name stands in brackets and may hold brackets itself, so the cut is at the
        // last one: "812 (a) b) Z 1" leaves "Z 1", a zombie. If the file can't be read, the answer
        // of kill stands.
        const auto parts = text::CutLast(status, ") ");
        return !parts || !parts->second.starts_with('Z');
    }

    // Gives 0 when the X server answers but no window is active, and -1 when there is no server or
    // the active window's process is unknown.
    int FrontPID() override {
        auto x = XServer::Open(session);
        const auto active = x ? ActiveWindow(*x) : 0;
        const int owner = active ? OwnerOf(*x, active) : 0;
        return owner > 0 || (x && !active) ? owner : -1;
    }

    bool Raise(int pid) override {
        auto x = XServer::Open(session);
        return pid > 0 && x && ActivateProgram(*x, pid);
    }

    // A program ends with its last window, and asks about unsaved work first, which no signal would let it do.
    bool Quit(int pid) override {
        auto x = XServer::Open(session);
        if (pid < 1 || !x) return false;
        auto windows = WindowsOf(*x, pid);
        // Dialogs are asked only when the program has nothing but dialogs; otherwise just its
        // other windows are. With no window at all the list stays empty and the result is false.
        // True means that windows were asked, not that the program has ended.
        if (!std::ranges::all_of(windows, &XWindow::Dialog))
            std::erase_if(windows, std::mem_fn(&XWindow::Dialog));
        for (const auto& window : windows) AskToClose(*x, window.ID);
        return !windows.empty();
    }

    base::Result<> Open(base::Context& ctx, OpenBy by, const std::string& what, Opening how) override {
        // A regular program that already runs is not started again. In the background it is left
        // as it is, and in front the result of Raise is not looked at, so Open succeeds either
        // way.
        for (const auto& [app, path, regular] : Running()) {
            if (!regular || !isMeant(by, what, app.Name, app.Bundle, path)) continue;
            if (how == Opening::InFront) Raise(app.PID);
            return {};
        }
        const auto entry = find(by, what);
        if (!entry) return base::Error(fmt::format("open failed: {} is no application", text::Quote(what)));
        // Windows and focus have to be read before the start. Read after it, a quick program's
        // window would pass for an old one and keep the focus.
        auto x = XServer::Open(session);
        const auto before = x ? ListWindows(*x) : std::vector<XWindow>{};
        const auto front = x ? ActiveWindow(*x) : 0;
        TRY(start(*entry, how), "open failed");
        // A front other than 0 implies that x was opened. This step can hold the caller for some
        // 10.5 seconds if no window comes.
        if (front && how == Opening::InBackground) keepInFront(ctx, *x, front, before);
        return {};
    }

    base::Result<> OpenAddress(base::Context&, const std::string& url) override {
        TRY(platform::OpenAddress(url), "open failed");
        return {};
    }

private:
    std::optional<DesktopEntry> find(OpenBy by, const std::string& what) {
        // An absolute path is read directly, whatever `by` says, so it also reaches entries that
        // are not listed. Otherwise an unlisted entry needs its exact ID, and the first match
        // wins.
        if (what.starts_with('/')) return ReadDesktopEntry(what);
        for (auto& entry : DesktopEntries(session))
            if ((entry.Listed || what == entry.ID) && isMeant(by, what, entry.Name, entry.ID, entry.Path))
                return entry;
        return std::nullopt;
    }

    const Session session;
    const std::shared_ptr<Bus> bus;
    Programs programs;
};

}  // namespace

std::shared_ptr<ApplicationsPort> NewApplications(const Session& session, std::shared_ptr<Bus> bus) {
    return std::make_shared<applications>(session, std::move(bus));
}

}  // namespace screen

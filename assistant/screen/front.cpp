/*
 * Brings an application to the front and tells whether it got there. BringForward settles on a
 * process id, returns early if the application is already in front, and otherwise raises it
 * gently, waits briefly, then insists and waits longer. inFront judges each of these steps by
 * looking at the desktop, not at what the raising calls answered. An empty front outside macOS
 * takes a path of its own.
 */
#include "assistant/screen/front.h"

#include <algorithm>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/names.h"

namespace screen {
namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;

constexpr auto raiseLimit = 400ms;  // then we insist
constexpr auto frontLimit = 2s;
constexpr auto frontPoll = 100ms;

bool inFront(Computer& computer, std::string_view name, int pid) {
    const auto front = Frontmost(*computer.Ports.Applications);
    if (front.Name.empty()) return true;
    const int frontPID = computer.Driver.FrontPID();
    // Process ids decide when both are known, which keeps two programs of one name apart.
    // Otherwise any fit between the names is enough.
    return pid > 0 && frontPID > 0 ? pid == frontPID : FitOf(front.Name, name) != NameFit::None;
}

// Outcomes are let go: only what is then in front counts.
void insist(base::Context& ctx, Computer& computer, std::string_view name, int pid) {
    if (pid > 0) {
        (void)computer.Driver.Activate(ctx, pid);
        return;
    }
    if (computer.Driver.ActivateNamed(ctx, name)) return;
    // Elsewhere, opening a program that runs starts a second copy of it.
    if (computer.Ports.System == System::Mac)
        (void)computer.Ports.Applications->Open(ctx, OpenBy::Name, std::string(name), Opening::InFront);
}

// Under X11 it is an everyday thing that no window has the focus, and keys are then lost without an error.
bool takeEmptyFront(base::Context& ctx, Computer& computer, int pid) {
    auto& applications = *computer.Ports.Applications;
    if (computer.Ports.System == System::Mac) return true;
    // If this process cannot be raised, it is enough that some application has the focus. If it
    // can, only that very process counts, for up to two seconds.
    if (pid < 1 || !applications.Raise(pid)) return applications.FrontPID() != 0;
    base::Context limited(ctx, frontLimit);
    while (applications.FrontPID() != pid)
        if (!limited.Sleep(frontPoll)) return false;
    return true;
}

}  // namespace

std::string FrontName(Computer& computer) {
    const auto front = Frontmost(*computer.Ports.Applications);
    return front.Name.empty() ? "no application" : front.Name;
}

std::string FrontWindow(Computer& computer) {
    const int pid = computer.Driver.FrontPID();
    const auto windows = computer.Ports.Display->Windows().value_or(std::vector<Window>{});
    auto found = std::ranges::find_if(windows, &Window::Active);
    // Without a window marked active, the first listed one of the front process is taken.
    if (found == windows.end() && pid > 0) found = std::ranges::find(windows, pid, &Window::OwnerPID);
    return found == windows.end() ? "" : WindowName(*found);
}

bool BringForward(base::Context& ctx, Computer& computer, std::string_view name, int pid) {
    auto& applications = *computer.Ports.Applications;
    // An id that is missing or whose process has ended is looked up afresh by name.
    if (pid < 1 || !applications.Alive(pid)) pid = computer.Driver.Resolve(name).value_or(AXApp{}).PID;
    // This must come before inFront, which says yes when the front has no name and would hide that
    // nothing has the focus.
    if (Frontmost(applications).Name.empty()) return takeEmptyFront(ctx, computer, pid);
    if (inFront(computer, name, pid)) return true;

    if (pid < 1 || !applications.Raise(pid)) RaiseApp(applications, name);
    if (WaitFront(ctx, computer, name, pid, raiseLimit)) return true;
    // A task that has ended must not go on to pull an application in front of the person.
    if (ctx.Cancelled()) return false;
    insist(ctx, computer, name, pid);
    return WaitFront(ctx, computer, name, pid, frontLimit);
}

bool WaitFront(base::Context& ctx, Computer& computer, std::string_view name, int pid, Clock::duration limit) {
    const auto deadline = Clock::now() + limit;
    // The look comes before the deadline is checked, so an application already in front is found
    // even with no time left. With 400 ms and a pause of 100 ms there are about five looks.
    while (!inFront(computer, name, pid))
        if (Clock::now() > deadline || !ctx.Sleep(frontPoll)) return false;
    return true;
}

}  // namespace screen

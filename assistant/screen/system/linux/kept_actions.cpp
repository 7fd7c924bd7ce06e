/*
 * Holds on to the connections of actions for as long as a dialog is open that was not there
 * before. Keep notes a program's dialogs ahead of each action and uses the same reading to drop
 * that program's finished ones. What is left at destruction passes to a helper process.
 */
#include "assistant/screen/system/linux/kept_actions.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/system/linux/accessible.h"
#include "base/process/process.h"

namespace screen {
namespace {

// One limit for all programs together.
constexpr std::chrono::milliseconds farewell{500};

// Needs a connection over a socket, which goes on owning the descriptor.
int descriptorOf(GDBusConnection* connection) {
    return g_socket_get_fd(
        g_socket_connection_get_socket(G_SOCKET_CONNECTION(g_dbus_connection_get_stream(connection))));
}

}  // namespace

KeptActions::~KeptActions() {
    base::Context ending, ctx(ending, farewell);
    for (const auto& each : actions) {
        // A program that doesn't answer counts as having its dialog open. The helper inherits the
        // socket and ends with the program.
        const auto dialogs = openDialogs(ctx, each.Name);
        if (dialogs && each.IsOver(*dialogs)) continue;
        // It only has to hold the connection. If it can't be started, nothing else is left to try.
        (void)base::StartDetached({.Arguments = {"tail", fmt::format("--pid={}", each.PID), "-f", "/dev/null"},
                                   .Descriptors = {descriptorOf(each.Connection.get())}});
    }
}

bool KeptActions::action::IsOver(const std::set<std::string>& dialogs) const {
    // Before {a}, now {a, b}: not over. Now {a} or none: over. The comparison needs sorted ranges,
    // which sets are.
    return g_dbus_connection_is_closed(Connection.get()) || std::ranges::includes(DialogsBefore, dialogs);
}

bool KeptActions::Keep(base::Context& ctx, const std::string& name, int pid, BusConnection ofAction) {
    // Read ahead of the lock, as it may take a while.
    auto dialogs = openDialogs(ctx, name);
    if (!dialogs) return false;
    std::vector<action> over;  // these close after the lock
    std::lock_guard lock(mutex);
    const auto stays = [&](const action& each) {
        // Only this program's dialogs were read, so others' actions go only once closed.
        return each.Name == name ? !each.IsOver(*dialogs) : !g_dbus_connection_is_closed(each.Connection.get());
    };
    const auto ended = std::ranges::stable_partition(actions, stays);
    over.assign(std::move_iterator(ended.begin()), std::move_iterator(ended.end()));
    actions.erase(ended.begin(), ended.end());
    actions.push_back({name, pid, std::move(ofAction), *std::move(dialogs)});
    return true;
}

// None when the program does not answer.
std::optional<std::set<std::string>> KeptActions::openDialogs(base::Context& ctx, const std::string& name) {
    Calls calls(ctx, *bus);
    const auto windows = calls.AskNow({name, RootPath}, "Accessible.GetChildren");
    // One silent window voids the whole answer, since a partial set would make open dialogs look
    // closed.
    std::optional<std::set<std::string>> open(std::in_place);
    for (std::size_t i = 0; i < windows.Size(); i++)
        if (const auto window = windows[i].Address())
            calls.Ask(*window, "Accessible.GetState", nullptr, [&, path = window->Path](const Reply& reply) {
                const auto states = StatesOf(reply);
                if (reply.Code == AXCode::NoAnswer) open.reset();
                if (open && states.Has(ATSPI_STATE_MODAL) && states.Has(ATSPI_STATE_SHOWING))
                    open->insert(path);
            });
    calls.Run();
    return windows.Code == AXCode::NoAnswer ? std::nullopt : open;
}

}  // namespace screen

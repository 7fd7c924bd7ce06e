/*
 * Reads an application's controls, or the whole text of one element. Both calls that take a name
 * check the permission to view first, then resolve the name, read under the application's lock,
 * and record the reading only when it succeeded. ReadApp checks no permission, so its caller must
 * have done so.
 */
#include "assistant/screen/apps/read.h"

#include <fmt/format.h>

#include "assistant/screen/access/resolve.h"
#include "assistant/screen/apps/apps.h"

namespace screen {

base::Result<AXSnapshot> ReadApp(base::Context& ctx, Computer& computer, const AXApp& app,
                                 const AXQuery& query) {
    const auto held = TRY(computer.AppLocks.Take(ctx, app.PID));
    auto snapshot = TRY(computer.Driver.Snapshot(ctx, app, query));
    // Asked while the lock is still held, right after the snapshot.
    snapshot.Front = computer.Driver.FrontPID() == app.PID;
    return snapshot;
}

base::Result<std::string> AppText(base::Context& ctx, Controller& control, std::string_view name, int element) {
    TRY(control.AllowView());
    auto& computer = control.Computer;
    const auto app = TRY(ResolveApp(computer.Probes, computer.Driver, name));
    // The lock goes by process ID, so the name has to be resolved first.
    const auto held = TRY(computer.AppLocks.Take(ctx, app.PID));
    auto text = TRY(computer.Driver.WholeText(ctx, app, element));
    control.RecordInBackground({.Kind = "inspect", .Detail = fmt::format("read a text in {}", app.Name)});
    return text;
}

base::Result<std::string> AppSnapshot(base::Context& ctx, Controller& control, std::string_view name,
                                      const AXQuery& query, const AXView& view) {
    TRY(control.AllowView());
    auto& computer = control.Computer;
    const auto app = TRY(ResolveApp(computer.Probes, computer.Driver, name));
    const auto snapshot = TRY(ReadApp(ctx, computer, app, query));
    control.RecordInBackground({.Kind = "inspect", .Detail = fmt::format("read {}'s controls", app.Name)});
    return FormatSnapshot(view, snapshot);
}

}  // namespace screen

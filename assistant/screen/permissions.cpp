/*
 * Keeps the last probe of the permissions for a short while and leads the person to the switch of
 * one. Open finds the permission through List, has the system ask if it is not granted, then shows
 * its settings pane or, where there is none, probes again to see whether the request was enough.
 */
#include "assistant/screen/permissions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace screen {

std::optional<Access> FindPermission(const std::vector<Access>& permissions, std::string_view id) {
    const auto found = std::ranges::find(permissions, text::Trim(id), &Access::ID);
    if (found == permissions.end()) return std::nullopt;
    return *found;
}

std::vector<Access> Permissions::List(base::Context& ctx) {
    std::lock_guard lock(mutex);
    // An empty readAt forces a probe, and so does a keepFor of 0, as no age is below it.
    if (readAt && Clock::now() - *readAt < keepFor) return known;
    known = probes.ProbeAccess(ctx);
    // A probe that was cut short may have found less than there is.
    readAt = ctx.Cancelled() ? std::nullopt : std::optional(Clock::now());
    return known;
}

void Permissions::Forget() {
    std::lock_guard lock(mutex);
    readAt.reset();
}

base::Result<> Permissions::Open(base::Context& ctx, std::string_view id) {
    const auto access = FindPermission(List(ctx), id);
    if (!access) return base::Error("this computer has no permission " + text::Quote(id));
    if (!access->Granted()) probes.RequestAccess(access->ID);
    if (!access->SettingsURL.empty()) {
        const auto opened = probes.OpenSettingsPane(access->SettingsURL);
        // Dropped even if the pane failed to open, because the request before it may have changed
        // the state.
        Forget();
        return opened;
    }

    // Without this, List could answer with what it knew before the request.
    Forget();
    const auto now = FindPermission(List(ctx), id).value_or(*access);
    Forget();
    if (now.Granted()) return {};
    return base::Error(fmt::format("{} has no settings to open here: {}", now.Name, now.Detail));
}

}  // namespace screen

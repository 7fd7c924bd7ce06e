/*
 * Hands the person's update choices to the updater, when there is one, and then replies through
 * UpdateStatus, so the page sees the effect of its request at once. Without an updater the status
 * is put together from the settings, the running chats and the build's constants, and only the
 * automatic choice can be changed.
 */
#include "desktop/ui/updates/updates.h"

#include "config/services.h"
#include "config/version.h"
#include "desktop/updater/updater.h"

namespace ui {
namespace {

constexpr BodyOptions small{.Limit = 4096};

struct installRequest {
    bool Force = false;
};
constexpr auto JsonFields(const installRequest&) {
    return json::Fields{json::Field("force", &installRequest::Force)};
}

// Optional, so that a missing or null value can be told from false and refused.
struct autoRequest {
    std::optional<bool> Enabled;
};
constexpr auto JsonFields(const autoRequest&) {
    return json::Fields{json::Field("enabled", &autoRequest::Enabled)};
}

}  // namespace

base::Result<> Updates::UpdateStatus(Call& call) {
    call.Writer.Headers().Set("Cache-Control", "no-store");
    if (updater) return call.Answer(updater->Status());
    // If the settings cannot be read, the default for AutoInstall is shown instead of an error.
    return call.Answer(updater::Status{
        .CurrentVersion = config::Version(),
        .State = std::string(updater::state::Development),
        .AutoInstall = store.Settings().value_or(store::Settings{}).AutoUpdateEnabled,
        .RunningTasks = static_cast<int>(runs.IDs().size()),
        .ReleaseURL = std::string(config::DownloadUrl),
        .Platform = std::string(config::ShippedSystem),
    });
}

base::Result<> Updates::UpdateCheck(Call& call) {
    if (updater) updater->CheckNow();
    return UpdateStatus(call);
}

base::Result<> Updates::UpdateInstall(Call& call) {
    // No body at all means an install when idle. A Transfer-Encoding counts as a body even if Body
    // is empty, so it is parsed and may be refused.
    const bool hasBody = !call.Request.Body.empty() || !call.Request.Headers.Get("Transfer-Encoding").empty();
    const auto asked = hasBody ? call.Body<installRequest>(small) : installRequest{};
    if (!asked) return Refusal(400, "invalid request body");
    if (updater) updater->RequestInstall(asked->Force ? updater::Install::Now : updater::Install::WhenIdle);
    return UpdateStatus(call);
}

base::Result<> Updates::UpdateLater(Call& call) {
    if (updater) updater->Later();
    return UpdateStatus(call);
}

base::Result<> Updates::UpdateAuto(Call& call) {
    const auto asked = call.Body<autoRequest>(small);
    if (!asked || !asked->Enabled) return Refusal(400, "enabled is required");
    // With an updater the choice goes through it, otherwise straight to the store. A failure
    // returns from TRY before any status is sent.
    if (updater)
        TRY(updater->SetAutoInstall(*asked->Enabled));
    else
        TRY(store.ChangeSettings({.AutoUpdateEnabled = asked->Enabled}));
    return UpdateStatus(call);
}

void Updates::AutoInstallChanged(bool enabled) {
    if (updater) updater->AutoInstallChanged(enabled);
}

void Updates::ChannelChanged() {
    if (updater) updater->ChannelChanged();
}

}  // namespace ui

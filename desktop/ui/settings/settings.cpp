/*
 * Saves changes to the settings and passes them on to the parts that act on them. Saving and
 * setting the engine's workspace happen under one lock, so that two changes at once can't leave
 * the engine with the older id. The updater's callbacks come after the save and outside the lock,
 * and only for a value that differs from the one before.
 */
#include "desktop/ui/settings/settings.h"

#include "base/text.h"
#include "identity/workspace.h"
#include "internal/updatecheck/updatecheck.h"

namespace ui {
namespace {

using updatecheck::NormalizeChannel;

store::SettingsChange normalised(store::SettingsChange change) {
    // These three are cleared by a request that leaves them out.
    change.SelectedModel = change.SelectedModel.value_or("");
    change.LastHomeView = change.LastHomeView.value_or("");
    change.AutoUpdateEnabled = change.AutoUpdateEnabled.value_or(false);

    // A blank value trims to an empty string and still counts as set, which ends the selection. An
    // absent one stays absent.
    for (auto* value : {&change.CloudWorkspaceID, &change.CloudWorkspaceName})
        if (*value) *value = std::string(text::Trim(**value));
    if (change.UpdateChannel) change.UpdateChannel = NormalizeChannel(*change.UpdateChannel);
    return change;
}

}  // namespace

base::Result<> Settings::SelectWorkspace(const std::string& id, const std::string& name) {
    std::lock_guard lock(changing);
    TRY(store.ChangeSettings({.CloudWorkspaceID = id, .CloudWorkspaceName = name}));
    identity::SetCloudWorkspaceID(id);
    return {};
}

base::Result<> Settings::GetSettings(Call& call) {
    return call.Answer(SettingsResponse{TRY(store.Settings(), "failed to load settings")});
}

base::Result<> Settings::ChangeSettings(Call& call) {
    // Taken before the old settings are read, so that no other change falls between `old` and
    // `saved` and is mistaken for this one's.
    std::unique_lock lock(changing);
    const auto old = TRY(store.Settings(), "failed to load settings");
    const auto change = normalised(TRY(call.Body<store::SettingsChange>(), "invalid request body"));
    const auto saved = TRY(store.ChangeSettings(change), "failed to save settings");
    if (saved.CloudWorkspaceID != old.CloudWorkspaceID) identity::SetCloudWorkspaceID(saved.CloudWorkspaceID);
    // The mutex isn't recursive: a callback that changed the settings again would deadlock if it
    // were still held.
    lock.unlock();

    if (saved.AutoUpdateEnabled != old.AutoUpdateEnabled) options.AutoInstallChanged(saved.AutoUpdateEnabled);
    // Both sides are normalised, so another spelling of the same channel, such as " BETA " for
    // "beta", is no change.
    if (NormalizeChannel(saved.UpdateChannel) != NormalizeChannel(old.UpdateChannel)) options.ChannelChanged();
    return call.Answer(SettingsResponse{saved});
}

}  // namespace ui

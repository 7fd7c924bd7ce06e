// The application's settings as the page reads and changes them.
#pragma once
#include <mutex>

#include "desktop/store/store.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct SettingsResponse {
    store::Settings Settings;
};
constexpr auto JsonFields(const SettingsResponse&) {
    return json::Fields{json::Field("settings", &SettingsResponse::Settings)};
}

// For the updater; each is called once the change is saved.
struct SettingsOptions {
    std::function<void(bool on)> AutoInstallChanged = [](bool) {};
    std::function<void()> ChannelChanged = [] {};
};

// Safe to use from several threads.
class Settings {
public:
    explicit Settings(store::Store& store, SettingsOptions options = {})
        : store(store), options(std::move(options)) {}

    // Here and for the engine, which learns of it only when it is saved. An empty id ends the selection.
    base::Result<> SelectWorkspace(const std::string& id, const std::string& name);

    base::Result<> GetSettings(Call& call);
    base::Result<> ChangeSettings(Call& call);

private:
    store::Store& store;
    const SettingsOptions options;
    std::mutex changing;  // the engine's workspace has to be the one that was saved last
};

}  // namespace ui

/*
 * Reads and changes the settings, the stored user and the identity of the installation. Helpers
 * take a Connection, so that several of them can share one write, and the Store methods wrap them
 * in a read or write. SetUpInstallation first fills in a device id and then imports an old
 * config.json once; a failure there does not keep the database from being used.
 */
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/support_folder.h"
#include "desktop/store/transactions.h"

namespace store {
namespace {

// Read may be a lambda over the row or a member such as &Row::Flag. The columns go into the SQL as
// they are, so they must be constants, and a table without a row is an error.
template <typename Read>
auto setting(Connection& db, std::string_view columns, Read read, std::string_view step) {
    return db.One("SELECT " + std::string(columns) + " FROM settings", {}, read, step,
                  base::Error("there are no settings").Wrap(step));
}

// The text is put after SET unchanged, so it can also bring its own WHERE, as SetUpInstallation
// does for the device id.
base::Result<> set(Connection& db, std::string_view assignments, const sql::Values& values,
                   std::string_view step) {
    TRY(db.Run("UPDATE settings SET " + std::string(assignments), values), step);
    return {};
}

base::Result<Settings> getSettings(Connection& db) {
    const auto read = [](Row& row) {
        // The braces read the columns from left to right. A new setting must take the same place
        // in the struct, here and in the SELECT.
        return Settings{row.Text(), row.Text(), row.Integer(), row.Flag(), row.Text(), row.Text(), row.Text()};
    };
    // An empty view reads as "agent", but any other stored text comes through unchanged, such as
    // the "chat" that migrations write.
    return setting(db,
                   "selected_model, IIF(last_home_view = '', 'agent', last_home_view), onboarding_version, "
                   "auto_update_enabled, cloud_workspace_id, cloud_workspace_name, update_channel",
                   read, "get settings");
}

// Takes a copy, as it tidies the texts before saving. A member that is not set leaves its column
// alone through COALESCE; an empty text does count as set and overwrites.
base::Result<> changeSettings(Connection& db, SettingsChange change) {
    // Whatever is not "console" becomes "agent": " Console " is saved as "console", and "chat" as
    // "agent".
    if (auto& view = change.LastHomeView)
        view = text::Lower(text::Trim(*view)) == "console" ? "console" : "agent";
    // An empty channel is kept as a value of its own. Any name other than "beta" turns into
    // "stable".
    if (auto& channel = change.UpdateChannel) {
        channel = text::Lower(text::Trim(*channel));
        if (channel != "" && channel != "beta") channel = "stable";
    }
    // The values are bound by position, so both lists must keep the same order.
    return set(db,
               "selected_model = COALESCE(?, selected_model), last_home_view = COALESCE(?, last_home_view), "
               "onboarding_version = COALESCE(?, onboarding_version), "
               "auto_update_enabled = COALESCE(?, auto_update_enabled), "
               "cloud_workspace_id = COALESCE(?, cloud_workspace_id), "
               "cloud_workspace_name = COALESCE(?, cloud_workspace_name), "
               "update_channel = COALESCE(?, update_channel)",
               {change.SelectedModel, change.LastHomeView, change.OnboardingVersion, change.AutoUpdateEnabled,
                change.CloudWorkspaceID, change.CloudWorkspaceName, change.UpdateChannel},
               "set settings");
}

struct legacyData {
    std::string ID;
    bool FirstTimeRun = false;
};
constexpr auto JsonFields(const legacyData&) {
    return json::Fields{json::Field("id", &legacyData::ID),
                        json::Field("first-time-run", &legacyData::FirstTimeRun)};
}

base::Result<> importLegacy(Connection& db, const legacyData& legacy) {
    if (!legacy.ID.empty()) {
        // Has no WHERE, so the old id replaces the one that SetUpInstallation has just filled in.
        TRY(set(db, "device_id = ?", {legacy.ID}, "set device id"), "migrate device ID");
        base::log::Info("migrated device ID from config.json");
    }
    // The flag is stored as it is: true in the file means that the first run is done.
    TRY(set(db, "has_completed_first_run = ?", {legacy.FirstTimeRun}, "migrate first time run"));
    if (legacy.FirstTimeRun) {
        // Passing the view through changeSettings tidies it as well, so a stored "chat" becomes
        // "agent" here.
        const auto view = TRY(getSettings(db), "read settings for onboarding migration").LastHomeView;
        TRY(changeSettings(db, {.LastHomeView = view, .OnboardingVersion = 1}),
            "migrate onboarding completion");
    }
    base::log::Info("migrated first run status from config.json", {{"hasCompleted", legacy.FirstTimeRun}});
    base::log::Info("successfully migrated settings from config.json");
    return {};
}

base::Result<> migrateFromConfig(Connection& db) {
    // Set at the end of the first pass that gets through, so later starts do not import again over
    // newer settings.
    if (TRY(setting(db, "config_migrated", &Row::Flag, "get config migrated"))) return {};
    // A missing file or one that is not valid JSON still counts as done. Any other error in
    // reading it returns before the flag is set, and the next start tries again.
    if (const auto text = files::ReadRegular(files::Join(config::SupportFolder(), "config.json"))) {
        if (const auto legacy = json::Read<legacyData>(*text))
            TRY(importLegacy(db, *legacy));
        else
            base::log::Warn("failed to parse legacy config.json", {{"error", legacy.error()}});
    } else if (!text.error().Is(base::ErrNotExist)) {
        return text.error().Wrap("read legacy config");
    }
    return set(db, "config_migrated = 1", {}, "set config migrated");
}

}  // namespace

void SetUpInstallation(sql::Database& database) {
    (void)database.Write([](Connection& db) {
        // The condition limits this to an installation without an id, so later starts change
        // nothing although they make a new one each time.
        return set(db, "device_id = ? WHERE device_id = ''", {NewOrderedUuid()}, "set device id");
    });
    if (const auto imported = database.Write(migrateFromConfig); !imported)
        base::log::Warn("failed to migrate from config.json", {{"error", imported.error()}});
}

base::Result<std::string> Store::ID() {
    return read<std::string>(
        [](Connection& db) { return setting(db, "device_id", &Row::Text, "get device id"); });
}

base::Result<bool> Store::HasCompletedFirstRun() {
    return read<bool>([](Connection& db) {
        return setting(db, "has_completed_first_run", &Row::Flag, "get has completed first run");
    });
}

base::Result<> Store::SetHasCompletedFirstRun(bool completed) {
    return write<void>([&](Connection& db) {
        return set(db, "has_completed_first_run = ?", {completed}, "set has completed first run");
    });
}

base::Result<Settings> Store::Settings() {
    TRY(ensureDB(), "load settings");
    return read<store::Settings>(getSettings);
}

// Sets every member, so empty texts overwrite what was stored. ChangeSettings is the way to change
// just some.
base::Result<> Store::SetSettings(const store::Settings& all) {
    TRY(ChangeSettings({all.SelectedModel, all.LastHomeView, all.OnboardingVersion, all.AutoUpdateEnabled,
                        all.CloudWorkspaceID, all.CloudWorkspaceName, all.UpdateChannel}));
    return {};
}

base::Result<Settings> Store::ChangeSettings(const SettingsChange& change) {
    return write<store::Settings>([&](Connection& db) -> base::Result<store::Settings> {
        TRY(changeSettings(db, change));
        // Read back within the same write, so the caller gets the tidied values and not the ones
        // it passed in.
        return getSettings(db);
    });
}

base::Result<WindowSize> Store::WindowSize() {
    return read<store::WindowSize>([](Connection& db) {
        const auto size = [](Row& row) { return store::WindowSize{row.Integer(), row.Integer()}; };
        return setting(db, "window_width, window_height", size, "get window size");
    });
}

base::Result<> Store::SetWindowSize(store::WindowSize size) {
    return write<void>([&](Connection& db) {
        return set(db, "window_width = ?, window_height = ?", {size.Width, size.Height}, "set window size");
    });
}

base::Result<> Store::SetUser(const User& user) {
    return write<void>([&](Connection& db) -> base::Result<> {
        // Clearing the table first leaves one user at most. Both statements share a write, so that
        // the old user does not go without the new one arriving.
        TRY(db.Run("DELETE FROM users"), "before set: clear user");
        TRY(db.Run("INSERT INTO users (name, email, plan, cached_at) VALUES (?, ?, ?, ?)",
                   {user.Name, user.Email, user.Plan, base::Time::Now().Local()}),
            "set user");
        return {};
    });
}

base::Result<> Store::ClearUser() {
    return write<void>([](Connection& db) -> base::Result<> {
        TRY(db.Run("DELETE FROM users"), "clear user");
        return {};
    });
}

base::Result<CloudStatus> Store::CloudStatus() {
    // The answer comes from the environment alone, yet the call fails when the database cannot be
    // opened.
    TRY(ensureDB());
    const bool off = config::NoCloud();
    return store::CloudStatus{.Disabled = off, .Reason = off ? "env" : "none"};
}

// An error from CloudStatus is passed on, so a failure does not read as "not disabled".
base::Result<bool> Store::CloudDisabled() { return TRY(CloudStatus()).Disabled; }

}  // namespace store

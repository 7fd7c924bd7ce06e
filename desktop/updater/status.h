// What the page is told about updates.
#pragma once
#include <optional>
#include <string>

#include "internal/wenloconfig/wenloconfig.h"

namespace updater {

namespace state {
// Updater keeps its state as a view of one of these texts, without a copy, so a state must be a
// constant that lives as long as the program. The same text goes to the page.
inline constexpr std::string_view Idle = "idle";
// Updater::Status reports this whenever updates are disabled, even before Start has run.
inline constexpr std::string_view Development = "development";  // updates are off
inline constexpr std::string_view Checking = "checking";
inline constexpr std::string_view UpToDate = "up-to-date";
inline constexpr std::string_view Available = "available";
inline constexpr std::string_view Downloading = "downloading";
inline constexpr std::string_view Ready = "ready";
inline constexpr std::string_view Installing = "installing";
inline constexpr std::string_view Failed = "failed";
}  // namespace state

struct Progress {
    std::int64_t Done = 0, Total = 0;  // bytes; the total is 0 when the server names none
    int Percent = 0;
};
constexpr auto JsonFields(const Progress&) {
    return json::Fields{
        json::Field("done", &Progress::Done),
        json::Field("total", &Progress::Total),
        json::Field("percent", &Progress::Percent),
    };
}

// The part of a release that the page gets; the archive's address and digest stay behind.
struct LatestRelease {
    std::string Version, Notes, PublishedAt;
};
constexpr auto JsonFields(const LatestRelease&) {
    return json::Fields{
        json::Field("version", &LatestRelease::Version),
        json::Field("notes", &LatestRelease::Notes, json::WhenSet),
        json::Field("publishedAt", &LatestRelease::PublishedAt, json::WhenSet),
    };
}

// A snapshot that Updater::Status fills. It owns its strings, so it can be used after the lock is
// released.
struct Status {
    std::string CurrentVersion;
    std::string State;
    std::optional<LatestRelease> Latest;
    // Set only in the state Downloading. The type is written with its namespace because the member
    // has the same name.
    std::optional<updater::Progress> Progress;
    std::string Error;
    std::optional<base::Time> CheckedAt;
    bool AutoInstall = false;
    // Says only that the application runs from a bundle, not that an update is ready.
    bool CanInstall = false;
    // True from RequestInstall on; Later takes it back.
    bool InstallRequested = false;
    int RunningTasks = 0;
    std::optional<base::Time> RestartAt;
    // Left out once the moment has passed.
    std::optional<base::Time> LaterUntil;
    // The latest release's own page if it names one, otherwise the general download address.
    std::string ReleaseURL;
    std::string Platform;
    std::string Channel;
    // Empty while updates are disabled, whatever the options say.
    std::optional<wenloconfig::Requirement> Required;
};
constexpr auto JsonFields(const Status&) {
    return json::Fields{
        json::Field("currentVersion", &Status::CurrentVersion),
        json::Field("state", &Status::State),
        json::Field("latest", &Status::Latest, json::WhenSet),
        json::Field("progress", &Status::Progress, json::WhenSet),
        json::Field("error", &Status::Error, json::WhenSet),
        json::Field("checkedAt", &Status::CheckedAt, json::WhenSet),
        json::Field("autoInstall", &Status::AutoInstall),
        json::Field("canInstall", &Status::CanInstall),
        json::Field("installRequested", &Status::InstallRequested),
        json::Field("runningTasks", &Status::RunningTasks),
        json::Field("restartAt", &Status::RestartAt, json::WhenSet),
        json::Field("laterUntil", &Status::LaterUntil, json::WhenSet),
        json::Field("releaseUrl", &Status::ReleaseURL),
        json::Field("platform", &Status::Platform),
        json::Field("channel", &Status::Channel),
        json::Field("required", &Status::Required, json::WhenSet),
    };
}

}  // namespace updater

/*
 * Sends the process's log lines both to a file and to standard error, and starts a new file once
 * the old one is too large. The sink that Open installs holds `this`, so this object has to stay
 * alive while the sink is in use; the destructor replaces the configuration. Writing a line and
 * swapping the descriptor share one mutex.
 */
#include "desktop/cmd/app/log.h"

#include "base/log.h"
#include "base/process/console.h"
#include "config/application.h"
#include "desktop/logrotate/logrotate.h"
#include "desktop/supervisor/supervisor.h"

namespace app {

std::string AppLogPath() { return logrotate::LogPath("app.log"); }

Log::~Log() { base::log::Configure({}); }

base::Result<> Log::Open() {
    TRY(reopen(), "failed to create server log");
    base::log::Configure({
        .Level = config::ApplicationDebug() ? base::log::LevelDebug : base::log::LevelInfo,
        .Source = true,
        .Sink =
            [this](std::string_view line) {
                std::lock_guard lock(mutex);
                // There is nowhere left to tell of a failure.
                (void)base::Print(file.Number(), line);
                (void)base::Print(STDERR_FILENO, line);
            },
    });
    return {};
}

void Log::RotateOversized() {
    using namespace logrotate;
    RotateIfLarger(supervisor::LogPath(), SizeLimit, Way::Copy);
    // After a move the open descriptor still belongs to the renamed file, so app.log has to be
    // opened again.
    if (!RotateIfLarger(AppLogPath(), SizeLimit, Way::Move)) return;
    if (auto opened = reopen(); !opened)
        base::log::Warn("failed to create server log", {{"error", opened.error()}});
}

base::Result<> Log::reopen() {
    auto opened = TRY(logrotate::Open(AppLogPath()));
    // Locked only once the new file is open: a failure leaves the old descriptor in use, and the
    // warning about it can still take the mutex in the sink.
    std::lock_guard lock(mutex);
    file = std::move(opened);
    return {};
}

}  // namespace app

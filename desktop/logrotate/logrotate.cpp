/*
 * Opens logs for appending and rotates them through numbered copies. Rotation starts at the old
 * end, app-1.log to app-2.log and then app.log to app-1.log, so that a file has moved on before
 * its name is taken. The caller's Way applies to the last step alone, since the copies are plain
 * files to rename. Pruning follows and removes copies with higher numbers.
 */
#include "desktop/logrotate/logrotate.h"

#include <fmt/format.h>

#include <filesystem>

#include "base/log.h"
#include "base/text.h"
#include "config/home.h"

namespace logrotate {
namespace {

constexpr int copies = 2;

// The extension includes its dot: "logs/app.log" gives "logs/app".
std::string_view stemOf(std::string_view path) {
    return path.substr(0, path.size() - files::Extension(path).size());
}

std::string copyName(const std::string& path, int number) {
    return number == 0 ? path : fmt::format("{}-{}{}", stemOf(path), number, files::Extension(path));
}

base::Result<> copyAndEmpty(const std::string& from, const std::string& to) {
    std::error_code failed;
    // copy_file fails when the target exists, so shift removes that first.
    if (!std::filesystem::copy_file(from, to, failed))
        return base::Error::System("copy " + from, failed.value());
    if (::truncate(from.c_str(), 0) != 0) return base::Error::System("truncate " + from, errno);
    return {};
}

void shift(const std::string& newer, const std::string& older, Way way) {
    // A gap in the chain is no failure: without app-1.log, app-2.log stays as it is.
    if (!files::Exists(newer)) return;
    if (auto removed = files::Remove(older); !removed && !removed.error().Is(base::ErrNotExist))
        return base::log::Warn("Failed to remove older log", {{"older", older}, {"error", removed.error()}});
    if (auto done = way == Way::Move ? files::Rename(newer, older) : copyAndEmpty(newer, older); !done)
        base::log::Warn("Failed to rotate log", {{"older", older}, {"newer", newer}, {"error", done.error()}});
}

void prune(const std::string& path) {
    const std::string folder(files::Folder(path));
    const auto start = std::string(stemOf(files::Base(path))) + "-";
    const auto end = files::Extension(path);
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>{})) {
        const std::string_view name = entry.Name;
        if (entry.IsFolder || !name.starts_with(start) || !name.ends_with(end)) continue;
        // "app-7.log" gives "7", which is above 2, so the file goes. "app-x.log" gives "x", which
        // is no number, counts as 0 and stays.
        const auto number = name.substr(start.size(), name.size() - start.size() - end.size());
        if (text::Parse<std::int64_t>(number).value_or(0) <= copies) continue;
        const auto extra = files::Join(folder, name);
        if (auto removed = files::Remove(extra); !removed)
            base::log::Warn("Failed to remove an extra old log", {{"log", extra}, {"error", removed.error()}});
    }
}

}  // namespace

std::string LogPath(std::string_view name) {
    return files::Join(config::HomeFolder().value_or("/") + "/logs", name);
}

base::Result<base::Descriptor> Open(const std::string& path) {
    const std::string folder(files::Folder(path));
    // The folder above also holds the keys.
    TRY(files::MakeFolders(std::string(files::Folder(folder)), config::HomeFolderMode), "create log directory");
    // Comes second because it would otherwise make the folder above as well, without that folder's
    // own mode.
    TRY(files::MakeFolders(folder), "create log directory");
    // O_APPEND puts a write at the file's current end. Way::Copy relies on it: once the log is
    // emptied, the next line starts at byte 0 and not at the writer's old offset.
    base::Descriptor file(::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644));
    if (!file.IsOpen()) return base::Error::System("open log file: " + path, errno);
    return file;
}

void Rotate(const std::string& path, Way way) {
    // Without a current log, the older copies are neither shifted nor pruned.
    if (const auto info = files::Stat(path); !info && info.error().Is(base::ErrNotExist)) return;
    for (int number = copies; number > 0; number--)
        shift(copyName(path, number - 1), copyName(path, number), number == 1 ? way : Way::Move);
    prune(path);
}

bool RotateIfLarger(const std::string& path, std::uint64_t limit, Way way) {
    const auto info = files::Stat(path);
    // A log exactly at the limit stays, and so does one whose size cannot be read.
    if (!info || info->Size <= limit) return false;
    base::log::Info("rotating an oversized log", {{"file", path}, {"bytes", info->Size}});
    Rotate(path, way);
    return true;
}

}  // namespace logrotate

#include "assistant/run/run_work.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/files/folders.h"
#include "base/files/state_file.h"
#include "base/log.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr std::size_t maxArguments = 16 << 10;      // the content of a file may be among them
constexpr std::chrono::milliseconds clockStep{10};  // of the dates that a file system gives
constexpr std::size_t maxPutBack = 10000;           // the application may never be opened to take them

std::string realPath(const std::string& path, const std::string& workingDir = "/") {
    const auto whole = path.starts_with('/') ? files::Clean(path) : files::Join(workingDir, path);
    return files::Resolve(whole).value_or(whole);
}

void addLeft(std::vector<LeftFile>& list, const std::string& path) {
    const auto info = files::Stat(path);
    if (info) list.push_back({path, info->IsFolder ? base::Time::Now() : info->Modified, info->IsFolder});
}

}  // namespace

bool LeftFile::Is(const std::string& path, base::Time modified) const {
    return IsFolder ? path.starts_with(Path + "/") && modified <= Modified
                    : path == Path && modified == Modified;
}

void RunWork::Note(const Classification& call, const std::string& workingDir, base::Time began, bool done) {
    if (call.Risk == Risk::ReadOnly || call.Change == Classification::Change::TakenBack) return;
    action acted{.Began = began, .Ended = base::Time::Now()};
    std::vector<std::string> paths;
    for (const auto& path : call.Paths) paths.push_back(realPath(path, workingDir));

    std::lock_guard lock(mutex);
    if (call.PathsOnlyTighten) {
        acted.Names = std::move(paths);
        commands.push_back(std::move(acted));
    } else if (call.Network && paths.empty()) {
        acted.Arguments = text::CutBytes(json::Write(call.Shown), maxArguments);
        serverCalls.push_back(std::move(acted));
    } else if (done) {
        // One that failed has left its files alone. Often that was why: the person had just saved them.
        for (const auto& path : paths)
            // Only a move or copy makes a folder's files the run's: in a new folder others may be at work.
            if (call.Change != Classification::Change::Written || !files::IsFolder(path))
                addLeft(results, path);
    }
}

void RunWork::NoteCommand(base::Time began) {
    std::lock_guard lock(mutex);
    commands.push_back({.Began = began, .Ended = base::Time::Now()});
}

bool RunWork::Made(const std::string& path, base::Time modified) const {
    const auto real = realPath(path);
    std::lock_guard lock(mutex);
    const auto isLeft = [&](const LeftFile& left) { return left.Is(real, modified); };
    const auto isNamed = [&](const action& command) {
        return std::ranges::count(command.Names, real) > 0 && command.WasAtWork(modified);
    };
    return std::ranges::any_of(results, isLeft) || std::ranges::any_of(commands, isNamed);
}

bool RunWork::MayHaveChanged(const std::string& path, base::Time modified) const {
    std::lock_guard lock(mutex);
    const auto wasAtWork = [&](const action& acted) { return acted.WasAtWork(modified); };
    const auto wasTold = [&](const action& call) { return wasAtWork(call) && call.Tells(path); };
    return std::ranges::any_of(commands, wasAtWork) || std::ranges::any_of(serverCalls, wasTold);
}

bool RunWork::action::WasAtWork(base::Time time) const {
    return time + clockStep >= Began && time <= Ended + clockStep;
}

bool RunWork::action::Tells(const std::string& path) const {
    // Some want a note's title, or the whole folder.
    const auto name = files::Base(path), folder = files::Base(files::Folder(path));
    const auto title = name.substr(0, name.size() - files::Extension(name).size());
    const RE2 named(fmt::format(R"((^|\W)({}(\W|$)|{}/?"))", RE2::QuoteMeta(title), RE2::QuoteMeta(folder)));
    return RE2::PartialMatch(Arguments, named);
}

void NotePutBack(const std::vector<std::string>& paths) {
    if (paths.empty()) return;
    const auto note = [&]() -> base::Result<> {
        const auto file = TRY(config::PutBackFile.Path());
        TRY(files::ChangeState<std::vector<LeftFile>>(file, config::PutBackFile.Options(), [&](auto& noted) {
            for (const auto& path : paths) addLeft(noted, realPath(path));
            if (noted.size() > maxPutBack) noted.erase(noted.begin(), noted.end() - maxPutBack);
        }));
        return {};
    };
    if (const auto noted = note(); !noted)
        base::log::Warn("automations may not learn of an undo", {{"error", noted.error()}});
}

std::vector<LeftFile> TakePutBack() {
    const auto file = config::PutBackFile.Path();
    if (!file || !files::Exists(*file)) return {};
    const auto lock = base::FolderLock::TakeFor(*file);
    if (!lock) return {};
    auto noted = files::ReadStateLocked<std::vector<LeftFile>>(*file);
    (void)files::Remove(*file);  // read again, it only tells the same
    return noted.value_or(std::vector<LeftFile>());
}

}  // namespace assistant

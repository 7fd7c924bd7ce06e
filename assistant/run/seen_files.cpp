#include "assistant/run/seen_files.h"

#include <algorithm>
#include <ranges>

#include "assistant/run/file_states.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

std::string placeOf(const std::string& path, const std::string& workingDir) {
    const auto whole = path.starts_with('/') ? files::Clean(path) : files::Join(workingDir, path);
    return files::Resolve(whole).value_or(whole);
}

// A file keeps what it holds when it is moved.
std::vector<std::string> contentsOf(const Classification& call) {
    auto paths = call.Paths;
    if (call.Change == Classification::Change::Moved && !paths.empty()) paths.erase(paths.begin());
    return paths;
}

bool isWorkbook(const std::string& file) {
    static constexpr std::string_view extensions[] = {".xlsx", ".xlsm", ".xltx", ".xltm"};
    return text::IsOneOf(text::Lower(files::Extension(file)), extensions);
}

// "Read it again first" would be said for ever of a Word file.
bool canBeRead(const std::string& file) {
    static constexpr std::string_view shownByRead[] = {".pdf", ".png", ".jpg", ".jpeg", ".gif", ".webp"};
    const auto start = files::ReadStart(file, 4096).value_or("");
    return !start.contains('\0') || files::ContentType(start).starts_with("text/") || isWorkbook(file) ||
           text::IsOneOf(text::Lower(files::Extension(file)), shownByRead);
}

// An edit of a text finds its place by what stands there, or fails. That of a workbook names cells, and in them
// may now be a row that the person has added.
bool mayReplace(const Classification& call, const std::string& file) {
    return call.Risk == Risk::Destructive ||
           (isWorkbook(file) && call.Change == Classification::Change::Written);
}

}  // namespace

std::optional<SeenFiles::state> SeenFiles::stateOf(const std::string& file) {
    const auto info = ::files::Stat(file);
    if (!info || !info->IsRegular) return std::nullopt;
    return state{info->Size, info->Modified};
}

void SeenFiles::Recall(const CheckpointStore& checkpoints) {
    constexpr std::size_t most = 200;  // each is read
    std::lock_guard lock(mutex);
    if (std::exchange(recalled, true)) return;
    for (const auto& checkpoint : checkpoints.List()) {
        if (checkpoint.ChatID.empty() || checkpoints.IsOfAnotherChat(checkpoint)) continue;
        for (const auto& file : std::views::reverse(checkpoint.Files)) {
            const auto place = placeOf(file.Path, checkpoints.Workspace());
            auto now = file.By != left_by::Tool || files.contains(place) ? std::nullopt : stateOf(place);
            if (!now) continue;
            if (files.size() == most) return;
            now->Outdated = !checkpoint::Holds(place, file);
            files[place] = *now;
        }
    }
}

void SeenFiles::Note(const Classification& call, const std::string& workingDir) {
    if (call.PathsOnlyTighten || call.Change == Classification::Change::TakenBack) return;
    std::lock_guard lock(mutex);
    for (const auto& path : contentsOf(call)) {
        const auto place = placeOf(path, workingDir);
        const auto seen = files.find(place);
        const auto now = stateOf(place);
        if (!now)
            files.erase(place);
        else if (call.Risk == Risk::ReadOnly || seen == files.end() || !seen->second.Outdated)
            files[place] = *now;
    }
}

base::Result<> SeenFiles::CheckUnchanged(const Classification& call, const std::string& workingDir) {
    if (call.Risk == Risk::ReadOnly || call.PathsOnlyTighten ||
        call.Change == Classification::Change::TakenBack)
        return {};
    std::lock_guard lock(mutex);
    for (const auto& path : contentsOf(call)) {
        const auto place = placeOf(path, workingDir);
        const auto seen = files.find(place);
        const auto now = stateOf(place);
        if (seen == files.end() || !now || *now == seen->second) continue;
        seen->second.Outdated = true;
        if (mayReplace(call, place) && canBeRead(place))
            return base::Error(path +
                               " has changed since you last saw it, by the user or by a command. Read it "
                               "again first.");
    }
    return {};
}

bool SeenFiles::KnowsAll(const Classification& call, const std::string& workingDir) const {
    std::lock_guard lock(mutex);
    return !call.Paths.empty() && std::ranges::all_of(contentsOf(call), [&](const std::string& path) {
        const auto place = placeOf(path, workingDir);
        const auto seen = files.find(place);
        return seen != files.end() && stateOf(place) == seen->second;
    });
}

}  // namespace assistant

#include "assistant/run/checkpoints.h"

#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <functional>

#include "assistant/settings/agent_folders.h"
#include "base/files/confined.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant {
namespace {

const auto storeName = files::Join(config::FolderName, "checkpoints");
constexpr std::string_view recordName = "checkpoint.json";
constexpr std::size_t maxKept = 20, maxPrompt = 200;
constexpr std::uint64_t maxCopy = 8 << 20, maxRecord = 8 << 20, maxHashed = 64 << 20;

std::string hashBytes(std::string_view bytes) { return base::Hex(base::Sha256(bytes)).substr(0, 32); }

// Empty when the file can't be read. One too large to be held is known by its size and time.
std::string hashFile(const std::string& path) {
    const auto info = files::Stat(path);
    if (info && info->IsRegular && info->Size > maxHashed)
        return hashBytes(fmt::format("{} {}", info->Size, info->Modified.Text()));
    const auto content = files::ReadRegular(path, maxHashed);
    return content ? hashBytes(*content) : "";
}

std::string idAt(base::Time time) {
    return fmt::format("{}.{:03}", time.Utc().Format("%Y%m%d-%H%M%S"), time.UnixMillis() % 1000);
}

// Never a link, wherever it leads: pruning would delete the folders there.
base::Result<std::string> storeOf(const std::string& workspace) {
    auto folder = TRY(files::Confined(workspace, storeName));
    if (const auto info = files::LStat(folder); info && info->IsLink) return base::Error(folder + " is a link");
    return folder;
}

// Where the path really leads, counted from the workspace. None for what is never recorded or restored.
std::optional<std::string> keyOf(const std::string& workspace, const std::string& path) {
    const auto root = files::Resolve(workspace);
    const auto real = files::Resolve(path.starts_with('/') ? files::Clean(path) : files::Join(workspace, path));
    if (!root || !real) return std::nullopt;
    const auto prefix = *root == "/" ? *root : *root + "/";
    if (!real->starts_with(prefix)) return std::nullopt;
    auto key = real->substr(prefix.size());
    // A name that JSON can't hold would come back as another file's.
    if (key.empty() || key.starts_with("..") || key.starts_with(storeName) || !text::IsUtf8(key))
        return std::nullopt;
    return key;
}

// A record may have come with the folder: nothing in it is believed.
std::optional<std::string> targetOf(const std::string& workspace, const CheckpointFile& file) {
    if (file.Path.starts_with('/') || file.Path.contains('\0') || !keyOf(workspace, file.Path))
        return std::nullopt;
    return files::Join(workspace, file.Path);
}

base::Result<std::string> readFrom(const std::string& folder, std::string_view name, std::uint64_t limit) {
    return files::ReadRegular(TRY(files::Confined(folder, std::string(name))), limit);
}

base::Result<> writeInto(const std::string& folder, std::string_view name, std::string_view content) {
    return files::WriteAtomic(TRY(files::Confined(folder, std::string(name))), content, {.Mode = 0600});
}

base::Descriptor openFolder(const std::string& path) {
    return base::Descriptor(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// Its run holds the folder's lock, which the system releases when the run is killed.
bool isGoingOn(const std::string& checkpoint) {
    const auto folder = openFolder(checkpoint);
    return folder.IsOpen() && ::flock(folder.Number(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

// The folders of the store that hold our record, the oldest id first. Not those of runs that go on.
std::vector<Checkpoint> readAll(const std::string& workspace) {
    const auto store = storeOf(workspace);
    if (!store) return {};
    std::vector<Checkpoint> out;
    for (const auto& entry : files::List(*store).value_or(std::vector<files::Entry>{})) {
        const auto folder = files::Join(*store, entry.Name);
        if (!entry.IsFolder || isGoingOn(folder)) continue;
        auto found = json::Read<Checkpoint>(readFrom(folder, recordName, maxRecord).value_or(""));
        if (found && found->ID == entry.Name) out.push_back(*std::move(found));
    }
    return out;
}

bool changedSince(const CheckpointFile& file, const std::string& target) {
    if (!files::LStat(target)) return false;
    return file.AfterSHA.empty() || hashFile(target) != file.AfterSHA;
}

base::Result<> writeBack(const std::string& folder, const CheckpointFile& file, const std::string& target) {
    const auto content = TRY(readFrom(folder, file.Stored, maxCopy));
    if (!file.SHA.empty() && hashBytes(content) != file.SHA) return base::Error("the copy is damaged");
    mode_t mode = (file.Mode & 0777) != 0 ? file.Mode & 0777 : 0644;
    if (const auto there = files::Stat(target)) {
        if (!there->IsRegular) return base::Error("not a regular file");
        mode = there->Mode;
    }
    return files::WriteAtomic(target, content, {.Mode = mode});
}

std::vector<std::string> changedBy(const Classification& call, const std::string& workingDir) {
    if (call.Risk == Risk::ReadOnly || call.PathsOnlyTighten) return {};
    auto paths = call.Paths;
    for (auto& path : paths)
        if (!path.starts_with('/')) path = files::Join(workingDir, path);
    return paths;
}

void warnIfFailed(const base::Result<>& done, std::string_view path) {
    if (!done) base::log::Warn("checkpoint failed", {{"path", path}, {"error", done.error().Text()}});
}

}  // namespace

std::shared_ptr<CheckpointStore> NewCheckpointStore(const std::string& workspace) {
    const auto absolute = files::Absolute(workspace);
    if (text::Trim(workspace).empty() || !absolute) return nullptr;
    return std::make_shared<CheckpointStore>(*absolute);
}

void CheckpointStore::Begin(const std::string& runID, std::string_view prompt) {
    std::lock_guard lock(mutex);
    finishLocked();
    const auto now = base::Time::Now();
    current = Checkpoint{.ID = idAt(now),
                         .RunID = runID,
                         .Prompt = std::string(text::Trim(text::CutBytes(prompt, maxPrompt))),
                         .Created = now.Local()};
}

void CheckpointStore::Record(const Classification& call, const std::string& workingDir) {
    Record(changedBy(call, workingDir));
}

void CheckpointStore::NoteResult(const Classification& call, const std::string& workingDir) {
    std::lock_guard lock(mutex);
    if (!current) return;
    for (const auto& path : changedBy(call, workingDir)) {
        const auto key = keyOf(workspace, path);
        const auto file = std::ranges::find(current->Files, key, &CheckpointFile::Path);
        if (file != current->Files.end()) noteLocked(*file);
    }
}

void CheckpointStore::Record(const std::vector<std::string>& paths) {
    std::lock_guard lock(mutex);
    if (!current) return;
    const auto before = current->Files.size();
    for (const auto& path : paths) {
        const auto key = keyOf(workspace, path);
        // Also after a failure: a second try would keep what the run has already changed.
        if (key && touched.insert(*key).second) warnIfFailed(recordLocked(*key), *key);
    }
    // At once: a run that is killed can then be undone too.
    if (current->Files.size() > before) warnIfFailed(saveLocked(), current->ID);
}

base::Result<> CheckpointStore::recordLocked(const std::string& key) {
    const auto path = files::Join(workspace, key);
    CheckpointFile file{.Path = key};
    const auto info = files::Stat(path);
    if (!info && !info.error().Is(base::ErrNotExist)) return info.error();
    if (info && !info->IsRegular) return {};
    file.TooLarge = info && info->Size > maxCopy;
    if (info && !file.TooLarge) {
        const auto content = TRY(files::ReadRegular(path, maxCopy));
        file.SHA = hashBytes(content);
        file.Stored = file.SHA + std::string(files::Extension(key));
        file.Mode = info->Mode & 0777;
        TRY(writeInto(TRY(makeFolderLocked()), file.Stored, content));
    }
    current->Files.push_back(std::move(file));
    return {};
}

// Another run that began in the same millisecond keeps its own: this one's id moves on then.
base::Result<std::string> CheckpointStore::makeFolderLocked() {
    const auto store = TRY(storeOf(workspace));
    TRY(files::MakeFolders(store));
    KeepFromGit(store, "*\n");
    for (auto time = current->Created; !hasFolder; time = time + std::chrono::milliseconds(1)) {
        current->ID = idAt(time);
        const auto path = files::Join(store, current->ID);
        hasFolder = ::mkdir(path.c_str(), 0755) == 0;
        if (const int error = errno; !hasFolder && error != EEXIST)
            return base::Error::System("mkdir " + path, error);
        if (!hasFolder) continue;
        folder = openFolder(path);
        (void)::flock(folder.Number(), LOCK_EX);  // without it, the run is only listed before its end
    }
    return files::Confined(store, current->ID);
}

void CheckpointStore::Finish() {
    std::lock_guard lock(mutex);
    finishLocked();
}

void CheckpointStore::finishLocked() {
    if (!current) return;
    for (auto& file : current->Files) noteLocked(file);
    const auto saved = current->Files.empty() ? base::Result<>() : saveLocked();
    warnIfFailed(saved, current->ID);
    if (saved && !current->Files.empty())
        pruneLocked();
    else if (hasFolder)
        removeLocked(current->ID);
    current.reset();
    touched.clear();
    hasFolder = false;
    folder.Close();
}

// What the file holds by now is the run's work.
void CheckpointStore::noteLocked(CheckpointFile& file) const {
    if (const auto target = targetOf(workspace, file); target && !file.TooLarge)
        file.AfterSHA = hashFile(*target);
}

base::Result<> CheckpointStore::saveLocked() {
    const auto folder = TRY(makeFolderLocked());
    return writeInto(folder, recordName, json::Write(*current, {.Indent = 2}));
}

void CheckpointStore::pruneLocked() {
    auto others = readAll(workspace);
    // The new one stays, whatever the dates of the others claim.
    std::erase_if(others, [&](const Checkpoint& checkpoint) { return checkpoint.ID == current->ID; });
    for (std::size_t i = 0; i + maxKept <= others.size(); i++) removeLocked(others[i].ID);
}

void CheckpointStore::removeLocked(const std::string& id) {
    if (const auto store = storeOf(workspace)) warnIfFailed(files::RemoveAll(files::Join(*store, id)), id);
}

std::vector<Checkpoint> CheckpointStore::allLocked() const {
    auto all = readAll(workspace);
    // Else "undo that", said of this turn, would undo the one before.
    if (current && !current->Files.empty()) all.push_back(*current);
    std::ranges::reverse(all);
    std::ranges::stable_sort(all, std::greater(), &Checkpoint::Created);
    return all;
}

base::Result<Checkpoint> CheckpointStore::findLocked(std::string_view id) const {
    for (auto& checkpoint : allLocked())
        if (checkpoint.ID == id) return std::move(checkpoint);
    return base::Error("no checkpoint " + text::Quote(id));
}

std::vector<Checkpoint> CheckpointStore::List() const {
    std::lock_guard lock(mutex);
    return allLocked();
}

std::vector<std::string> CheckpointStore::Targets(std::string_view id) const {
    std::lock_guard lock(mutex);
    const auto checkpoint = findLocked(id).value_or(Checkpoint{});
    std::vector<std::string> out;
    for (const auto& file : checkpoint.Files)
        if (auto target = targetOf(workspace, file); target && !file.TooLarge)
            out.push_back(*std::move(target));
    return out;
}

base::Result<RestoreResult> CheckpointStore::Restore(std::string_view id, bool force) {
    std::lock_guard lock(mutex);
    const auto checkpoint = TRY(findLocked(id));
    const auto folder = files::Join(TRY(storeOf(workspace)), checkpoint.ID);
    RestoreResult out;
    for (const auto& file : checkpoint.Files) {
        const auto target = targetOf(workspace, file);
        if (!target || file.TooLarge || (!force && changedSince(file, *target))) {
            out.Skipped.push_back(file.Path);
            continue;
        }
        const bool created = file.Stored.empty();
        const auto done = created ? files::Remove(*target) : writeBack(folder, file, *target);
        if (!done && created && !files::LStat(*target)) continue;  // gone already
        warnIfFailed(done, file.Path);
        (!done ? out.Skipped : created ? out.Deleted : out.Restored).push_back(file.Path);
    }
    return out;
}

}  // namespace assistant

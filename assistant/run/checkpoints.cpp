#include "assistant/run/checkpoints.h"

#include <fmt/format.h>
#include <re2/re2.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <ranges>

#include "assistant/run/checkpoint_paths.h"
#include "assistant/settings/agent_folders.h"
#include "base/files/confined.h"
#include "base/files/folders.h"
#include "base/text.h"

namespace assistant {

using namespace checkpoint;

namespace {

constexpr std::string_view recordName = "checkpoint.json";
constexpr std::size_t maxKept = 20, maxPrompt = 200;
constexpr std::uint64_t maxRecord = 8 << 20;
constexpr std::chrono::milliseconds clockStep{10};  // of the dates that a file system gives

std::string idAt(base::Time time) {
    return fmt::format("{}.{:03}", time.Utc().Format("%Y%m%d-%H%M%S"), time.UnixMillis() % 1000);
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
    const auto store = StoreOf(workspace);
    if (!store) return {};
    std::vector<Checkpoint> out;
    for (const auto& entry : files::List(*store).value_or(std::vector<files::Entry>{})) {
        const auto folder = files::Join(*store, entry.Name);
        if (!entry.IsFolder || isGoingOn(folder)) continue;
        auto found = json::Read<Checkpoint>(ReadFrom(folder, recordName, maxRecord).value_or(""));
        if (found && found->ID == entry.Name) out.push_back(*std::move(found));
    }
    return out;
}

std::string inFolder(const std::string& folder, const std::string& path) {
    return path.starts_with('/') ? path : files::Join(folder, path);
}

// A copy from elsewhere is none: for an undo, its file was written like any other.
bool isTransfer(const Classification& call, const std::string& workspace, const std::string& workingDir) {
    if (call.Change != Classification::Change::Copied) return call.Change == Classification::Change::Moved;
    return !call.Sources.empty() && KeyOf(workspace, inFolder(workingDir, call.Sources[0]), FinalLink::Keep);
}

bool isCommand(const Classification& call) { return call.PathsOnlyTighten && call.Risk != Risk::ReadOnly; }

// What it makes of the run's files isn't to be undone with these.
bool bringsOthersWork(std::string command) {
    // A new branch is of this work. What only discards ("git checkout .") may have taken the person's with it.
    RE2::GlobalReplace(&command, R"(\b(checkout|switch)\s+-\w*[bBcC]\b|\bHEAD\S*)", "");
    static const RE2 brings(R"(\bgit(\s+-C\s+\S+|\s+-\S+)*\s+((pull|merge|rebase|cherry-pick|revert)\b|)"
                            R"((checkout|switch|reset)([ \t]+--?\w\S*)*[ \t]+(\w|-(\s|$))))");
    return RE2::PartialMatch(command, brings);
}

// None for a call that changes nothing, or notes that itself.
std::vector<std::string> changedBy(const Classification& call, const std::string& workingDir) {
    if (call.Risk == Risk::ReadOnly || call.Change == Classification::Change::TakenBack) return {};
    auto paths = call.Paths;
    if (call.Change == Classification::Change::Moved && !paths.empty()) paths.erase(paths.begin());
    for (auto& path : paths) path = inFolder(workingDir, path);
    return paths;
}

}  // namespace

std::shared_ptr<CheckpointStore> NewCheckpointStore(const std::string& workspace, const std::string& chatID) {
    const auto absolute = files::Absolute(workspace);
    if (text::Trim(workspace).empty() || !absolute) return nullptr;
    return std::make_shared<CheckpointStore>(*absolute, chatID);
}

void CheckpointStore::Begin(const std::string& runID, std::string_view prompt, bool unattended) {
    std::lock_guard lock(mutex);
    finishLocked();
    const auto now = base::Time::Now();
    current = Checkpoint{.ID = idAt(now),
                         .RunID = runID,
                         .ChatID = chatID,
                         .Prompt = std::string(text::Trim(text::CutBytes(prompt, maxPrompt))),
                         .Unattended = unattended,
                         .Created = now.Local()};
    worked.clear();
}

void CheckpointStore::Record(const Classification& call, const std::string& workingDir) {
    std::lock_guard lock(mutex);
    if (!current) return;
    if (isCommand(call)) commandBeginsLocked(bringsOthersWork(call.Scope));
    // The tools remove and replace a link itself. Only a copy and a command write to what it leads to.
    const bool follows = call.PathsOnlyTighten || call.Change == Classification::Change::Copied;
    const bool transfers = isTransfer(call, workspace, workingDir);
    for (const auto& path : changedBy(call, workingDir)) {
        const auto key = KeyOf(workspace, path, follows ? FinalLink::Follow : FinalLink::Keep);
        if (!key || (call.PathsOnlyTighten && !latestLocked(*key))) continue;
        if (!transfers) {
            recordLocked(*key);
            if (isCommand(call)) untouched.insert(*key);  // since this copy
            continue;
        }
        // What is moved or copied there needs no copy; what it replaces does, also where that is the run's own:
        // the steps before begin from it.
        newFolders[*key] = MissingFolder(workspace, *key);
        if (files::LStat(path)) recordLocked(*key, Wanted::Always);
    }
}

void CheckpointStore::NoteResult(const Classification& call, const std::string& workingDir, bool done) {
    std::lock_guard lock(mutex);
    if (!current) return;
    const auto paths = changedBy(call, workingDir);
    if (isCommand(call)) commandEndedLocked();
    if (!done || !isTransfer(call, workspace, workingDir)) {
        const bool isCopy = done && call.Change == Classification::Change::Copied && !call.Sources.empty();
        for (const auto& path : paths) {
            const auto info = files::Stat(path);
            // What a command has moved there is no work of the run, and may be the only one.
            if (call.PathsOnlyTighten && info && info->Modified + clockStep < commandBegan) continue;
            const auto key = KeyOf(workspace, path);
            // A call that fails has left its file alone. Often that was why: the person had just saved it.
            if (auto* file = key && !done && !isCommand(call) ? latestLocked(*key) : nullptr;
                file && !file->SHA.empty()) {
                if (file->AfterSHA.empty()) file->AfterSHA = file->SHA;
                continue;
            }
            if (key) noteLocked(*key);
            if (auto* file = key && isCopy ? latestLocked(*key) : nullptr)
                file->FromOutside = inFolder(workingDir, call.Sources[0]);
            if (ReadLink(path).empty()) continue;
            if (const auto link = KeyOf(workspace, path, FinalLink::Keep)) noteLocked(*link);
        }
        return;
    }
    const bool moved = call.Change == Classification::Change::Moved;
    const auto& sources = moved ? call.Paths : call.Sources;
    if (paths.empty() || sources.empty()) return;
    const auto from = KeyOf(workspace, inFolder(workingDir, sources[0]), FinalLink::Keep);
    const auto to = KeyOf(workspace, paths[0], FinalLink::Keep);
    if (!from || !to) return;
    CheckpointFile file{.Path = *to, .NewFolder = newFolders[*to]};
    (moved ? file.MovedFrom : file.CopiedFrom) = *from;
    noteStepLocked(std::move(file));
}

void CheckpointStore::HookBegins() {
    std::lock_guard lock(mutex);
    if (current) commandBeginsLocked();
}

void CheckpointStore::HookEnded() {
    std::lock_guard lock(mutex);
    if (current) commandEndedLocked();
}

// `npm run format` names none of the files that it changes.
void CheckpointStore::commandBeginsLocked(bool bringsOthersWork) {
    commandBegan = base::Time::Now();
    if (commands++ == 0) worked.emplace_back(commandBegan, commandBegan);
    if (bringsOthersWork) return;
    for (const auto& file : current->Files)
        if (latestLocked(file.Path) == &file && !file.TooLarge &&
            !ChangedSince(file, files::Join(workspace, file.Path)))
            untouched.insert(file.Path);
    // A copy of it was made since: what the command does to it is a step of its own.
    std::set<std::string> copied;
    for (const auto& file : current->Files)
        if (file.MovedFrom.empty() && file.CopiedFrom.empty() && !file.TooLarge && !latestLocked(file.Path) &&
            !file.AfterSHA.empty() && HashFile(files::Join(workspace, file.Path)) == file.AfterSHA)
            copied.insert(file.Path);
    for (const auto& key : copied) {
        if (!recordLocked(key)) continue;
        noteLocked(key);  // else the next command's work on it would be taken for somebody else's
        untouched.insert(key);
    }
}

void CheckpointStore::commandEndedLocked() {
    if (commands == 0) return;  // it was the turn's before
    for (const auto& key : untouched) {
        const auto path = files::Join(workspace, key);
        const auto info = files::Stat(path);
        if (!info || info->Modified + clockStep < worked.back().first) continue;
        if (auto* file = latestLocked(key); file && ChangedSince(*file, path)) file->ByCommand = true;
        noteLocked(key);
    }
    if (--commands > 0) return;
    untouched.clear();
    if (!worked.empty()) worked.back().second = base::Time::Now();
}

void CheckpointStore::Record(const std::vector<std::string>& paths) {
    std::lock_guard lock(mutex);
    if (!current) return;
    for (const auto& path : paths)
        if (const auto key = KeyOf(workspace, path)) recordLocked(*key);
}

// The step that a further change of the file belongs to. None where another file has come to be since.
CheckpointFile* CheckpointStore::latestLocked(const std::string& key) {
    for (auto& file : std::views::reverse(current->Files)) {
        const auto& from = file.MovedFrom.empty() ? file.CopiedFrom : file.MovedFrom;
        // What a copy came from has to be there again as it was then.
        if (!from.empty() && (IsIn(file.Path, key) || IsIn(from, key))) return nullptr;
        if (file.Path == key) return &file;
    }
    return nullptr;
}

bool CheckpointStore::recordLocked(const std::string& key, Wanted wanted) {
    if (lost.contains(key)) return false;
    std::string left;  // by the run
    if (const auto* known = wanted == Wanted::Always ? nullptr : latestLocked(key)) {
        if (known->TooLarge) return false;
        const bool isLeft = !ChangedSince(*known, files::Join(workspace, key));
        // What was copied in from elsewhere may be the only one by now, and so may what the person has saved
        // while a command was running.
        if (isLeft && known->FromOutside.empty() && !known->ByCommand) return true;
        if (isLeft) left = known->AfterSHA;
    }
    const auto before = current->Files.size();
    const bool isFirst = std::ranges::count(current->Files, key, &CheckpointFile::Path) == 0;
    base::Result<> saved;
    for (int tries = 0; tries < 3; tries++) {
        current->Files.resize(before);
        if (const auto kept = keepLocked(key); !kept) {
            // A second try would keep what the run has already changed.
            lost.insert(key);
            if (const auto info = files::Stat(files::Join(workspace, key)); info && info->IsRegular)
                current->Files.push_back({.Path = key, .TooLarge = true});  // an undo names it
            WarnIfFailed(kept, key);
        }
        if (current->Files.size() == before) return false;
        auto& kept = current->Files.back();
        kept.AfterSHA = left;
        kept.AfterCommand = isFirst && kept.Modified && hadCommandAtLocked(*kept.Modified);
        // At once: a run that is killed can then be undone too.
        saved = saveLocked();
        WarnIfFailed(saved, current->ID);
        // The disk takes its time, and the person may have saved the file meanwhile.
        const auto& copied = current->Files.back().Modified;
        const auto now = files::Stat(files::Join(workspace, key));
        if (!saved || !copied || !now || now->Modified == *copied) break;
    }
    return saved && !current->Files.back().TooLarge;
}

base::Result<> CheckpointStore::keepLocked(const std::string& key) {
    const auto path = files::Join(workspace, key);
    CheckpointFile file{.Path = key, .LinkTo = ReadLink(path)};
    if (!file.LinkTo.empty()) {
        if (!text::IsUtf8(file.LinkTo)) return base::Error("JSON can't hold what the link says");
        file.SHA = HashFile(path);
        current->Files.push_back(std::move(file));
        return {};
    }
    const auto info = files::Stat(path);
    if (!info && !info.error().Is(base::ErrNotExist)) return info.error();
    if (info && !info->IsRegular) return {};
    if (!info) file.NewFolder = MissingFolder(workspace, key);
    file.TooLarge = info && info->Size > MaxCopy;
    if (info && !file.TooLarge) {
        const auto content = TRY(files::ReadRegular(path, MaxCopy));
        file.SHA = HashBytes(content);
        file.Stored = file.SHA + std::string(KeptSuffix);
        file.Mode = info->Mode & 0777;
        file.Modified = info->Modified;
        TRY(writeInto(TRY(makeFolderLocked()), file.Stored, Inverted(content)));
    }
    current->Files.push_back(std::move(file));
    return {};
}

// What the file holds by now is the run's work.
void CheckpointStore::noteLocked(const std::string& key) {
    if (auto* file = latestLocked(key); file && !file->TooLarge)
        file->AfterSHA = HashFile(files::Join(workspace, key));
}

base::Result<std::string> CheckpointStore::copyLocked(const std::string& key) {
    const auto steps = current->Files.size();
    TRY(keepLocked(key));
    const auto stored = current->Files.size() > steps ? current->Files.back().Stored : "";
    current->Files.resize(steps);
    if (stored.empty()) return base::Error("what is there now can't be copied first");
    // For people to open.
    const auto folder = TRY(makeFolderLocked());
    const auto name = stored.substr(0, stored.size() - KeptSuffix.size()) + std::string(files::Extension(key));
    TRY(writeInto(folder, name, Inverted(TRY(ReadFrom(folder, stored, MaxCopy)))));
    return files::Join(folder, name).substr(workspace.size() + 1);
}

void CheckpointStore::noteStepLocked(CheckpointFile file) {
    if (!file.MovedFrom.empty()) file.AfterSHA = FolderMark(files::Join(workspace, file.Path));
    current->Files.push_back(std::move(file));
    WarnIfFailed(saveLocked(), current->ID);
}

// Another run that began in the same millisecond keeps its own: this one's id moves on then.
base::Result<std::string> CheckpointStore::makeFolderLocked() {
    const auto store = TRY(StoreOf(workspace));
    // Made again, it would take the work that the person believes to be in the renamed one.
    if (!files::IsFolder(workspace)) return base::Error(workspace + " is no longer there");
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

bool CheckpointStore::hadCommandAtLocked(base::Time time) const {
    return std::ranges::any_of(worked, [&](const auto& command) {
        return time + clockStep >= command.first && time <= command.second + clockStep;
    });
}

// A run that has undone its own work is kept too: "undo that" would else mean the one before.
void CheckpointStore::finishLocked() {
    if (!current) return;
    if (hasFolder || !current->Files.empty()) {
        const auto saved = saveLocked();
        WarnIfFailed(saved, current->ID);
        // On a full disk the record of the step before still stands.
        if (saved)
            pruneLocked();
        else if (hasFolder && !hasRecord)
            removeLocked(current->ID);
    }
    current.reset();
    lost.clear();
    newFolders.clear();
    untouched.clear();
    commands = 0;
    hasFolder = hasRecord = false;
    folder.Close();
}

base::Result<> CheckpointStore::saveLocked() {
    const auto folder = TRY(makeFolderLocked());
    TRY(writeInto(folder, recordName, json::Write(*current, {.Indent = 2})));
    hasRecord = true;
    return {};
}

void CheckpointStore::pruneLocked() {
    auto others = readAll(workspace);
    // The new one stays, whatever the dates of the others claim.
    std::erase_if(others, [&](const Checkpoint& checkpoint) {
        return checkpoint.ID == current->ID || checkpoint.Unattended != current->Unattended;
    });
    for (std::size_t i = 0; i + maxKept <= others.size(); i++) removeLocked(others[i].ID);
}

void CheckpointStore::removeLocked(const std::string& id) {
    if (const auto store = StoreOf(workspace)) WarnIfFailed(files::RemoveAll(files::Join(*store, id)), id);
}

std::vector<Checkpoint> CheckpointStore::allLocked() const {
    auto all = readAll(workspace);
    // Else "undo that", said of this turn, would undo the one before.
    if (current && hasFolder) all.push_back(*current);
    std::ranges::reverse(all);
    std::ranges::stable_sort(all, std::greater(), &Checkpoint::Created);
    return all;
}

base::Result<Checkpoint> CheckpointStore::findLocked(std::string_view id) const {
    for (auto& checkpoint : allLocked())
        if (checkpoint.ID == id) return std::move(checkpoint);
    return base::Error("no checkpoint " + text::Quote(id));
}

base::Result<> CheckpointStore::CheckKeeps() const {
    const auto store = TRY(StoreOf(workspace));
    // Nothing is made for a mere look.
    const auto folder = files::LStat(store) ? store : workspace;
    if (::access(folder.c_str(), W_OK) != 0) return base::Error::System("write to " + folder, errno);
    if (folder == workspace) return {};
    const auto trial = fmt::format("{}/.trial-{}", store, ::getpid());
    const auto written = files::WriteAtomic(trial, "1");
    (void)files::Remove(trial);  // there is none when it could not be written
    return written;
}

std::vector<Checkpoint> CheckpointStore::List() const {
    std::lock_guard lock(mutex);
    return allLocked();
}

std::optional<Checkpoint> CheckpointStore::Find(std::string_view id) const {
    std::lock_guard lock(mutex);
    auto found = findLocked(id);
    return found ? std::optional(*std::move(found)) : std::nullopt;
}

std::vector<std::string> CheckpointStore::Targets(std::string_view id) const {
    std::vector<std::string> out;
    const auto add = [&](const std::string& recorded) {
        if (auto target = TargetOf(workspace, recorded)) out.push_back(*std::move(target));
    };
    for (const auto& file : Find(id).value_or(Checkpoint{}).Files) {
        const auto& from = file.MovedFrom.empty() ? file.CopiedFrom : file.MovedFrom;
        if (!file.TooLarge) add(file.Path);
        if (!from.empty()) add(from);
    }
    return out;
}

}  // namespace assistant

#include "assistant/run/checkpoints.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <set>

#include "assistant/run/checkpoint_paths.h"
#include "assistant/run/file_states.h"
#include "assistant/run/turn_record.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"

namespace assistant {

using namespace checkpoint;

namespace {

constexpr std::size_t maxKept = 20, maxPrompt = 200;

// An undo notes each of its steps itself.
bool changesFiles(const Classification& call) {
    return call.Risk != Risk::ReadOnly && call.Change != Classification::Change::TakenBack;
}

// Its run holds the folder's lock, which the system releases when the run is killed.
bool isGoingOn(const std::string& folder) {
    const base::Descriptor open(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return open.IsOpen() && ::flock(open.Number(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

// The folders of the store that hold our record, the oldest id first. Not those of runs that go on.
std::vector<Checkpoint> readAll(const std::string& workspace) {
    const auto store = StoreOf(workspace);
    if (!store) return {};
    std::vector<Checkpoint> out;
    for (const auto& entry : files::List(*store).value_or(std::vector<files::Entry>{})) {
        const auto folder = files::Join(*store, entry.Name);
        if (!entry.IsFolder || isGoingOn(folder)) continue;
        auto found = ReadRecord(workspace, folder);
        if (found && found->ID == entry.Name) out.push_back(*std::move(found));
    }
    return out;
}

}  // namespace

std::size_t Checkpoint::FilesChanged() const {
    std::set<std::string> files, folders;  // by their first places
    for (std::size_t i = 0; i < Files.size(); i++) {
        auto path = Files[i].Path;
        if (HistoryOf(Files, path, i + 1).size() < 2 && Files[i].MovedFrom.empty()) continue;  // as it was
        (IsFolder(Files[i]) && Files[i].MovedFrom.empty() ? folders : files).insert(path);
    }
    for (const auto& folder : folders) files.erase(folder);  // made for a file
    return Files.empty() ? 0 : std::max(files.size(), std::size_t{1});
}

CheckpointStore::CheckpointStore(std::string workspace, std::string chatID)
    : workspace(std::move(workspace)), chatID(std::move(chatID)) {}
CheckpointStore::~CheckpointStore() = default;

std::shared_ptr<CheckpointStore> NewCheckpointStore(const std::string& workspace, const std::string& chatID) {
    const auto absolute = files::Absolute(workspace);
    if (text::Trim(workspace).empty() || !absolute) return nullptr;
    return std::make_shared<CheckpointStore>(*absolute, chatID);
}

void CheckpointStore::Begin(const std::string& runID, std::string_view prompt, bool unattended) {
    std::lock_guard lock(mutex);
    beginLocked(runID, prompt, unattended);
}

void CheckpointStore::beginLocked(const std::string& runID, std::string_view prompt, bool unattended) {
    finishLocked();
    run = std::make_unique<TurnRecord>(
        workspace, Checkpoint{.RunID = runID,
                              .ChatID = chatID,
                              .Prompt = std::string(text::Trim(text::CutBytes(prompt, maxPrompt))),
                              .Unattended = unattended,
                              .Created = base::Time::Now().Local()});
}

void CheckpointStore::Record(const Classification& call, const std::string& folder) {
    std::lock_guard lock(mutex);
    if (run && changesFiles(call)) run->Before(call, folder);
}

void CheckpointStore::NoteResult(const Classification& call, const std::string& folder, bool done) {
    std::lock_guard lock(mutex);
    if (!run || !changesFiles(call)) return;
    // A tool that fails has left its file alone. Often that was why: the person had just saved it.
    const auto* by = TurnRecord::IsCommand(call) ? left_by::Unknown : done ? left_by::Tool : left_by::Others;
    run->After(call, folder, by);
}

void CheckpointStore::Finish() {
    std::lock_guard lock(mutex);
    finishLocked();
}

void CheckpointStore::finishLocked() {
    const auto done = std::move(run);
    if (!done || !done->HasFolder()) return;
    const bool isSaved = done->Save();
    done->RemoveUnusedCopies();
    if (!done->IsWorthKeeping())
        removeLocked(done->Told().ID);
    else if (isSaved)
        pruneLocked(done->Told());
}

// However often an automation runs, and however many turns work by commands only.
void CheckpointStore::pruneLocked(const Checkpoint& newest) {
    auto others = readAll(workspace);
    // The new one stays, whatever the dates of the others claim.
    std::erase_if(others, [&](const Checkpoint& other) {
        return other.ID == newest.ID || other.Unattended != newest.Unattended ||
               other.Files.empty() != newest.Files.empty();
    });
    for (std::size_t i = 0; i + maxKept <= others.size(); i++) removeLocked(others[i].ID);
}

void CheckpointStore::removeLocked(const std::string& id) {
    const auto store = StoreOf(workspace);
    const auto removed = store ? files::RemoveAll(files::Join(*store, id)) : store.error();
    if (!removed) base::log::Warn("checkpoint not removed", {{"id", id}, {"error", removed.error().Text()}});
}

std::vector<Checkpoint> CheckpointStore::allLocked() const {
    auto all = readAll(workspace);
    // Else "undo that", said of this turn, would undo the one before.
    if (run && run->HasFolder()) all.push_back(run->Told());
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
    for (const auto& file : Find(id).value_or(Checkpoint{}).Files)
        for (const auto& path : {file.Path, file.MovedFrom, file.CopiedFrom})
            if (const auto target = path.empty() ? std::nullopt : TargetOf(workspace, path);
                target && std::ranges::find(out, *target) == out.end())
                out.push_back(*target);
    return out;
}

}  // namespace assistant

// The undo of the agent's file changes: copies of what a run was about to change, and where it has moved what,
// kept in the workspace's ".kovowenlo/checkpoints". A run calls Begin, then Record before each call and
// NoteResult after it, and Finish however it ends.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "assistant/tool.h"
#include "base/descriptor.h"

namespace assistant {

// One step of a run. A path has a second one when somebody else has changed the file between two calls, or when
// it was moved.
struct CheckpointFile {
    std::string Path;    // from the workspace
    std::string Stored;  // the copy's name; empty: the run created the file, or it was too large or a link
    std::string LinkTo;  // what it said, if it was a link
    std::uint32_t Mode = 0;
    std::optional<base::Time> Modified;  // the old content's date
    std::string SHA;                     // of the old content
    std::string AfterSHA;   // of what the run's latest call has left there; empty: there was none to read
    bool TooLarge = false;  // it was there, but has no copy: a restore leaves it alone
    // It came from there, as a whole: a restore moves it back, whatever its size. Never removed.
    std::string MovedFrom;
    std::string CopiedFrom;   // removed only while that still holds the same
    std::string FromOutside;  // copied in from there: removed only while there is something there
    std::string NewFolder;    // the uppermost folder that had to be made for it
    // An undo has removed it as a run's work: brought back, it can be removed again.
    bool WasMade = false;
    // Changed while a command was running, which may have taken minutes: what it holds may be the person's.
    bool ByCommand = false;
    // A command of the run had changed it before the copy was made.
    bool AfterCommand = false;
};
constexpr auto JsonFields(const CheckpointFile&) {
    return json::Fields{
        json::Field("path", &CheckpointFile::Path),
        json::Field("stored", &CheckpointFile::Stored, json::WhenSet),
        json::Field("linkTo", &CheckpointFile::LinkTo, json::WhenSet),
        json::Field("mode", &CheckpointFile::Mode, json::WhenSet),
        json::Field("modified", &CheckpointFile::Modified, json::WhenSet),
        json::Field("sha", &CheckpointFile::SHA, json::WhenSet),
        json::Field("afterSha", &CheckpointFile::AfterSHA, json::WhenSet),
        json::Field("tooLarge", &CheckpointFile::TooLarge, json::WhenSet),
        json::Field("movedFrom", &CheckpointFile::MovedFrom, json::WhenSet),
        json::Field("copiedFrom", &CheckpointFile::CopiedFrom, json::WhenSet),
        json::Field("fromOutside", &CheckpointFile::FromOutside, json::WhenSet),
        json::Field("newFolder", &CheckpointFile::NewFolder, json::WhenSet),
        json::Field("wasMade", &CheckpointFile::WasMade, json::WhenSet),
        json::Field("byCommand", &CheckpointFile::ByCommand, json::WhenSet),
        json::Field("afterCommand", &CheckpointFile::AfterCommand, json::WhenSet),
    };
}

// What one run changed.
struct Checkpoint {
    std::string ID;  // when it began, in UTC: "20260102-150405.250"
    std::string RunID;
    std::string ChatID;
    std::string Prompt;  // its beginning
    bool Unattended = false;
    base::Time Created;
    std::vector<CheckpointFile> Files;  // in the order of the run's steps
};
constexpr auto JsonFields(const Checkpoint&) {
    return json::Fields{
        json::Field("id", &Checkpoint::ID),
        json::Field("runId", &Checkpoint::RunID, json::WhenSet),
        json::Field("chatId", &Checkpoint::ChatID, json::WhenSet),
        json::Field("prompt", &Checkpoint::Prompt, json::WhenSet),
        json::Field("unattended", &Checkpoint::Unattended, json::WhenSet),
        json::Field("created", &Checkpoint::Created),
        json::Field("files", &Checkpoint::Files),
    };
}

// Paths from the workspace, each in one list. Only what came from elsewhere may be restored and not kept: as it
// came.
struct RestoreResult {
    std::vector<std::string> Restored;
    std::vector<std::string> Deleted;  // the run had created them
    std::vector<std::string> Skipped;  // changed since, or outside the workspace
    std::vector<std::string> NotKept;  // without a copy: what the run did to them stays, be it a deletion
    std::vector<std::string> Failed;   // the disk is full, say, or they may not be written
    std::string Failure;               // of the first of those
    std::vector<std::string>
        Partly;  // back to what somebody else had made of them between two of the run's calls
    std::vector<std::string> OfCommands;  // back only to what a command of the run had made of them
    std::vector<std::string> Stayed;      // where the run had put them: something else is in their old place
    // By the file: of what it held until now, where that may be the only one: it had changed while a command
    // was running, or come from elsewhere and is gone there.
    std::map<std::string, std::string> Copies;
};

// The checkpoints of one workspace. Safe to use from several threads. Recording never fails a run: what can't
// be kept is not kept.
class CheckpointStore {
public:
    // `workspace` is absolute. Runs are noted as those of the chat.
    explicit CheckpointStore(std::string workspace, std::string chatID = {})
        : workspace(std::move(workspace)), chatID(std::move(chatID)) {}

    const std::string& Workspace() const { return workspace; }
    bool IsOfAnotherChat(const Checkpoint& checkpoint) const {
        return !checkpoint.ChatID.empty() && checkpoint.ChatID != chatID;
    }

    // Finishes one that is still open. However often an automation runs, the person's own turns can be undone.
    void Begin(const std::string& runID, std::string_view prompt, bool unattended = false);
    // Just before the call runs, in `workingDir`: the session may have moved out of the workspace. Does nothing
    // for one that only reads. Of a command's paths, only files that the run has changed before are its own.
    void Record(const Classification& call, const std::string& workingDir);
    // Just after it: what a person changes from then on is not undone. `done`: it has not failed.
    void NoteResult(const Classification& call, const std::string& workingDir, bool done = true);
    // The same for a hook, of which nobody knows what it changes.
    void HookBegins();
    void HookEnded();
    // Files that are about to change. Those outside the workspace are not kept.
    void Record(const std::vector<std::string>& paths);
    void Finish();

    // An error while no copies can be kept: then the newest of the list is not what was done last.
    base::Result<> CheckKeeps() const;
    // Newest first, with what the open one has so far. Not those of other runs that go on.
    std::vector<Checkpoint> List() const;
    std::optional<Checkpoint> Find(std::string_view id) const;
    // The absolute paths that Restore may change; none for an unknown id.
    std::vector<std::string> Targets(std::string_view id) const;
    // `force`: also the files that were changed after the run. Never removes the last copy of what the run had
    // not made itself. In a run it is a change like others, which the next restore can take back.
    base::Result<RestoreResult> Restore(std::string_view id, bool force);

private:
    class restoring;

    CheckpointFile* latestLocked(const std::string& key);
    base::Result<> keepLocked(const std::string& key);
    enum class Wanted { WhenNew, Always };
    // Tells whether what the file holds now can be put back.
    bool recordLocked(const std::string& key, Wanted wanted = Wanted::WhenNew);
    void noteLocked(const std::string& key);
    // A copy of what the file holds now, beside the run's others; its path from the workspace.
    base::Result<std::string> copyLocked(const std::string& key);
    void noteStepLocked(CheckpointFile file);
    base::Result<std::string> makeFolderLocked();
    void finishLocked();
    void commandBeginsLocked(bool bringsOthersWork = false);
    void commandEndedLocked();
    bool hadCommandAtLocked(base::Time time) const;
    std::vector<Checkpoint> allLocked() const;
    base::Result<Checkpoint> findLocked(std::string_view id) const;
    base::Result<> saveLocked();
    void pruneLocked();
    void removeLocked(const std::string& id);

    const std::string workspace, chatID;

    // Guarded by mutex, as is all writing.
    mutable std::mutex mutex;
    std::optional<Checkpoint> current;
    std::set<std::string> lost;                     // changed by the current run, and could not be kept before
    std::map<std::string, std::string> newFolders;  // that a move or copy makes, by its target
    base::Time commandBegan;                        // the latest one
    // While commands run: the files that were as the run had left them when one began.
    std::set<std::string> untouched;
    int commands = 0;
    std::vector<std::pair<base::Time, base::Time>> worked;  // when commands of the current run did
    bool hasFolder = false, hasRecord = false;
    base::Descriptor folder;  // whose lock tells others that the run goes on
};

// Null for a blank workspace: there are no checkpoints then.
std::shared_ptr<CheckpointStore> NewCheckpointStore(const std::string& workspace,
                                                    const std::string& chatID = {});

}  // namespace assistant

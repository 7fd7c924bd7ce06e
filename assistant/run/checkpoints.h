// The undo of the agent's file changes. A turn's record tells of each file what it held, one state after the
// other, and who had left it so. Before a call changes a file, the store can give back what is in it. An undo
// puts that back, but goes past nothing that somebody else has written.
//
// Records and copies lie in the workspace's ".kovowenlo/checkpoints". A run calls Begin, then Record before
// each call and NoteResult after it, and Finish however it ends.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "assistant/tool.h"
#include "base/time.h"

namespace assistant {

namespace checkpoint {
class TurnRecord;
}

namespace left_by {
// It was so before the turn, or a person, another task or git has made it so since.
inline constexpr auto Others = "";
inline constexpr auto Tool = "tool";  // a file tool of the turn
// It changed while a command or a hook was at work: by that, or by a person meanwhile.
inline constexpr auto Unknown = "unknown";
}  // namespace left_by

// What a file held at one moment of a turn. Or a move, which takes its states along.
struct CheckpointFile {
    std::string Path;    // from the workspace
    std::string SHA;     // of the content; empty: there was none
    std::string Stored;  // the copy's name; empty: there is none, or it needs none
    std::string LinkTo;  // what it said, if it was a link
    std::uint32_t Mode = 0;
    std::optional<base::Time> Modified;
    std::string By;          // left_by
    std::string CopiedFrom;  // a tool has brought the content from there
    std::string MovedFrom;   // the file or folder itself came from there
};
constexpr auto JsonFields(const CheckpointFile&) {
    return json::Fields{
        json::Field("path", &CheckpointFile::Path),
        json::Field("sha", &CheckpointFile::SHA, json::WhenSet),
        json::Field("stored", &CheckpointFile::Stored, json::WhenSet),
        json::Field("linkTo", &CheckpointFile::LinkTo, json::WhenSet),
        json::Field("mode", &CheckpointFile::Mode, json::WhenSet),
        json::Field("modified", &CheckpointFile::Modified, json::WhenSet),
        json::Field("by", &CheckpointFile::By, json::WhenSet),
        json::Field("copiedFrom", &CheckpointFile::CopiedFrom, json::WhenSet),
        json::Field("movedFrom", &CheckpointFile::MovedFrom, json::WhenSet),
    };
}

// The record of one run.
struct Checkpoint {
    std::string ID;  // when it began, in UTC: "20260102-150405.250"
    std::string RunID;
    std::string ChatID;
    std::string Prompt;  // its beginning
    bool Unattended = false;
    base::Time Created;
    std::vector<CheckpointFile> Files;  // in the order of the run
    bool HadCommands = false;           // which may have changed more than is known

    std::size_t FilesChanged() const;  // 0: it has worked by commands only, or in another folder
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
        json::Field("hadCommands", &Checkpoint::HadCommands, json::WhenSet),
    };
}

// Paths from the workspace, each in one list. What is in the first two is as it was before the run.
struct RestoreResult {
    std::vector<std::string> Restored;
    std::vector<std::string> Deleted;  // the run's tools had made them
    std::vector<std::string> Partly;  // back only to what a command, or somebody at work meanwhile, had written
    std::vector<std::string> Skipped;  // changed by those since, or outside the workspace
    std::vector<std::string> NotKept;  // without another copy: what the run did to them stays, be it a deletion
    std::vector<std::string> Stayed;   // where the run had put them: something else is in their old place
    std::vector<std::string> Failed;   // the disk is full, say, or they may not be written
    std::string Failure;               // of the first of those
    // Of what they held meanwhile, which a person may have written: copies for people to open.
    std::vector<std::pair<std::string, std::string>> Copies;
    bool HadCommands = false;  // the run; what they have changed without naming it stays
};

// The checkpoints of one workspace. Safe to use from several threads. Recording never fails a run: what can't
// be kept is not kept.
class CheckpointStore {
public:
    // `workspace` is absolute. Runs are noted as those of the chat.
    explicit CheckpointStore(std::string workspace, std::string chatID = {});
    ~CheckpointStore();

    const std::string& Workspace() const { return workspace; }
    bool IsOfAnotherChat(const Checkpoint& checkpoint) const {
        return !checkpoint.ChatID.empty() && checkpoint.ChatID != chatID;
    }

    // Finishes one that is still open. However often an automation runs, the person's own turns can be undone.
    void Begin(const std::string& runID, std::string_view prompt, bool unattended = false);
    // Just before the call runs; relative paths count from `folder`. Nothing for one that only reads.
    void Record(const Classification& call, const std::string& folder);
    // Just after it. `done`: it has not failed.
    void NoteResult(const Classification& call, const std::string& folder, bool done = true);
    void Finish();

    // An error while no copies can be kept: then the newest of the list is not what was done last.
    base::Result<> CheckKeeps() const;
    // Newest first, with what the open one has so far. Not those of other runs that go on.
    std::vector<Checkpoint> List() const;
    std::optional<Checkpoint> Find(std::string_view id) const;
    // The absolute paths that Restore may change; none for an unknown id.
    std::vector<std::string> Targets(std::string_view id) const;
    // `force`: also the files that others have changed. It is a change like others, and can be undone.
    base::Result<RestoreResult> Restore(std::string_view id, bool force);

private:
    class restoring;

    std::vector<Checkpoint> allLocked() const;
    base::Result<Checkpoint> findLocked(std::string_view id) const;
    void beginLocked(const std::string& runID, std::string_view prompt, bool unattended);
    void finishLocked();
    void pruneLocked(const Checkpoint& newest);
    void removeLocked(const std::string& id);

    const std::string workspace, chatID;

    // Guarded by mutex, as is all writing.
    mutable std::mutex mutex;
    std::unique_ptr<checkpoint::TurnRecord> run;  // null: none is open
};

// Null for a blank workspace: there are no checkpoints then.
std::shared_ptr<CheckpointStore> NewCheckpointStore(const std::string& workspace,
                                                    const std::string& chatID = {});

}  // namespace assistant

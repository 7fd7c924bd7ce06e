// The undo of the agent's file changes: copies of what a run was about to change, kept in the workspace's
// ".kovowenlo/checkpoints". A run calls Begin, then Record before each call, and Finish however it ends.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "assistant/tool.h"
#include "base/descriptor.h"

namespace assistant {

struct CheckpointFile {
    std::string Path;    // from the workspace
    std::string Stored;  // the copy's name; empty: the run created the file, or it was too large
    std::uint32_t Mode = 0;
    std::string SHA;        // of the old content
    std::string AfterSHA;   // of the content when the run ended; empty: there was none to read
    bool TooLarge = false;  // it was there, but has no copy: a restore leaves it alone
};
constexpr auto JsonFields(const CheckpointFile&) {
    return json::Fields{
        json::Field("path", &CheckpointFile::Path),
        json::Field("stored", &CheckpointFile::Stored, json::WhenSet),
        json::Field("mode", &CheckpointFile::Mode, json::WhenSet),
        json::Field("sha", &CheckpointFile::SHA, json::WhenSet),
        json::Field("afterSha", &CheckpointFile::AfterSHA, json::WhenSet),
        json::Field("tooLarge", &CheckpointFile::TooLarge, json::WhenSet),
    };
}

// What one run changed.
struct Checkpoint {
    std::string ID;  // when it began, in UTC: "20260102-150405.250"
    std::string RunID;
    std::string Prompt;  // its beginning
    base::Time Created;
    std::vector<CheckpointFile> Files;  // in the order in which they were first touched
};
constexpr auto JsonFields(const Checkpoint&) {
    return json::Fields{
        json::Field("id", &Checkpoint::ID),
        json::Field("runId", &Checkpoint::RunID, json::WhenSet),
        json::Field("prompt", &Checkpoint::Prompt, json::WhenSet),
        json::Field("created", &Checkpoint::Created),
        json::Field("files", &Checkpoint::Files),
    };
}

// Paths from the workspace.
struct RestoreResult {
    std::vector<std::string> Restored;
    std::vector<std::string> Deleted;  // the run had created them
    std::vector<std::string> Skipped;  // changed since, too large, or not to be written
};

// The checkpoints of one workspace. Safe to use from several threads. Recording never fails a run: what can't
// be kept is not kept.
class CheckpointStore {
public:
    explicit CheckpointStore(std::string workspace) : workspace(std::move(workspace)) {}  // an absolute path

    const std::string& Workspace() const { return workspace; }

    void Begin(const std::string& runID, std::string_view prompt);  // finishes one that is still open
    // Just before the call runs, in `workingDir`: the session may have moved out of the workspace. Does nothing
    // for one that only reads, or whose paths only tighten.
    void Record(const Classification& call, const std::string& workingDir);
    // Just after it: what a person changes from then on is not undone in the same run.
    void NoteResult(const Classification& call, const std::string& workingDir);
    // Files that are about to change. Those outside the workspace are not kept.
    void Record(const std::vector<std::string>& paths);
    void Finish();

    // Newest first, with what the open one has so far. Not those of other runs that go on.
    std::vector<Checkpoint> List() const;
    // The absolute paths that Restore may change; none for an unknown id.
    std::vector<std::string> Targets(std::string_view id) const;
    // `force`: also the files that were changed after the run.
    base::Result<RestoreResult> Restore(std::string_view id, bool force);

private:
    base::Result<> recordLocked(const std::string& key);
    base::Result<std::string> makeFolderLocked();
    void finishLocked();
    void noteLocked(CheckpointFile& file) const;
    std::vector<Checkpoint> allLocked() const;
    base::Result<Checkpoint> findLocked(std::string_view id) const;
    base::Result<> saveLocked();
    void pruneLocked();
    void removeLocked(const std::string& id);

    const std::string workspace;

    // Guarded by mutex, as is all writing.
    mutable std::mutex mutex;
    std::optional<Checkpoint> current;
    std::set<std::string> touched;  // by the current run, whether they could be recorded or not
    bool hasFolder = false;
    base::Descriptor folder;  // whose lock tells others that the run goes on
};

// Null for a blank workspace: there are no checkpoints then.
std::shared_ptr<CheckpointStore> NewCheckpointStore(const std::string& workspace);

}  // namespace assistant

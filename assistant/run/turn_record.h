// The record of the run that goes on. Only for the CheckpointStore, whose lock guards it.
#pragma once
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "assistant/run/checkpoints.h"
#include "base/descriptor.h"

namespace assistant::checkpoint {

class TurnRecord {
public:
    TurnRecord(std::string workspace, Checkpoint head);

    const Checkpoint& Told() const { return checkpoint; }
    bool HasFolder() const { return lock.IsOpen(); }  // before that, its id may still be an older one's
    bool IsWorthKeeping() const { return !saved.empty() && (hasMore || !steps.empty()); }

    // Copies what the call may change. Tells whether all of that can be given back.
    bool Before(const Classification& call, const std::string& folder);
    // `by` tells who has made of the files what they are now.
    void After(const Classification& call, const std::string& folder, const std::string& by);
    // It may change any file: a command line, a hook, a tool server.
    static bool IsCommand(const Classification& call);

    // For people to open, under a free name like the file's own; its path from the workspace.
    base::Result<std::string> Offer(const std::string& key, std::string_view content);
    bool Save();  // false, and logged: what was saved before still stands
    void RemoveUnusedCopies();

private:
    std::string at(const std::string& key) const;
    base::Result<std::string> folder();  // made when it is missing

    std::set<std::string> placesOf(const Classification& call, const std::string& folder);
    std::string repositoryOf(const std::string& key) const;
    std::set<std::string> touched() const;
    CheckpointFile* latest(std::string key);  // null: nothing is known of it
    CheckpointFile& see(const std::string& key, const std::string& by, std::uint64_t most);
    bool keep(const std::string& key, const std::string& by, bool forCommand);
    void noteMove(const std::string& from, const std::string& to, const std::string& by);
    void findMoves(const std::set<std::string>& places);
    void forgetUnchanged();

    const std::string workspace;
    Checkpoint checkpoint;
    std::vector<CheckpointFile>& steps = checkpoint.Files;
    std::map<std::string, base::Time> dates;  // while they stand, the file needn't be read again
    bool hasMore = false;   // to tell than files: commands, work in another folder, copies for people
    std::string saved;      // the record, as it was last written
    base::Descriptor lock;  // of the folder: tells others that the run goes on

    int atWork = 0, commands = 0;              // calls that have begun and not ended
    std::size_t settled = 0;                   // how many steps there were before those
    std::map<std::string, std::string> heads;  // git's, before those commands, by the repository
    base::Time began;                          // the first of those
    std::optional<base::Time> commandsSince;
    std::uint64_t room;  // for copies that are made because of commands
};

}  // namespace assistant::checkpoint

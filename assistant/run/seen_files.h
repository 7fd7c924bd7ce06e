// The files as the model last saw them: what a person has written into one since must not be overwritten.
#pragma once
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "assistant/tool.h"
#include "base/time.h"

namespace assistant {

class CheckpointStore;

// Of one agent; another's work is as new to it as the person's. Safe to use from several threads.
class SeenFiles {
public:
    // What the chat has written before this program was started, as far as its undo still knows. Once.
    void Recall(const CheckpointStore& checkpoints);
    // After a call has read or changed its files. A shell command shows too little of them.
    void Note(const Classification& call, const std::string& workingDir);
    // Before a call. An error for the model when it would replace or delete a file that has changed since.
    base::Result<> CheckUnchanged(const Classification& call, const std::string& workingDir);
    // Whether the model has seen all the files as they are.
    bool KnowsAll(const Classification& call, const std::string& workingDir) const;

private:
    struct state {
        std::uint64_t Size = 0;
        base::Time Modified;
        bool Outdated = false;  // until it is read: an edit shows only the lines around
        bool operator==(const state&) const = default;
    };
    static std::optional<state> stateOf(const std::string& file);

    mutable std::mutex mutex;
    std::map<std::string, state> files;  // by their real paths
    bool recalled = false;
};

}  // namespace assistant

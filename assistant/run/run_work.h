// What runs do to files themselves, for who is to look at what others do: the automations that watch a folder.
// A run's calls are noted where they are dispatched, those of its sub-agents too.
#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "assistant/tool.h"
#include "base/json/json.h"
#include "base/time.h"

namespace assistant {

// A file as it was left somewhere, or a folder with all that was in it by then. By real paths.
struct LeftFile {
    std::string Path;
    base::Time Modified;
    bool IsFolder = false;

    bool Is(const std::string& path, base::Time modified) const;
};
constexpr auto JsonFields(const LeftFile&) {
    return json::Fields{
        json::Field("path", &LeftFile::Path),
        json::Field("modified", &LeftFile::Modified),
        json::Field("isFolder", &LeftFile::IsFolder, json::WhenSet),
    };
}

// Safe to use from several threads.
class RunWork {
public:
    // Just after the call. `done`: it has not failed.
    void Note(const Classification& call, const std::string& workingDir, base::Time began, bool done);
    // A hook, say, of which nobody knows what it has changed.
    void NoteCommand(base::Time began);

    // Whether the run has left the file as it is: by a file tool, or by a command that names it.
    bool Made(const std::string& path, base::Time modified) const;
    // Whether a command was at work when the file changed, or a tool server that was told of it.
    bool MayHaveChanged(const std::string& path, base::Time modified) const;

private:
    struct action {
        base::Time Began, Ended;
        std::vector<std::string> Names{};  // the files that a command line names
        std::string Arguments{};  // of a tool server's call: nothing else tells which files it works on

        bool WasAtWork(base::Time time) const;
        bool Tells(const std::string& path) const;
    };

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::vector<LeftFile> results;  // of file tools
    std::vector<action> commands, serverCalls;
};

// Whoever undoes a turn tells what is in its old place again, by absolute paths: an automation that has filed a
// scan away is not to do it again. That waits in a file of the home folder until they next look, also when the
// application has been closed meanwhile.
void NotePutBack(const std::vector<std::string>& paths);
std::vector<LeftFile> TakePutBack();  // since the last time

}  // namespace assistant

// The standing instructions that people write for agents: AGENTS.md and its like. Plain text, at most 64 KiB;
// what can't be read counts as absent.
#pragma once
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace assistant {

// What holds in the whole workspace (which may be blank): the person's own file, then one file of each folder
// from the root down, then the workspace's rules folders and its private file.
std::string DiscoverProjectRules(const std::string& workspace);

// The rules of the folders below a workspace, each found once, when a tool first touches its folder. One for a
// session; safe to use from several threads.
class NestedRules {
public:
    explicit NestedRules(const std::string& workspace);

    // Relative paths count from the workspace.
    void ObservePaths(const std::vector<std::string>& paths);
    // What was found since the last call, each text with a line that says where it holds.
    std::vector<std::string> Drain();

private:
    std::vector<std::string> enterLocked(const std::string& path);

    const std::string root;

    // Guarded by mutex.
    std::mutex mutex;
    std::set<std::string> seen;
    std::vector<std::string> pending;
    std::size_t total = 0;  // bytes of rules over its whole life
};

}  // namespace assistant

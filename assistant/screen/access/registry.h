// The numbers by which the model names elements from one call to the next.
#pragma once
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <unordered_map>

#include "assistant/screen/ports/accessibility.h"

namespace screen {

struct AXEntry {
    AXRef Object;
    int PID = 0;
    std::string Role{}, Name{};  // as the model was last shown them
};

// No number is given twice, even after its element was dropped. Safe to use from several threads.
class AXRegistry {
public:
    // An object may know the way by which it was reached, and one that came without must not take its place.
    enum class Reached { ThroughTree, Directly };
    int ID(const AXRef& object, int pid, Reached how = Reached::ThroughTree);
    void Note(int id, std::string role, std::string name);
    std::optional<AXEntry> Get(int id);

    bool FirstVisit(int pid);  // true once for each process
    // Its menus were empty until they were opened. What they held then need not hold any more.
    bool FillsMenus(int pid);
    void NoteFillsMenus(int pid);
    void ForgetDead(const std::function<bool(int pid)>& alive);

private:
    struct slot {
        AXEntry Entry;
        std::list<int>::iterator Use;
    };
    struct process {
        std::unordered_multimap<std::uint64_t, int> ByHash;
        std::list<int> ByUse;  // the least recently used first
        bool Visited = false, FillsMenus = false;
    };
    void pruneLocked(process& owner, std::size_t keep);

    // Guarded by mutex.
    std::mutex mutex;
    int last = 0;
    std::unordered_map<int, slot> byID;
    std::map<int, process> processes;
};

}  // namespace screen

#include "assistant/screen/access/registry.h"

#include <algorithm>

namespace screen {
namespace {

constexpr std::size_t mostPerProcess = 6000;
constexpr std::size_t keptPerProcess = 4500;

}  // namespace

int AXRegistry::ID(const AXRef& object, int pid, Reached how) {
    const auto hash = object->Hash();
    std::lock_guard lock(mutex);
    auto& owner = processes[pid];
    for (auto [at, end] = owner.ByHash.equal_range(hash); at != end; ++at) {
        auto& known = byID.at(at->second);
        if (!known.Entry.Object->SameAs(*object)) continue;
        // The way to a sheet's cell is new at each reading.
        if (how == Reached::ThroughTree) known.Entry.Object = object;
        owner.ByUse.splice(owner.ByUse.end(), owner.ByUse, known.Use);
        return at->second;
    }
    const int id = ++last;
    owner.ByHash.emplace(hash, id);
    byID.emplace(id, slot{{object, pid}, owner.ByUse.insert(owner.ByUse.end(), id)});
    if (owner.ByUse.size() > mostPerProcess) pruneLocked(owner, keptPerProcess);
    return id;
}

void AXRegistry::Note(int id, std::string role, std::string name) {
    std::lock_guard lock(mutex);
    auto found = byID.find(id);
    if (found == byID.end()) return;
    found->second.Entry.Role = std::move(role);
    found->second.Entry.Name = std::move(name);
}

std::optional<AXEntry> AXRegistry::Get(int id) {
    std::lock_guard lock(mutex);
    auto found = byID.find(id);
    if (found == byID.end()) return std::nullopt;
    return found->second.Entry;
}

bool AXRegistry::FirstVisit(int pid) {
    std::lock_guard lock(mutex);
    return !std::exchange(processes[pid].Visited, true);
}

bool AXRegistry::FillsMenus(int pid) {
    std::lock_guard lock(mutex);
    return processes[pid].FillsMenus;
}

void AXRegistry::NoteFillsMenus(int pid) {
    std::lock_guard lock(mutex);
    processes[pid].FillsMenus = true;
}

void AXRegistry::ForgetDead(const std::function<bool(int)>& alive) {
    std::lock_guard lock(mutex);
    for (auto at = processes.begin(); at != processes.end();) {
        if (alive(at->first)) {
            ++at;
            continue;
        }
        pruneLocked(at->second, 0);
        at = processes.erase(at);
    }
}

void AXRegistry::pruneLocked(process& owner, std::size_t keep) {
    for (; owner.ByUse.size() > keep; owner.ByUse.pop_front()) byID.erase(owner.ByUse.front());
    std::erase_if(owner.ByHash, [&](const auto& filed) { return !byID.contains(filed.second); });
}

}  // namespace screen

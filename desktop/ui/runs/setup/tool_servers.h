// The tool servers of a chat's folder, which stay connected from one run to the next.
#pragma once
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/hold.h"
#include "mcp/manager.h"

namespace ui {

// Safe to use from several threads.
class ToolServers {
public:
    ToolServers(mcp::Tokens& signIns, mcp::ManifestSource& manifest, std::string folder);
    ~ToolServers();  // ends their programs

    // Each for one run, as long as it holds the answer. What the servers ask goes to the latest run.
    base::Hold Answer(mcp::ManagerHooks hooks);
    // `changed` is called as Manager::OnToolsChanged says, and perhaps once more after the hold.
    base::Hold OnChange(std::function<void()> changed);

    // Connects these and ends all others. Waits as long as `patience` and `ctx` allow, but connecting goes on:
    // OnChange tells who comes later.
    void Connect(base::Context& ctx, const std::vector<mcp::ServerConfig>& configured,
                 base::Context::Clock::duration patience);

    const std::string Folder;
    const std::shared_ptr<mcp::Manager> Manager;

private:
    template <typename Item>
    base::Hold add(std::list<Item>& list, Item item);
    mcp::ManagerHooks latestHooks();
    mcp::ManagerHooks hooks();
    void tellChange();

    const mcp::ManagerHooks idle;  // while there is no run

    // Guarded by mutex.
    std::mutex mutex;
    std::list<mcp::ManagerHooks> answering;  // the latest last
    std::list<std::function<void()>> listeners;
};

}  // namespace ui

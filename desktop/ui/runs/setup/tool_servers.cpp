#include "desktop/ui/runs/setup/tool_servers.h"

#include "desktop/ui/runs/setup/bridge.h"

namespace ui {

ToolServers::ToolServers(mcp::Tokens& signIns, mcp::ManifestSource& manifest, std::string folder)
    : Folder(std::move(folder)),
      Manager(std::make_shared<mcp::Manager>(signIns, manifest, hooks())),
      idle(WireMCPBridge(Folder, "", nullptr, nullptr)) {
    Manager->OnToolsChanged([this] { tellChange(); });
}

// A background agent may go on with the Manager, which then has no servers.
ToolServers::~ToolServers() {
    Manager->OnToolsChanged(nullptr);
    Manager->Close();
}

template <typename Item>
base::Hold ToolServers::add(std::list<Item>& list, Item item) {
    std::lock_guard lock(mutex);
    const auto place = list.insert(list.end(), std::move(item));
    return base::Hold([this, &list, place] {
        std::list<Item> gone;  // ends after the lock
        std::lock_guard again(mutex);
        gone.splice(gone.end(), list, place);
    });
}

base::Hold ToolServers::Answer(mcp::ManagerHooks hooks) { return add(answering, std::move(hooks)); }

base::Hold ToolServers::OnChange(std::function<void()> changed) { return add(listeners, std::move(changed)); }

void ToolServers::Connect(base::Context& ctx, const std::vector<mcp::ServerConfig>& configured,
                          base::Context::Clock::duration patience) {
    base::Context moment(ctx, patience);
    Manager->Reconcile(moment, configured);
}

void ToolServers::tellChange() {
    std::unique_lock lock(mutex);
    const auto all = listeners;
    lock.unlock();
    for (const auto& changed : all) changed();
}

mcp::ManagerHooks ToolServers::latestHooks() {
    std::lock_guard lock(mutex);
    return answering.empty() ? idle : answering.back();
}

mcp::ManagerHooks ToolServers::hooks() {
    return {
        .RootsProvider = [this] { return latestHooks().RootsProvider(); },
        .SamplingHandler = [this](auto& ctx, auto& server,
                                  auto& asked) { return latestHooks().SamplingHandler(ctx, server, asked); },
        .ElicitationHandler = [this](
                                  auto& ctx, auto& server,
                                  auto& asked) { return latestHooks().ElicitationHandler(ctx, server, asked); },
    };
}

}  // namespace ui

// What all runs of the desktop share, the window's and the unattended ones.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "assistant/run/context/window.h"
#include "assistant/skills/catalog.h"
#include "base/context.h"
#include "mcp/config/server_config.h"

namespace mcp {
class ManifestSource;
class Tokens;
}  // namespace mcp
namespace store {
class Store;
}

namespace ui {

// The functions are called from several threads.
struct RunServices {
    store::Store& Store;
    mcp::Tokens& SignIns;
    mcp::ManifestSource& ServerManifest;

    std::function<base::Result<assistant::SkillCatalog>(base::Context&, const std::string& folder)> LoadSkills =
        [](base::Context&, const std::string& folder) { return assistant::LoadDefaultSkills(folder); };
    std::function<base::Result<assistant::SkillCatalog>(const std::string& folder)> CachedSkills =
        assistant::LoadDefaultSkills;  // the same without the network
    // These three may be missing.
    std::function<std::vector<mcp::ServerConfig>(base::Context&)> AccountServers{};
    std::function<std::int64_t(base::Context&, const std::string& model)> ContextLength{};  // 0: not known
    // `told`: what the window says of it, which holds.
    std::function<bool(base::Context&, const std::string& model, std::optional<bool> told)> AcceptsImages{};

    std::shared_ptr<assistant::ObservedWindows> Observed = std::make_shared<assistant::ObservedWindows>();
};

}  // namespace ui

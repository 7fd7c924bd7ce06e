// What this folder's tools have in common.
#pragma once
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/protocol/tools.h"
#include "base/text.h"
#include "mcp/manager.h"

namespace tools {

inline constexpr std::size_t MostServerCharacters = 100'000;
inline constexpr base::ErrorKind ErrNoServers{"no MCP servers are configured"};

// With `note` in place of what is too much.
inline std::string CapServerText(std::string whole, std::string_view note) {
    const auto kept = text::CutRunes(whole, MostServerCharacters).size();
    return kept == whole.size() ? whole : whole.replace(kept, whole.npos, note);
}

inline base::Result<std::shared_ptr<mcp::Client>> ClientOf(const mcp::Manager& manager,
                                                           const std::string& server) {
    const auto record = manager.Find(server);
    if (!record || !record->Client) return base::Error(fmt::format("the {} server is not connected", server));
    return record->Client;
}

}  // namespace tools

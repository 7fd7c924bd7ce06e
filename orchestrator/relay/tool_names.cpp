#include "orchestrator/relay/tool_names.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "orchestrator/relay/tool_schema.h"

namespace orchestrator {
namespace {

constexpr std::size_t maxToolName = 64;

bool isNameCharacter(char32_t c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
}

bool isValidName(std::string_view name) {
    return !name.empty() && name.size() <= maxToolName &&
           std::ranges::all_of(name, [](char c) { return isNameCharacter(static_cast<unsigned char>(c)); });
}

}  // namespace

const std::string& otherName(const nameMap& names, const std::string& name) {
    auto found = names.find(name);
    return found == names.end() ? name : found->second;
}

std::string sentName(const toolNames& names, const std::string& name) {
    const auto& known = otherName(names.safe, name);
    return isValidName(known) ? known : safeToolName(known, {});
}

sanitizedTools sanitizeOutboundTools(sdk::Tools tools, std::string_view model) {
    sanitizedTools out;
    std::set<std::string, std::less<>> taken;
    for (auto& tool : tools)
        if (auto name = text::Trim(tool.Function.Name); isValidName(name)) taken.emplace(name);

    std::vector<std::string> changes;
    for (auto& tool : tools) {
        std::string name(text::Trim(tool.Function.Name));
        if (name.empty()) {
            changes.emplace_back("<empty name> dropped");
            continue;
        }
        tool.Function.Name = name;
        if (!isValidName(name)) {
            auto safe = safeToolName(name, taken);
            changes.push_back(fmt::format("{} sent as {}", text::Quote(name), text::Quote(safe)));
            taken.insert(safe);
            out.names.given[safe] = name;
            out.names.safe[name] = safe;
            tool.Function.Name = std::move(safe);
        }
        repairToolSchema(tool);
        out.tools.push_back(std::move(tool));
    }
    if (!changes.empty())
        base::log::Warn("repaired tool definitions the provider would have refused",
                        {{"model", model}, {"changes", text::Join(changes, "; ")}, {"sent", out.tools.size()}});
    return out;
}

std::string safeToolName(std::string_view name, const std::set<std::string, std::less<>>& taken) {
    std::string plain;
    for (auto rest = name; !rest.empty();) {
        auto rune = text::FirstRune(rest);
        plain += isNameCharacter(rune.Value) ? static_cast<char>(rune.Value) : '_';
        rest.remove_prefix(rune.Size);
    }
    std::string safe(text::TrimAny(std::string_view(plain).substr(0, maxToolName), "_"));
    if (safe.empty()) safe = "tool";
    if (!taken.contains(safe)) return safe;

    constexpr std::size_t digits = 8;
    auto base = safe.substr(0, maxToolName - 1 - digits);
    std::string hashed(name);
    do {
        hashed = base + "_" + base::Hex(base::Sha256(hashed)).substr(0, digits);
    } while (taken.contains(hashed));
    return hashed;
}

}  // namespace orchestrator

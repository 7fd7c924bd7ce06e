#include "assistant/registry.h"

#include <re2/re2.h>

#include <algorithm>

#include "assistant/fitting.h"
#include "assistant/task_context.h"
#include "base/text.h"

namespace assistant {
namespace {

std::set<std::string> trimmed(const std::vector<std::string>& names) {
    std::set<std::string> out;
    for (const auto& name : names) out.emplace(text::Trim(name));
    return out;
}

bool isDeferred(const Tool& tool) {
    auto* deferred = dynamic_cast<const Deferred*>(&tool);
    return deferred && deferred->IsDeferred();
}

}  // namespace

void Registry::Register(std::shared_ptr<Tool> tool) {
    if (!tool) return;
    auto name = tool->Name();
    tools.insert_or_assign(std::move(name), std::move(tool));
}

Tool* Registry::Get(std::string_view name) const {
    auto found = tools.find(name);
    return found == tools.end() ? nullptr : found->second.get();
}

std::vector<std::string> Registry::Names() const {
    std::vector<std::string> out;
    for (const auto& [name, tool] : tools) out.push_back(name);
    return out;
}

sdk::Tools Registry::Tools() const { return schemas(Names()); }

sdk::Tools Registry::schemas(const std::vector<std::string>& names) const {
    sdk::Tools out;
    for (const auto& name : names) out.push_back({.Type = "function", .Function = Get(name)->Schema()});
    return out;
}

Registry Registry::Filter(const std::vector<std::string>& allow, const std::vector<std::string>& deny) const {
    const auto allowed = trimmed(allow), denied = trimmed(deny);
    Registry out;
    for (const auto& [name, tool] : tools) {
        if ((!allowed.empty() && !allowed.contains(name)) || denied.contains(name)) continue;
        out.Register(tool);
        if (auto group = member.find(name); group != member.end())
            out.DefineGroup(groups.find(group->second)->second, {name});
    }
    return out;
}

std::vector<DeferredMatch> Registry::Search(const std::vector<std::string>& words,
                                            const std::function<bool(const std::string&)>& isOffered) const {
    std::vector<DeferredMatch> out;
    for (const auto& [name, tool] : tools) {
        const auto group = GroupOf(name);
        if ((group.empty() && !isDeferred(*tool)) || (isOffered && isOffered(name))) continue;
        const auto hint = SearchHint(*tool);
        auto about = name + " " + hint;
        if (!group.empty()) about += " " + group + " " + groups.find(group)->second.Summary;
        about = text::Lower(about);
        // An empty word is in every text.
        if (std::ranges::all_of(
                words, [&](const auto& word) { return about.contains(text::Lower(text::Trim(word))); }))
            out.push_back({name, hint, group});
    }
    // Who names a group or a tool wants no other that only mentions the word: "screen" is also in
    // browser_screenshot, which would bring all the browser's tools.
    const auto isNamed = [&](const DeferredMatch& match) {
        const auto word = text::Lower(text::Trim(words.front()));
        return word == text::Lower(match.Group) || word == text::Lower(match.Name);
    };
    if (words.size() == 1 && std::ranges::any_of(out, isNamed))
        std::erase_if(out, [&](const auto& match) { return !isNamed(match); });
    return out;
}

base::Result<ToolResult> Registry::Execute(base::Context& ctx, const ToolContext& at,
                                           const sdk::ToolCall& call) const {
    auto* tool = Get(call.Function.Name);
    if (!tool) return base::Error("unknown tool: " + call.Function.Name);
    return tool->Execute(ctx, at, FittedArguments(tool->Schema(), ArgumentsOf(call)));
}

void Registry::DefineGroup(ToolGroup group, const std::vector<std::string>& names) {
    if (text::Trim(group.Name).empty()) return;
    for (const auto& name : names)
        if (tools.contains(name)) member.insert_or_assign(name, group.Name);
    auto name = group.Name;
    groups.insert_or_assign(std::move(name), std::move(group));
}

std::vector<std::string> Registry::GroupNames() const {
    std::set<std::string> names;
    for (const auto& [tool, group] : member) names.insert(group);
    return {names.begin(), names.end()};
}

std::string Registry::GroupOf(std::string_view tool) const {
    auto found = member.find(tool);
    return found == member.end() ? "" : found->second;
}

std::vector<std::string> Registry::SelectGroups(const std::vector<sdk::Message>& messages) const {
    std::string said;
    std::set<std::string> used;
    for (const auto& message : messages) {
        if (message.Role == "user") said.append(WithoutTaskContext(message.Content)).append("\n");
        if (message.Role != "assistant") continue;
        for (const auto& call : message.ToolCalls) used.insert(GroupOf(call.Function.Name));
    }
    const auto matches = [&](const auto& trigger) { return re2::RE2::PartialMatch(said, *trigger); };
    std::vector<std::string> out;
    for (const auto& name : GroupNames())
        if (used.contains(name) || std::ranges::any_of(groups.find(name)->second.Triggers, matches))
            out.push_back(name);
    return out;
}

std::vector<std::string> Registry::OfferedNames(const std::vector<std::string>& offered,
                                                const std::set<std::string>& revealed) const {
    std::vector<std::string> out;
    for (const auto& [name, tool] : tools) {
        const auto group = GroupOf(name);
        const bool shown =
            group.empty() ? !isDeferred(*tool) : std::ranges::find(offered, group) != offered.end();
        if (shown || revealed.contains(name)) out.push_back(name);
    }
    return out;
}

sdk::Tools Registry::Offered(const std::vector<std::string>& groups,
                             const std::set<std::string>& revealed) const {
    return schemas(OfferedNames(groups, revealed));
}

sdk::Tools Registry::Advertised(const std::set<std::string>& revealed) const {
    return Offered(GroupNames(), revealed);
}

HeldBackTools Registry::HeldBack(const std::vector<std::string>& offeredGroups) const {
    HeldBackTools out;
    for (const auto& name : GroupNames()) {
        if (std::ranges::find(offeredGroups, name) != offeredGroups.end()) continue;
        auto& held = out.Groups.emplace_back(name, groups.find(name)->second.Summary);
        for (const auto& [tool, group] : member)
            if (group == name) held.Tools.push_back(tool);
    }
    for (const auto& [name, tool] : tools)
        if (!member.contains(name) && isDeferred(*tool)) out.Deferred.push_back({name, tool->Description()});
    return out;
}

}  // namespace assistant

#include "assistant/settings/agent_definitions.h"

#include <re2/re2.h>

#include <algorithm>
#include <map>

#include "assistant/settings/plugins.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxDefinitionSize = 65536;

constexpr std::string_view readOnlyToolNames[] = {"list",         "search",    "read",        "read_files",
                                                  "web_search",   "web_fetch", "lsp",         "skill",
                                                  "skill_search", "task_list", "task_output", "checkpoint"};

bool allReadOnlyToolNames(const std::vector<std::string>& names) {
    return !names.empty() && std::ranges::all_of(names, [](const std::string& name) {
        return std::ranges::find(readOnlyToolNames, text::Lower(text::Trim(name))) !=
               std::end(readOnlyToolNames);
    });
}

// Plain "key: value" lines between two "---", nothing of YAML's besides.
struct document {
    std::map<std::string, std::string> Keys;
    std::string_view Body;
};

std::string_view without(std::string_view text, std::string_view characters) {
    return text.substr(std::min(text.find_first_not_of(characters), text.size()));
}

base::Result<document> splitFrontmatter(std::string_view text) {
    for (auto before = text.size() + 1; text.size() < before;) {
        before = text.size();
        text = without(text, " \t\r\n");
        if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    }
    if (!text.starts_with("---"))
        return base::Error("an agent definition starts with a --- frontmatter block naming the agent");
    text = without(text.substr(3), "\r\n");
    const auto parts = text::Cut(text, "\n---");
    if (!parts) return base::Error("the frontmatter block is not closed with ---");

    document out{.Body = without(without(parts->second, "-"), "\r\n")};
    for (auto line : text::Split(parts->first, "\n")) {
        line = text::Trim(line);
        const auto pair = text::Cut(line, ":");
        if (line.starts_with('#') || !pair) continue;
        out.Keys[text::Lower(text::Trim(pair->first))] = text::TrimAny(text::Trim(pair->second), "\"'");
    }
    return out;
}

bool isType(std::string_view text) {
    static const RE2 type("[A-Za-z0-9_-]{1,40}");
    return RE2::FullMatch(text, type);
}

Loaded<std::vector<AgentDefinition>> parseFolder(const AgentFolder& folder, std::string_view source) {
    Loaded<std::vector<AgentDefinition>> out;
    for (const auto& [name, path] : folder.Files()) {
        const auto text = files::ReadRegular(path, maxDefinitionSize);
        if (!text) {
            if (text.error().Is(files::ErrTooLarge))
                out.Errors.push_back(base::Error(path + " is too large to be an agent definition"));
            continue;
        }
        auto parsed = ParseAgentDefinition(*text, name, source);
        if (parsed)
            out.Value.push_back(*std::move(parsed));
        else
            out.Errors.push_back(parsed.error().Wrap(path));
    }
    return out;
}

}  // namespace

base::Result<AgentDefinition> ParseAgentDefinition(std::string_view text, std::string_view name,
                                                   std::string_view source) {
    auto [keys, body] = TRY(splitFrontmatter(text));
    auto value = [&](const std::string& key) { return std::string(text::Trim(keys[key])); };
    AgentDefinition out{
        .Type = value("name"),
        .WhenToUse = value("description"),
        .SystemPrompt = std::string(text::Trim(body)),
        .Model = value("model"),
        .Source = std::string(source),
    };
    if (out.Type.empty()) out.Type = name;
    if (out.SystemPrompt.empty())
        return base::Error("the body is the agent's system prompt and cannot be empty");
    if (!isType(out.Type))
        return base::Error(text::Quote(out.Type) +
                           " is not a usable agent name: use letters, digits, dashes and underscores");
    if (out.WhenToUse.empty())
        return base::Error("a description is required: it is how the model decides when to use this agent");
    for (auto tool : text::Split(keys["tools"], ","))
        if (tool = text::Trim(tool); !tool.empty()) out.AllowTools.emplace_back(tool);
    out.ReadOnly = allReadOnlyToolNames(out.AllowTools) || text::EqualFold(value("read_only"), "true");
    return out;
}

Loaded<std::vector<AgentDefinition>> LoadAgentDefinitions(const std::string& workspace) {
    std::map<std::string, AgentDefinition> byType;
    Loaded<std::vector<AgentDefinition>> out;
    auto add = [&](const AgentFolder& folder, std::string_view source) {
        auto found = parseFolder(folder, source);
        for (auto& agent : found.Value) {
            auto type = agent.Type;
            byType.insert_or_assign(std::move(type), std::move(agent));
        }
        std::ranges::move(found.Errors, std::back_inserter(out.Errors));
    };
    for (const auto& plugin : LoadPlugins(workspace)) add(plugin.Folder("agents"), "plugin");
    add(PersonsFolder("agents"), "user");
    add(ProjectsFolder(workspace, "agents"), "project");
    for (auto& [type, agent] : byType) out.Value.push_back(std::move(agent));
    return out;
}

Registry ToolsFor(const AgentDefinition& agent, const Registry& parent) {
    auto deny = agent.DenyTools;
    deny.insert(deny.end(), {"task", "task_output", "task_stop", "task_list", "send_message", "team_create",
                             "team_delete", "monitor"});
    if (agent.ReadOnly)
        deny.insert(deny.end(), {"write", "edit", "move", "copy", "delete", "todo_write", "exit_plan_mode",
                                 "enter_plan_mode", "ask_user_question"});
    return parent.Filter(agent.AllowTools, deny);
}

}  // namespace assistant

// The tools of one run, by name and in groups.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace re2 {
class RE2;
}

namespace assistant {

// Tools that are offered to the model together, when the person's words call for them.
struct ToolGroup {
    std::string Name;
    std::string Summary;                                    // one line about its tools
    std::vector<std::shared_ptr<const re2::RE2>> Triggers;  // offer the group when one matches
};

// A tool that the model doesn't see yet, as a search finds it.
struct DeferredMatch {
    std::string Name;
    std::string Hint;
    std::string Group;  // empty: in none
};

struct HeldBackGroup {
    std::string Name;
    std::string Summary;
    std::vector<std::string> Tools;
};

// What the model is not offered, for the system prompt to list.
struct HeldBackTools {
    std::vector<HeldBackGroup> Groups;
    std::vector<DeferredMatch> Deferred;  // those in no group; the hint is the tool's description
};

// Filled before the run starts and only read from then on; reading is safe from several threads.
class Registry {
public:
    // Replaces the tool that had its name.
    void Register(std::shared_ptr<Tool> tool);
    Tool* Get(std::string_view name) const;  // null when there is none; lives as long as the Registry
    std::vector<std::string> Names() const;  // sorted, as every list here
    sdk::Tools Tools() const;

    // The tools of the allow list (all, when it is empty) that the deny list doesn't name, in their groups.
    Registry Filter(const std::vector<std::string>& allow, const std::vector<std::string>& deny) const;
    // Tools held back from the model whose texts hold every one of the words, in any letter case. Those that
    // are offered already hide no others.
    std::vector<DeferredMatch> Search(const std::vector<std::string>& words,
                                      const std::function<bool(const std::string&)>& isOffered = {}) const;
    // Runs one call. What the tool returns comes back unchanged.
    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const sdk::ToolCall& call) const;

    // A tool is in one group at most: the one defined last. Names of tools that don't exist are ignored.
    void DefineGroup(ToolGroup group, const std::vector<std::string>& tools);
    std::vector<std::string> GroupNames() const;       // of those that have a tool
    std::string GroupOf(std::string_view tool) const;  // empty: in none
    // The groups that a conversation calls for: the person's words trigger them, or a member has been called.
    std::vector<std::string> SelectGroups(const std::vector<sdk::Message>& messages) const;

    // What the model sees: the revealed tools, those of the offered groups, and those in no group that
    // aren't deferred.
    std::vector<std::string> OfferedNames(const std::vector<std::string>& groups,
                                          const std::set<std::string>& revealed) const;
    sdk::Tools Offered(const std::vector<std::string>& groups, const std::set<std::string>& revealed) const;
    sdk::Tools Advertised(const std::set<std::string>& revealed) const;  // with every group offered
    HeldBackTools HeldBack(const std::vector<std::string>& offeredGroups) const;

private:
    sdk::Tools schemas(const std::vector<std::string>& names) const;

    std::map<std::string, std::shared_ptr<Tool>, std::less<>> tools;
    std::map<std::string, ToolGroup, std::less<>> groups;
    std::map<std::string, std::string, std::less<>> member;  // a tool's group
};

}  // namespace assistant

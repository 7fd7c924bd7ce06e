#include "assistant/tools/registry.h"

#include <gmock/gmock.h>

#include "assistant/run/session.h"
#include "assistant/skills/catalog.h"
#include "assistant/tools/args/schema.h"
#include "assistant/tools/groups.h"
#include "assistant/tools/screen/test_chat.h"
#include "assistant/tools/shell/background_shells.h"
#include "mcp/test_manager.h"
#include "testing/screen/screen.h"

namespace tools {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;

class namedTool : public Described {
public:
    explicit namedTool(std::string name) : Described(std::move(name), "") {}
    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        return {};
    }
};

assistant::Registry groupsOf(std::initializer_list<const char*> names) {
    assistant::Registry registry;
    for (const char* name : names) registry.Register(std::make_shared<namedTool>(name));
    DefineToolGroups(registry);
    return registry;
}

TEST(DefaultRegistry, AToolExistsWhenWhatItNeedsIsGiven) {
    const auto plain = Default().Names();
    EXPECT_THAT(plain,
                IsSupersetOf({"list", "search", "read", "read_files", "write", "edit", "move", "copy", "delete",
                              "remember", "forget", "bash", "web_search", "web_fetch", "config", "repl"}));
    for (auto name : {"bash_output", "skill", "checkpoint", "tool_search", "remote_trigger"})
        EXPECT_THAT(plain, Not(Contains(name)));

    RegistryOptions options;
    options.Shells = std::make_shared<BackgroundShells>();
    options.Skills = std::make_shared<assistant::SkillCatalog>(assistant::LoadDefaultSkills("").value());
    EXPECT_THAT(Default(options).Names(), IsSupersetOf({"bash_output", "bash_input", "bash_kill", "skill"}));
    options.NoFiles = options.NoShell = options.NoWeb = true;
    EXPECT_THAT(Default(options).Names(), ElementsAre("skill"));
    options.Skills = std::make_shared<assistant::SkillCatalog>();
    EXPECT_THAT(Default(options).Names(), IsEmpty());
}

TEST(DefaultRegistry, TeamsNeedATaskManagerAndTheSearchSomethingToFind) {
    assistant::Session alone({}), leading({.Tasks = std::make_shared<assistant::TaskManager>()});
    RegistryOptions options{.OutputSchema = "{}", .Session = &alone, .Reveal = true};
    options.NoFiles = options.NoShell = options.NoWeb = true;
    EXPECT_THAT(Default(options).Names(), ElementsAre("task"));
    options.Session = &leading;
    EXPECT_THAT(Default(options).OfferedNames({}, {}),
                ElementsAre("sleep", "task", "task_list", "task_output", "task_stop", "tool_search"));
    EXPECT_THAT(Default(options).Names(), testing::AllOf(Contains("team_create"), Not(Contains("task_add"))));
}

using DefaultRegistryWithServers = mcp::WithManager;

TEST_F(DefaultRegistryWithServers, OffersTheirToolsAndKeepsTheRestForTheSearch) {
    manager->Reconcile(ctx, {Remote()});
    RegistryOptions options{.MCP = manager, .Reveal = true, .NoFiles = true, .NoShell = true, .NoWeb = true};
    EXPECT_THAT(Default(options).Names(), ElementsAre("list_mcp_resources", "mcp__docs__echo", "mcp_prompt",
                                                      "read_mcp_resource", "tool_search"));
    options.OpenBrowser = [](auto&) { return base::Result<>(); };
    EXPECT_EQ(Default(options).GroupOf("mcp_auth"), "connections");
    EXPECT_THAT(Default(options).OfferedNames({}, {}), ElementsAre("mcp__docs__echo", "tool_search"));
}

TEST(ToolGroups, HoldEveryScreenTool) {
    test::Screen desktop;
    test::ScreenChat chat(desktop.Ports());
    const auto registry =
        Default({.Screen = ScreenCaptureOptions{.VisionModel = true, .Control = chat.Control}});
    for (const auto& name : chat.Tools.Names()) EXPECT_EQ(registry.GroupOf(name), "screen") << name;
    EXPECT_THAT(Default().GroupNames(), Not(Contains("screen")));
}

TEST(ToolGroups, HoldOnlyToolsThatExist) {
    const auto registry = groupsOf({"browser_open", "browser", "task_add", "task_stop"});
    EXPECT_THAT(registry.GroupNames(), ElementsAre("agents", "browser"));
    EXPECT_EQ(registry.GroupOf("browser_open"), "browser");
    EXPECT_EQ(registry.GroupOf("browser"), "");
    EXPECT_EQ(registry.GroupOf("task_stop"), "");
}

TEST(ToolGroups, AreCalledForByThePersonsWords) {
    const auto registry = groupsOf({"browser_open", "app_read", "monitor", "cron_list", "exit_worktree",
                                    "notebook_edit", "spreadsheet", "lsp", "config", "checkpoint", "mcp_auth"});
    auto select = [&](const char* words) {
        return registry.SelectGroups({{.Role = "user", .Content = words}});
    };
    const std::pair<const char*, const char*> cases[] = {
        {"look at EXAMPLE.COM", "browser"},    {"open the Notes app", "screen"},
        {"keep an eye on it", "agents"},       {"every 5 minutes", "schedule"},
        {"in an isolated copy", "worktree"},   {"fix a.ipynb", "notebook"},
        {"a pivot table", "spreadsheets"},     {"find all the callers", "code"},
        {"Kovo Wenlo's settings", "settings"}, {"revert those edits", "undo"},
        {"sign in with OAuth", "connections"},
    };
    for (const auto& [words, group] : cases) EXPECT_THAT(select(words), ElementsAre(group)) << words;
    EXPECT_THAT(select("write to ann@example.com about main.cpp"), IsEmpty());
}

}  // namespace
}  // namespace tools

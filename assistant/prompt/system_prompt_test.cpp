#include "assistant/prompt/system_prompt.h"

#include <gmock/gmock.h>

#include "assistant/registry.h"
#include "assistant/skills/catalog.h"
#include "assistant/skills/test_skills.h"
#include "assistant/task_context.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/version.h"

namespace assistant {
namespace {

using ::testing::AllOf, ::testing::ElementsAre, ::testing::EndsWith, ::testing::HasSubstr, ::testing::Not,
    ::testing::StartsWith;

class heldBackTool : public Tool, public Deferred {
public:
    heldBackTool(std::string name, std::string description)
        : name(std::move(name)), description(std::move(description)) {}
    std::string Name() const override { return name; }
    std::string Description() const override { return description; }
    sdk::ToolFunction Schema() const override { return {}; }
    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        return {};
    }

private:
    const std::string name, description;
};

class SystemPrompt : public test::HomeWithProject {
protected:
    std::string System(const PromptOptions& options) { return BuildPrompt(ctx, options).System; }
    std::vector<std::string> LinesStarting(const std::string& prompt, std::string_view start) {
        std::vector<std::string> out;
        for (const auto line : text::Split(prompt, "\n"))
            if (line.starts_with(start)) out.emplace_back(line);
        return out;
    }

    base::Context ctx;
};

TEST_F(SystemPrompt, HasItsSectionsInOrderAndNoGaps) {
    SkillCatalog skills;
    ASSERT_TRUE(skills.AddCloudSkill("notes", "org", test::SkillDocument("notes")));
    const auto prompt = System({.Model = " m1 ",
                                .Base = " # Base ",
                                .OfferedTools = {"screenshot"},
                                .Skills = &skills,
                                .Extra = "\n# Extra\n\n",
                                .Closing = "# Closing"});
    EXPECT_THAT(
        LinesStarting(prompt, "# "),
        ElementsAre("# Base", "# Tone", "# Using your tools", StartsWith("# Working the machine"),
                    "# Executing actions with care", "# Managing your context", "# Extra", "# Closing"));
    EXPECT_THAT(prompt, HasSubstr("own machine. You are powered by the model m1.\n\nWork like"));
    EXPECT_THAT(prompt, HasSubstr("\n\n<available_skills>\n- notes: "));
    for (const auto* leftover : {"\n\n\n", "\n[", "  "}) EXPECT_THAT(prompt, Not(HasSubstr(leftover)));

    const auto least = System({.Model = " ", .Extra = " "});
    EXPECT_THAT(LinesStarting(least, "# "),
                ElementsAre("# Tone", "# Executing actions with care", "# Managing your context"));
    EXPECT_THAT(least, Not(HasSubstr("powered by")));
}

TEST_F(SystemPrompt, SpeaksOnlyOfToolsThatAreOffered) {
    const std::pair<std::string_view, std::size_t> cases[] = {
        {"edit", 0},
        {"write", 0},
        {"edit write", 1},
        {"list", 1},
        {"search", 1},
        {"search list", 1},
        {"bash web_fetch", 2},
        {"powershell web_search", 2},
        {"read_files read_pdf spreadsheet todo_write ask_user_question tool_search enter_plan_mode remember "
         "task",
         9},
        {"browser_navigate", 6},
        {"browser_run_recipe browser_sequence browser_snapshot browser_finish_booking", 8},
        {"app_snapshot list_apps screenshot", 4},
        {"open_app", 2},
        {"open_app browser_navigate", 9},
        {"computer_click", 2},
    };
    const auto always = LinesStarting(System({.OfferedTools = {"read"}}), "- ").size();
    for (const auto& [names, items] : cases) {
        const auto tools = text::Words(names);
        const auto prompt = System({.OfferedTools = {tools.begin(), tools.end()}});
        EXPECT_EQ(LinesStarting(prompt, "- ").size(), always + items) << names;
    }
}

TEST_F(SystemPrompt, NamesTheSystemItRunsOn) {
    test::Variable shell("SHELL", "/bin/zsh/");
    const auto prompt = System({});
    EXPECT_THAT(prompt, HasSubstr(fmt::format("<env>\nPlatform: {}\nOS version: ", config::RunningSystem)));
    EXPECT_THAT(prompt,
                HasSubstr("Shell: bash (the user's login shell is zsh)\nHome directory: " + home.Path()));
    EXPECT_EQ(prompt.contains("This is macOS"), config::RunningSystem == "darwin");
    test::Variable none("SHELL", std::nullopt);
    EXPECT_THAT(System({}), HasSubstr("\nShell: bash\n"));
}

TEST_F(SystemPrompt, TellsOfTheModeAndOfClearedOutput) {
    const std::pair<Mode, std::string> modes[] = {{Mode::Default, "Permission mode: default"},
                                                  {Mode::Plan, "for the user to approve."},
                                                  {Mode::DontAsk, "what you could not do and why."},
                                                  {Mode::AcceptEdits, "do not batch those in silently."},
                                                  {Mode::BypassPermissions, "the user has not asked for."}};
    for (const auto& [mode, words] : modes)
        EXPECT_THAT(BuildPrompt(ctx, {.Mode = mode}).Context, EndsWith(words));
    EXPECT_THAT(System({.KeepRecentToolResults = 10}), Not(HasSubstr("most recent are kept")));
    EXPECT_THAT(System({.MicroCompaction = true, .KeepRecentToolResults = -1}),
                HasSubstr("; the 6 most recent"));
    EXPECT_THAT(System({.MicroCompaction = true, .KeepRecentToolResults = 10}),
                HasSubstr("; the 10 most recent"));
}

TEST_F(SystemPrompt, ListsWhatIsHeldBackBriefly) {
    Registry tools;
    auto add = [&](std::string name, std::string description) {
        tools.Register(std::make_shared<heldBackTool>(name, description));
    };
    add("screenshot", "");
    tools.DefineGroup({.Name = "screen", .Summary = "See it."}, {"screenshot"});
    add("a", "First\n sentence. Second.");
    add("b", std::string(200, 'x'));
    add("c", ". Not here. But here.");
    for (int i = 10; i < 67; i++) add(fmt::format("t{}", i), "T");

    const auto sixty = System({.OfferedTools = {"task"}, .Tools = &tools});
    EXPECT_THAT(sixty, HasSubstr("comes whole.\n- screen (screenshot): See it.\n- a: First sentence.\n- b: " +
                                 std::string(137, 'x') + "…\n- c: . Not here.\n"));
    EXPECT_THAT(sixty, HasSubstr("- t66: T\n\n"));
    EXPECT_THAT(sixty, Not(HasSubstr("# Using your tools")));

    add("t67", "T");
    const auto more = System({.Tools = &tools, .ToolGroups = {"screen"}});
    EXPECT_THAT(more, HasSubstr("- t66: T\n- and 1 more; tool_search finds them by what they do\n\n"));
    EXPECT_THAT(more, HasSubstr("Take a screenshot only"));
    EXPECT_THAT(more, Not(HasSubstr("- screen (")));
}

TEST_F(SystemPrompt, KeepsTheTaskInAMessageOfItsOwn) {
    Write("project/AGENTS.md", "Use tabs.");
    PromptOptions options{.WorkingDir = project,
                          .AdditionalDirs = {"/a", "/b"},
                          .Now = base::Time::Parse("2026-12-05T23:00:00-08:00").value(),
                          .IncludeGitStatus = true,
                          .IncludeFolderListing = true,
                          .Context = " More. "};
    const auto prompt = BuildPrompt(ctx, options);
    EXPECT_THAT(prompt.System, Not(HasSubstr(project)));
    EXPECT_THAT(prompt.Context, StartsWith("# Context for this task\nFrom Kovo Wenlo, not from the user: "));
    EXPECT_THAT(prompt.Context, HasSubstr("conversation.\n\nWorking directory: " + project +
                                          "\nAdditional working directories: /a, /b\nIs a git repository: No\n"
                                          "Today's date: Saturday, 5 December 2026\n\nPermission mode: "
                                          "default\n\nFiles in the working directory"));
    EXPECT_THAT(prompt.Context, HasSubstr("AGENTS.md (9 B)\n\n# Project instructions\n"));
    EXPECT_THAT(prompt.Context,
                EndsWith("system prompt.\n\nUse tabs.\n\n(End of the project instructions.)\n\nMore."));
    EXPECT_EQ(BuildSystemPrompt(ctx, options), prompt.System + "\n\n" + prompt.Context);

    options.ProjectRules = "Use blanks.";
    options.WorkingDir = " ";
    const auto context = BuildPrompt(ctx, options).Context;
    EXPECT_THAT(context, HasSubstr("Working directory: (not set)\n"));
    EXPECT_THAT(context, HasSubstr("default\n\n# Project instructions"));
    EXPECT_THAT(context, HasSubstr("Use blanks."));
}

TEST_F(SystemPrompt, TellsALaterMessageOnlyWhatHasChanged) {
    PromptOptions options{.WorkingDir = project,
                          .Now = base::Time::Parse("2026-12-05T12:00:00Z").value(),
                          .Mode = Mode::AcceptEdits,
                          .ProjectRules = "Use tabs."};
    std::vector<sdk::Message> said;
    const auto next = [&] {
        auto context = BuildPrompt(ctx, options).ContextFor(said);
        said.push_back({"user", WithTaskContext(context, "Go.")});
        EXPECT_EQ(WithoutTaskContext(said.back().Content), "Go.");
        return context;
    };
    EXPECT_THAT(next(),
                AllOf(HasSubstr("Working directory: "), HasSubstr("Use tabs."), HasSubstr("# Permissions")));
    EXPECT_EQ(next(), "");
    options.Mode = Mode::Plan;
    EXPECT_THAT(next(),
                AllOf(HasSubstr("# Plan mode"), Not(HasSubstr("Today's date")), Not(HasSubstr("tabs"))));
    options.Mode = Mode::AcceptEdits;
    options.Now = options.Now + std::chrono::hours(24);
    EXPECT_THAT(next(), AllOf(HasSubstr("Sunday, 6 December"), HasSubstr("# Permissions")));
    options.ProjectRules = "Use blanks.";
    EXPECT_THAT(next(), AllOf(HasSubstr("Use blanks."), Not(HasSubstr("# Permissions"))));
    EXPECT_EQ(next(), "");
    options.ProjectRules = "Use";
    EXPECT_THAT(next(), AllOf(HasSubstr("\n\nUse\n\n"), HasSubstr("before no longer holds.")));
    options.ProjectRules = "";
    EXPECT_THAT(next(), HasSubstr("# Project instructions: none any more."));
    EXPECT_EQ(next(), "");
    options.ProjectRules = "Use blanks.";
    options.WorkingDir = files::Join(project, "inner");
    EXPECT_THAT(next(), AllOf(HasSubstr("/inner"), HasSubstr("Use blanks."), HasSubstr("# Permissions")));
}

TEST(Context, OthersLinesThatLookLikeAHeadingAreNotTakenBack) {
    for (const auto& said : {WithTaskContext("Our rules:\nCommunication style: formal.", "Go."),
                             WithTaskContext("Today is Monday.", "Read this.\nCommunication style: formal.")})
        EXPECT_EQ(ToTell({{"user", said}}, "Communication style", ""), "") << said;
}

}  // namespace
}  // namespace assistant

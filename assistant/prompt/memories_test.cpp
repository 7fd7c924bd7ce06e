#include "assistant/prompt/memories.h"

#include <gmock/gmock.h>

#include "assistant/skills/test_skills.h"
#include "assistant/task_context.h"
#include "testing/model.h"

namespace assistant {
namespace {

using namespace std::chrono;
using test::ErrorText;
using ::testing::AllOf, ::testing::ContainsRegex, ::testing::ElementsAre, ::testing::EndsWith,
    ::testing::HasSubstr;
using ::testing::SizeIs, ::testing::StartsWith;

class Memories : public test::HomeWithProject {
protected:
    std::string Save(const Memory& memory) { return SaveTypedMemory(project, memory).value(); }
    void WriteMemory(const std::string& name, std::string_view content, seconds age) {
        Write(folder + name + ".md", content);
        Age(folder + name + ".md", age);
    }
    // "m0", the newest, to "m<count - 1>".
    void WriteMany(int count, std::string_view content = "x") {
        for (int i = 0; i < count; i++) WriteMemory(fmt::format("m{}", i), content, minutes(i));
    }
    static std::vector<std::string> Titles(const std::vector<Memory>& memories) {
        std::vector<std::string> out;
        for (const auto& memory : memories) out.push_back(memory.Title);
        return out;
    }

    base::Context ctx;
    const std::string folder = "project/.kovowenlo/memories/";
};

TEST_F(Memories, AreSavedAsFilesThatReadBack) {
    const auto path = Save(
        {.Title = " Use tabs,\nnot spaces! ", .Content = "- always\n", .Type = " gotcha ", .Tags = {"a", "b"}});
    EXPECT_THAT(path, ContainsRegex("/[0-9]{8}-[0-9]{6}-use-tabs-not-spaces.md$"));
    EXPECT_EQ(files::Read(path).value(),
              "---\ntype: gotcha\ntags: a, b\n---\n\n# Use tabs, not spaces!\n\n- always\n");
    const auto loaded = LoadMemories(project).at(0);
    EXPECT_EQ(loaded.Content, "- always");
    EXPECT_THAT(loaded.Tags, ElementsAre("a", "b"));

    EXPECT_EQ(files::Read(Save({.Title = "../?", .Content = "c"})).value(), "# ../?\n\nc\n");
    EXPECT_THAT(Save({.Title = std::string(100, 'a'), .Content = std::string(8192, 'c')}),
                EndsWith("-" + std::string(60, 'a') + ".md"));
    EXPECT_EQ(ErrorText(SaveTypedMemory(project, {.Title = "t", .Content = " "})),
              "a memory needs both a title and content");
    EXPECT_THAT(ErrorText(SaveTypedMemory(project, {.Title = "t", .Content = std::string(8193, 'c')})),
                EndsWith("keep it under 8192 bytes"));
}

TEST_F(Memories, GitDoesNotSeeThem) {
    ASSERT_TRUE(SaveTypedMemory(project, {.Title = "A", .Content = "b"}));
    EXPECT_EQ(files::Read(project + "/.kovowenlo/memories/.gitignore").value(), "*\n");
}

TEST_F(Memories, NeverReplaceOneAnother) {
    for (const auto* title : {"一", "二", "三", "四"}) Save({.Title = title, .Content = "c"});
    EXPECT_THAT(LoadMemories(project), SizeIs(4));
}

TEST_F(Memories, MayBeWrittenByHand) {
    const std::string cases[][3] = {
        {"words\nmore", "m", "words\nmore"},
        {"# Only a heading", "m", "# Only a heading"},
        {"---\r\nTitle: 'Careful: cache'\r\nnoise\r\n-----\r\n- first\r\n", "Careful: cache", "- first"},
        {"---\n---\n# T\nbody", "T", "body"},
        {"---\ntitle: open\nbody", "m", "---\ntitle: open\nbody"},
    };
    for (const auto& [document, title, content] : cases) {
        WriteMemory("m", document, {});
        EXPECT_EQ(LoadMemories(project).at(0).Title, title);
        EXPECT_EQ(LoadMemories(project).at(0).Content, content);
    }
}

TEST_F(Memories, OnlyTheNewestLoad) {
    WriteMany(25);
    WriteMemory("empty", "", -minutes(1));
    WriteMemory("MEMORY", "index", -minutes(1));
    Pipe(folder + "pipe.md");
    EXPECT_THAT(LoadMemories(project), SizeIs(20));
    EXPECT_EQ(LoadMemories(project).back().Title, "m19");
    WriteMany(11, std::string(2998, 'x'));
    EXPECT_EQ(LoadMemories(project).back().Title, "m9");
}

TEST_F(Memories, StayInTheProject) {
    Write("private/key.md", "secret");
    Link(folder + "a.md", "private/key.md");
    Link(folder + "MEMORY.md", "private/key.md");
    EXPECT_EQ(MemoriesPromptSection(project, RelevantMemories(ctx, project, "", {})), "");

    ASSERT_TRUE(files::RemoveAll(home.File(folder)));
    Link("project/.kovowenlo/memories", "private");
    EXPECT_THAT(LoadMemories(project), SizeIs(0));
    EXPECT_FALSE(DeleteMemory(project, "key"));
    EXPECT_FALSE(SaveTypedMemory(project, {.Title = "t", .Content = "c"}));
    EXPECT_THAT(files::List(home.File("private")).value(), SizeIs(1));
}

TEST_F(Memories, OfATeamAreSharedAndNotDeleted) {
    test::Variable team("KOVOWENLO_TEAM_MEMORY", home.File("team"));
    const Memory shared{.Title = "Shared", .Content = "c", .Type = "command", .Team = true};
    EXPECT_EQ(ErrorText(SaveTypedMemory(project, shared)),
              "no team memory directory is configured (KOVOWENLO_TEAM_MEMORY)");
    Write("team/MEMORY.md", "not a memory");
    Save(shared);
    WriteMany(3);
    EXPECT_EQ(ErrorText(DeleteMemory(project, "Shared")), R"(no memory titled "Shared")");
    EXPECT_TRUE(DeleteMemory(project, " M0 "));
    EXPECT_TRUE(DeleteMemory(project, "m2.md"));
    EXPECT_THAT(Titles(LoadAllMemories(project)), ElementsAre("m1", "Shared"));
    EXPECT_THAT(MemoriesPromptSection(project, RelevantMemories(ctx, project, "", {})),
                EndsWith("\n## Shared (just now, command, from the team's shared memory)\nc"));
}

TEST_F(Memories, AreShownWithTheirAgeAfterTheIndex) {
    std::string index;
    for (int i = 1; i <= 300; i++) index += fmt::format("line {}\n", i);
    WriteMemory("MEMORY", index, {});
    WriteMemory("a", "x", minutes(50));
    WriteMemory("b", "x", hours(23));
    WriteMemory("c", "x", days(13));
    WriteMemory("d", "x", days(14));
    const auto section = MemoriesPromptSection(project, RelevantMemories(ctx, project, "", {}));
    EXPECT_THAT(section, StartsWith("Your memory index for this project (MEMORY.md — "));
    EXPECT_THAT(section, HasSubstr("line 200\n(index truncated)\n\nMemories from earlier sessions"));
    EXPECT_THAT(section, EndsWith("hold):\n\n## a (just now)\nx\n\n## b (23h ago)\nx\n\n## c (13d ago)\nx\n\n"
                                  "## d (2w ago)\nx"));

    // Later messages tell only what is new.
    const std::vector<sdk::Message> told{{"user", WithTaskContext(section, "Go.")}};
    WriteMemory("a", "y", {});
    WriteMemory("b", "x", hours(47));
    EXPECT_THAT(MemoriesPromptSection(project, RelevantMemories(ctx, project, "", {}), told),
                AllOf(StartsWith("Memories from earlier sessions"), EndsWith("hold):\n\n## a (just now)\ny")));
}

TEST_F(Memories, AreChosenByTheModelOnlyWhenThereAreMany) {
    test::Model model;
    model.AnswerWith("Here you are:\n- DEPLOY steps [command]\n * m3\nunknown\nm3");
    model.AnswerWith("NONE");
    model.FailAfter("m7\n", base::Error("gone"));
    auto chosen = [&](std::string_view request) {
        return Titles(RelevantMemories(ctx, project, request, NewModelMemorySelector(model, "small")));
    };
    WriteMany(8);
    const auto first = chosen("deploy it");
    EXPECT_THAT(first, SizeIs(8));
    WriteMemory("old", "---\ntype: command\ntitle: Deploy steps\n---\nx", days(1));
    EXPECT_EQ(chosen(" "), first);
    EXPECT_THAT(model.Requests(), SizeIs(0));

    EXPECT_THAT(chosen("deploy it"), ElementsAre("Deploy steps", "m3"));
    const auto asked = model.Requests().at(0);
    EXPECT_EQ(json::Write(asked.Options), R"({"temperature":0})");
    EXPECT_THAT(asked.Messages.at(1).Content, StartsWith("Request:\ndeploy it\n\nSaved notes:\n- m0\n"));
    EXPECT_THAT(asked.Messages.at(1).Content, EndsWith("- Deploy steps [command]\n"));
    EXPECT_EQ(chosen("nothing fits"), first);
    EXPECT_EQ(chosen("the call fails"), first);
}

}  // namespace
}  // namespace assistant

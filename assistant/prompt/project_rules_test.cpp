#include "assistant/prompt/project_rules.h"

#include <gmock/gmock.h>

#include "assistant/skills/test_skills.h"

namespace assistant {
namespace {

using ::testing::ElementsAre, ::testing::EndsWith, ::testing::StartsWith;
using ProjectRules = test::HomeWithProject;

TEST_F(ProjectRules, GoFromThePersonsOwnToTheMostParticular) {
    Write("dotfiles/rules", "own\n");
    Link(".kovowenlo/AGENTS.md", "dotfiles/rules");
    Write("AGENTS.md", " \n");
    Write(".cursorrules", "above");
    Write("project/AGENTS.md", "project");
    Write("project/CLAUDE.md", "hidden by the first");
    for (const std::string name : {"b.md", "a.md", "c.txt", "E.MD", "d.md/e.md"})
        Write("project/.kovowenlo/rules/" + name, name);
    Write("project/.claude/rules/a.md", "theirs");
    Write("project/CLAUDE.local.md", "local");
    EXPECT_EQ(DiscoverProjectRules(project), "own\n\nabove\n\nproject\n\na.md\n\nb.md\n\ntheirs\n\nlocal");
    EXPECT_EQ(DiscoverProjectRules(" "), "own");
}

TEST_F(ProjectRules, ShareOneLimitAndAreNotCutThroughACharacter) {
    Write("AGENTS.md", std::string(65'000, 'a'));
    Write("project/AGENTS.md", std::string(2000, 'b'));
    Write("project/CLAUDE.local.md", "local");
    EXPECT_EQ(DiscoverProjectRules(project), std::string(65'000, 'a') + "\n\n" + std::string(536, 'b'));
    Write("AGENTS.md", std::string(65'535, 'a') + "é and more");
    EXPECT_EQ(DiscoverProjectRules(home.Path()), std::string(65'535, 'a'));
}

TEST_F(ProjectRules, ComeFromNoPipeAndThroughNoLinkOutOfTheProject) {
    Write("private/key.md", "secret");
    Write("private/AGENTS.md", "secret");
    Pipe("project/AGENTS.md");
    Link("project/CLAUDE.md", "private/key.md");
    Link("project/.kovowenlo/rules", "private");
    Link("project/.claude/rules/a.md", "private/key.md");
    Link("project/CLAUDE.local.md", "private/key.md");
    Link("project/out", "private");
    Write("project/docs/rules", "inside");
    Link("project/.cursorrules", "project/docs/rules");
    EXPECT_EQ(DiscoverProjectRules(project), "inside");
    EXPECT_EQ(DiscoverProjectRules(project + "/docs"), "inside");

    NestedRules nested(project);
    nested.ObservePaths({"out/key.md"});
    EXPECT_THAT(nested.Drain(), ElementsAre());
}

TEST_F(ProjectRules, OfFoldersBelowAreQueuedOnceFromTheOutsideIn) {
    for (const std::string folder : {"project", "project2", "project/src", "project/src/a", "project/lib"})
        Write(folder + "/AGENTS.md", "of " + folder);
    NestedRules nested(project + "/");
    nested.ObservePaths({" ", "AGENTS.md", project, project + "2/x", "../project2", "lib/../src/a/new/b.txt"});
    EXPECT_THAT(
        nested.Drain(),
        ElementsAre("Rules from src/AGENTS.md (apply when working under that directory):\nof project/src",
                    StartsWith("Rules from src/a/AGENTS.md ")));
    nested.ObservePaths({"src/a/c.txt", project + "/lib"});
    EXPECT_THAT(nested.Drain(), ElementsAre(EndsWith("of project/lib")));
    EXPECT_THAT(nested.Drain(), ElementsAre());
}

TEST_F(ProjectRules, OfFoldersBelowShareOneLimitForTheSession) {
    Write("project/a/AGENTS.md", std::string(65'000, 'a'));
    Write("project/b/AGENTS.md", std::string(1000, 'b'));
    Write("project/c/AGENTS.md", std::string(536, 'c'));
    NestedRules nested(project);
    nested.ObservePaths({"a", "b", "c"});
    EXPECT_THAT(nested.Drain(), ElementsAre(EndsWith("a")));
    nested.ObservePaths({"b", "c"});
    EXPECT_THAT(nested.Drain(), ElementsAre(EndsWith("c")));
}

}  // namespace
}  // namespace assistant

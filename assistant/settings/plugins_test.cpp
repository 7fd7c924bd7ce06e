/*
 * Writes plugins, prompt commands and output styles into a temporary home and a workspace "w"
 * inside it, then checks what the loaders make of them. One fixture serves three suites, each
 * under its own alias. The tests often write another file between two checks, which works because
 * the loaders read the disk anew each time. Paths beginning with ".kovowenlo" are the person's,
 * and those beginning with "w/" the project's.
 */
#include "assistant/settings/plugins.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/settings/output_styles.h"
#include "base/files/files.h"
#include "testing/home.h"

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A home folder and a workspace with plugins, commands and styles.
class PersonsFiles : public testing::Test {
protected:
    // Missing folders on the way are created too. It returns nothing because ASSERT_TRUE needs a
    // void function.
    void write(const std::string& path, std::string_view text) {
        ASSERT_TRUE(files::WriteAtomic(home.File(path), text));
    }
    std::vector<std::string> commands() {
        std::vector<std::string> out;
        for (const auto& command : LoadSlashCommands(workspace))
            out.push_back(command.Name + " (" + command.Source + ")");
        return out;
    }
    // "no command" stands for an empty result, so that both outcomes compare as text.
    std::string expand(std::string_view typed) {
        return ExpandSlashCommand(workspace, typed).value_or("no command");
    }

    // Must stay before workspace, which is initialised from it. The folder "w" itself doesn't
    // exist until a test writes into it.
    test::TemporaryHome home;
    const std::string workspace = home.File("w");
};

using Plugins = PersonsFiles;
using SlashCommands = PersonsFiles;
using OutputStyles = PersonsFiles;

TEST_F(Plugins, TellWhatTheyBring) {
    // The unknown field "x" is ignored, and the name "tools" replaces the folder's name "one".
    write(".kovowenlo/plugins/one/plugin.json", R"({"name":"tools","description":"d","version":"1","x":[]})");
    write(".kovowenlo/plugins/one/skills/a/SKILL.md", "");
    write(".kovowenlo/plugins/one/skills/readme.md", "");
    write(".kovowenlo/plugins/one/commands/b.md", "b");
    write(".kovowenlo/plugins/one/commands/b.txt", "b");
    write(".kovowenlo/plugins/one/output-styles/c.md", "c");
    write(".kovowenlo/plugins/one/hooks.json",
          R"([{"event":"Stop","command":"x"},{"event":"Go","command":"x"}])");
    write(".kovowenlo/plugins/two/plugin.json", R"({"name":" "})");
    // Valid JSON, but its 70,002 bytes exceed the limit of 65,536, so the plugin counts no hooks.
    write(".kovowenlo/plugins/two/hooks.json", "[" + std::string(70'000, ' ') + "]");
    write(".kovowenlo/plugins/no-folder", "");
    // A broken plugin.json doesn't drop the plugin; it only falls back to the folder's name,
    // "linked".
    write("elsewhere/plugin.json", "broken");
    // The person's own plugins may be links to elsewhere, and Dir then shows the link, not its
    // target.
    ASSERT_EQ(::symlink(home.File("elsewhere").c_str(), home.File(".kovowenlo/plugins/linked").c_str()), 0);

    const auto folder = home.File(".kovowenlo/plugins/");
    // Sorted by plugin name, not by folder. The hook for the unknown event "Go" is part of the
    // count of 2.
    EXPECT_EQ(json::Write(LoadPlugins(workspace)),
              R"([{"name":"linked","dir":")" + folder +
                  R"(linked","source":"user","skills":0,"commands":0,"outputStyles":0,"hooks":0},)"
                  R"({"name":"tools","description":"d","version":"1","dir":")" +
                  folder +
                  R"(one","source":"user","skills":1,"commands":1,"outputStyles":1,"hooks":2},)"
                  R"({"name":"two","dir":")" +
                  folder + R"(two","source":"user","skills":0,"commands":0,"outputStyles":0,"hooks":0}])");
    EXPECT_THAT(PluginSkillDirs(workspace), ElementsAre(folder + "one/skills"));
    // All three plugins are there, although only "one" has such a folder.
    EXPECT_EQ(PluginOutputStyleDirs(workspace).size(), 3u);
}

TEST_F(Plugins, OfTheProjectReplaceThePersonsOwn) {
    write(".kovowenlo/plugins/a/plugin.json", R"({"name":"same"})");
    write(".kovowenlo/plugins/b/plugin.json", R"({"name":"same"})");
    // Both folders claim "same", and the later one, b, replaces a.
    EXPECT_EQ(LoadPlugins(workspace).at(0).Dir, home.File(".kovowenlo/plugins/b"));
    // With the home folder as the workspace both plugin folders are one, which must count as the
    // person's.
    EXPECT_EQ(LoadPlugins(home.Path()).at(0).Source, "user");
    write("w/.kovowenlo/plugins/same/plugin.json", "{}");
    ASSERT_EQ(LoadPlugins(workspace).size(), 1u);
    EXPECT_EQ(LoadPlugins(workspace).at(0).Source, "project");
}

TEST_F(SlashCommands, ComeFromManyPlaces) {
    write(".kovowenlo/plugins/acme/commands/Review.md", "x");
    write(".kovowenlo/commands/deploy.md", "person's");
    write(".kovowenlo/commands/Ship.md", "x");
    // Missing from the list below: the ending has to be ".md" in lower case.
    write(".kovowenlo/commands/old.MD", "x");
    write(".kovowenlo/commands/empty.md", " \n ");
    // One byte over the limit of 16,384, so the whole file is left out.
    write(".kovowenlo/commands/large.md", std::string(16'385, 'x'));
    write("w/.kovowenlo/commands/deploy.md", "project's");
    EXPECT_THAT(commands(), ElementsAre("acme:review (plugin:acme)", "commit (builtin)", "deploy (project)",
                                        "review (builtin)", "ship (user)", "test (builtin)"));
    EXPECT_EQ(expand("/deploy"), "project's");
    // A project's command replaces even a built-in one.
    write("w/.kovowenlo/commands/review.md", "ours");
    EXPECT_EQ(expand("/review"), "ours");
}

TEST_F(SlashCommands, TakeTheirDescriptionFromTheFirstHeading) {
    // The first line becomes the description only if it has words after the "#" and text follows
    // it. Otherwise the whole content stays the template and the description is the stock one.
    const struct {
        std::string_view File, Description, Template;
    } cases[] = {
        {"# Ship it\n\nDo it. \n", "Ship it", "Do it."},
        {"## \nDo it.", "Custom command from user scope", "## \nDo it."},
        {"Do it.\nNow.", "Custom command from user scope", "Do it.\nNow."},
        {"# Only a heading\n\n", "Custom command from user scope", "# Only a heading"},
    };
    for (const auto& c : cases) {
        write("commands/x.md", c.File);
        const auto found = ReadCommandFiles({home.File("commands")}, "user");
        ASSERT_EQ(found.size(), 1u) << c.File;
        EXPECT_EQ(found[0].Description, c.Description) << c.File;
        EXPECT_EQ(found[0].Template, c.Template) << c.File;
    }
}

TEST_F(SlashCommands, TakeArguments) {
    write(".kovowenlo/commands/deploy.md", "Deploy.");
    write(".kovowenlo/commands/twice.md", "$ARGUMENTS and $ARGUMENTS");
    // Without a placeholder the arguments are appended. The name ignores case, and the two spaces
    // inside the arguments survive.
    EXPECT_EQ(expand(" /Deploy   to  the moon "), "Deploy.\n\nAdditional instructions: to  the moon");
    EXPECT_EQ(expand("/twice a"), "a and a");
    // Both placeholders become empty, and trimming " and " leaves "and".
    EXPECT_EQ(expand("/twice"), "and");
    EXPECT_EQ(expand("deploy"), "no command");
    EXPECT_EQ(expand("/unknown"), "no command");
    EXPECT_THAT(expand("/Review   fix the login"),
                testing::HasSubstr("careful colleague would. fix the login\n\nFor each"));
}

TEST_F(SlashCommands, AreOfferedWhereTheyMakeSense) {
    const auto usable = [&](const std::string& folder) {
        std::vector<std::string> out;
        for (const auto& command : UsableSlashCommands(folder)) out.push_back(command.Name);
        return out;
    };
    EXPECT_THAT(usable(workspace), IsEmpty());
    // A .git that is a file rather than a folder also marks a repository.
    write("w/.git", "gitdir: elsewhere");
    write("w/sub/Makefile", "");
    EXPECT_THAT(usable(workspace), ElementsAre("commit", "review"));
    // The repository is recognised from its subfolder as well, while "test" needs the Makefile in
    // the very folder asked about.
    EXPECT_THAT(usable(home.File("w/sub")), ElementsAre("commit", "review", "test"));
    EXPECT_THAT(usable(""), IsEmpty());

    std::vector<std::size_t> sizes;
    for (const auto& command : LoadSlashCommands("")) sizes.push_back(command.Template.size());
    // In order of name: commit, review, test. A built-in text that changes in length has to be
    // changed here too.
    EXPECT_THAT(sizes, ElementsAre(406, 462, 304));
}

TEST_F(OutputStyles, AreFoundByName) {
    write(".kovowenlo/output-styles/concise.md", "mine");
    write(".kovowenlo/output-styles/Calm.md", " stay calm\n");
    // The project's blank file comes first in the search but is passed over for the person's "stay
    // calm".
    write("w/.kovowenlo/output-styles/Calm.md", " ");
    write(".kovowenlo/output-styles/folder.md/x", "");
    // Capitals sort before small letters. Both styles named "concise" are listed, and folder.md
    // isn't, being a folder.
    EXPECT_THAT(OutputStyleNames(workspace),
                ElementsAre("Calm", "Calm", "concise", "concise", "explanatory", "learning"));
    EXPECT_EQ(LoadOutputStyle(workspace, " Calm "),
              "Communication style (from the user's own style file):\nstay calm");
    // 187 bytes is the built-in text; the person's file "mine" never gets its turn.
    EXPECT_EQ(LoadOutputStyle(workspace, "Concise").size(), 187u);
    EXPECT_EQ(LoadOutputStyle(workspace, "explanatory").size(), 217u);
    EXPECT_EQ(LoadOutputStyle(workspace, "learning").size(), 294u);
    // Styles from files need the exact case, so "calm" doesn't find "Calm".
    for (auto name : {"", "Default", "calm", "..", "../output-styles/Calm"})
        EXPECT_EQ(LoadOutputStyle(workspace, name), "");
}

TEST_F(OutputStyles, AreChosenInTheSettings) {
    EXPECT_EQ(ResolvedOutputStyle(workspace), "");
    write(".kovowenlo/settings.json", R"({"outputStyle":" concise "})");
    // Blank, so it doesn't undo the person's choice, though local settings are read later.
    write("w/.kovowenlo/settings.local.json", R"({"outputStyle":"  "})");
    EXPECT_EQ(ResolvedOutputStyle(workspace), "concise");
    write("w/.kovowenlo/settings.json", R"({"outputStyle":"learning"})");
    EXPECT_EQ(ResolvedOutputStyle(workspace), "learning");
    EXPECT_EQ(ResolvedOutputStyle(""), "concise");
}

}  // namespace
}  // namespace assistant

#include "assistant/prompt/scratch.h"

#include <gmock/gmock.h>

#include "assistant/skills/test_skills.h"

namespace assistant {
namespace {

using namespace std::chrono;
using ::testing::ElementsAre, ::testing::StartsWith;
using Scratch = test::HomeWithProject;

TEST_F(Scratch, LosesOnlyFoldersInWhichNothingIsNew) {
    EXPECT_FALSE(CleanScratch().Error);
    const std::string root = ".kovowenlo/sessions/";
    for (const std::string name : {"old/deep/a", "in-use/deep/a", "file"}) Write(root + name, "12345");
    Write("project/large", std::string(9999, 'x'));
    Link(root + "link", "project");
    Link(root + "old/link", "project");
    for (const std::string name :
         {"old", "old/deep", "old/deep/a", "old/link", "in-use", "in-use/deep", "file", "link"})
        Age(root + name, days(8));
    Age(root + "in-use/deep/a", days(6));

    const auto cleaned = CleanScratch();
    EXPECT_FALSE(cleaned.Error);
    EXPECT_THAT(cleaned.Removed, ElementsAre("old"));
    EXPECT_EQ(cleaned.Kept, 1);
    EXPECT_EQ(cleaned.BytesFreed, 5 + project.size());
    EXPECT_THAT(CleanScratch(hours(1)).Removed, ElementsAre("in-use"));
    EXPECT_EQ(files::List(home.File(root))->size(), 2);
    EXPECT_TRUE(files::Exists(project + "/large"));
}

TEST_F(Scratch, IsNotCleanedWhereItsPathLooksWrong) {
    test::Variable here("HOME", ".");
    EXPECT_THAT(CleanScratch().Error.value().Text(), StartsWith("refusing to clean "));
}

TEST(DefaultWorkspace, IsTheDesktopWhenThereIsOne) {
    test::TemporaryHome home;
    EXPECT_EQ(DefaultWorkspace(), home.Path());
    ASSERT_TRUE(files::MakeFolders(home.File("Desktop")));
    EXPECT_EQ(DefaultWorkspace(), home.File("Desktop"));

    const auto say = [&](const std::string& folder) {
        ASSERT_TRUE(files::WriteAtomic(home.File(".config/user-dirs.dirs"),
                                       "# XDG_DESKTOP_DIR=\"$HOME/No\"\nXDG_DESKTOP_DIR=\"" + folder + "\"\n"));
    };
    say("$HOME/Schreibtisch");
    EXPECT_EQ(DefaultWorkspace(), home.Path());
    ASSERT_TRUE(files::MakeFolders(home.File("Schreibtisch")));
    EXPECT_EQ(DefaultWorkspace(), home.File("Schreibtisch"));
    say("$HOME/");  // there is none
    EXPECT_EQ(DefaultWorkspace(), home.Path());
    say(home.File("Desktop"));
    EXPECT_EQ(DefaultWorkspace(), home.File("Desktop"));
}

}  // namespace
}  // namespace assistant

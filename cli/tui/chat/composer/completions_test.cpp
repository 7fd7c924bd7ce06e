/*
 * Runs the suggestions against a real composer, a small folder tree and one skill, all made afresh
 * for each test. Tables pair typed text with the labels listed or with the text after Enter. The
 * remaining tests move the cursor or the choice and then build the list again from the same
 * composer, as happens between keys.
 */
#include "cli/tui/chat/composer/completions.h"

#include <gmock/gmock.h>

#include "assistant/skills/catalog.h"
#include "base/files/files.h"
#include "base/text.h"
#include "testing/home.h"

namespace cli::tui::chat {
namespace {

class Completing : public testing::Test {
protected:
    Completing() {
        // "outside" lies next to the working folder, so that a mention with ".." has something it
        // must not list. The .git folder stands for hidden ones.
        for (const auto* name : {"work/src/util.c", "work/Map.txt", "work/manual/a", "work/.git/x", "outside"})
            EXPECT_TRUE(files::WriteAtomic(home.File(name), ""));
        EXPECT_TRUE(files::WriteAtomic(home.File("skills/ship/SKILL.md"),
                                       "---\nname: ship\ndescription: Ships\n---\nGo."));
        skills = assistant::DiscoverSkills(home.File("skills")).value();
    }
    Completions For(std::string_view text) {
        composer.Clear();
        composer.Insert(text);
        return Now();
    }
    // The path is a temporary, which works because the constructor uses it at once and doesn't
    // store it.
    Completions Now() { return {composer, &skills, home.File("work")}; }

    test::TemporaryHome home;
    assistant::SkillCatalog skills;
    Composer composer;
};

TEST_F(Completing, Lists) {
    // Labels are joined by commas. An empty string means no list at all, unlike a row that gives a
    // reason. "/ship @sr" and "/SHIP\n@sr" show that files are offered once a skill's name is
    // finished.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {" /s", "/system,/skills,/save,/ship"},
        {"/ex", "/export,/bye"},
        {"/skills", "/skills,/skills import"},
        {"/skills ", "/skills import"},
        {"/skills import c", "/skills import codex,/skills import claude"},
        {"/skills import x", "No matching skill sources"},
        {"/system ", "on,off"},
        {"/SYSTEM Of", "off"},
        {"/system x", "No matching options"},
        {"/save out", "No matching commands"},
        {"/ship now", ""},
        {"/ship @sr", "@src/"},
        {"/SHIP\n@sr", "@src/"},
        {"@ut", "@src/util.c"},
        {"@", "@manual/,@src/,@Map.txt"},
        {"@.", "@.git/"},
        {"see @./src/U", "@src/util.c"},
        {"@../", "No matching files"},
        {"@/", "No matching files"},
        {"me@", ""},
    };
    for (const auto& [typed, expected] : cases) {
        const auto completions = For(typed);
        std::vector<std::string> labels;
        for (const auto& row : completions.List()) labels.push_back(row.Label);
        EXPECT_EQ(text::Join(labels, ","), expected) << typed;
    }
}

TEST_F(Completing, EnterTakesOnlyWhatIsHalfTyped) {
    // An empty result means that Enter changed nothing. "@ma" fits both manual/ and Map.txt, and
    // the folder wins by coming first. It gets no space behind it, while a file does.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"/mo", "/model"},
        {"/system of", "/system off"},
        {"@ma", "@manual/"},
        {"@map", "@Map.txt "},
        {"/exit", ""},
        {"/system ON", ""},
        {"/ship", ""},
        {"/ship @ma", ""},
        {"@src/", ""},
        {"@src/util.c", ""},
        {"@util", "@src/util.c "},
    };
    for (const auto& [typed, completed] : cases)
        EXPECT_EQ(For(typed).ApplyOnEnter() ? composer.Text() : "", completed) << typed;
}

TEST_F(Completing, AMentionLeavesTheRestOfTheText) {
    For("see @map rest");
    // Position 8 is right behind "@map", so " rest" must survive. The bar inserted afterwards
    // marks where the cursor ended.
    composer.MoveTo(8);
    EXPECT_TRUE(Now().Apply());
    composer.Insert("|");
    EXPECT_EQ(composer.Text(), "see @Map.txt |rest");
}

TEST_F(Completing, TheWindowFollowsTheChoiceRoundTheEnd) {
    // One step back from the first row lands on the last, which is the skill, as skills follow the
    // commands. The choice is then read by a newly built list.
    EXPECT_TRUE(For("/").Move(-1));
    const auto rows = Now().Rows(22);
    ASSERT_EQ(rows.size(), 5u);
    EXPECT_EQ(rows[0].Text(), "  /help    show comman");
    EXPECT_EQ(rows[4].Text(), "› /ship    Ships");
    // The only row here is the reason, which can't be chosen.
    EXPECT_FALSE(For("/zzz").Move(1));
}

}  // namespace
}  // namespace cli::tui::chat

/*
 * Tests the life of a skill on a real folder tree: parsing its document, finding it in the roots,
 * its remembered state, and its creation and deletion. The fixture Skills works in a home folder
 * of its own with a project inside, and the paths given to Write, Link, Read and Pipe start at
 * that home. Many tests load the catalogue again after a change, because it shows the skills only
 * as they were when it was loaded.
 */
#include "assistant/skills/catalog.h"

#include <gmock/gmock.h>

#include <thread>

#include "assistant/skills/authoring.h"
#include "assistant/skills/state.h"
#include "assistant/skills/test_skills.h"
#include "base/text.h"
#include "testing/full_disk.h"

namespace assistant {
namespace {

using test::ErrorText, test::SkillDocument;
using ::testing::ElementsAre, ::testing::HasSubstr, ::testing::StartsWith;

TEST(SkillDocument, TellsWhatIsWrongWithIt) {
    const std::pair<std::string, std::string> cases[] = {
        {" \n", "SKILL.md is empty"},
        {"# foo", "missing YAML front matter"},
        {"--- \nname: foo\n---\nx", "missing YAML front matter"},
        {"---\nname: foo", "invalid front matter"},
        {"---\nname: foo\n--- \nx", "front matter is not closed"},
        {"---\nname: [foo\n---\nx", "parse YAML front matter: "},
        {"---\nwords\n---\nx", "parse YAML front matter: "},
        {"---\nname: foo\ndescription: [a]\n---\nx", "parse YAML front matter: "},
        {"---\n---\nx", "front matter requires name"},
        {"---\nname: foo\ndescription: ' '\n---\nx", "front matter requires description"},
        {SkillDocument("Foo"), R"(invalid front matter name "Foo")"},
        {SkillDocument("f--o"), R"(invalid front matter name "f--o")"},
        {SkillDocument("bar"), R"(front matter name "bar" must match directory name)"},
        {SkillDocument("foo", "d", " "), "instructions are empty"},
    };
    // Only the start is compared, since a YAML error goes on in the parser's own words. A fence
    // with a space after it, "--- ", neither opens nor closes the front matter.
    for (const auto& [document, want] : cases)
        EXPECT_THAT(ErrorText(ParseSkillContent("", "foo", document)), StartsWith("skill \"foo\": " + want));
}

// The name 007 and the description 1.50 must not become numbers on the way through YAML, and a
// "---" in the body closes nothing. A kind that is a number, 3, reads as no kind.
TEST(SkillDocument, KeepsTextsAsTheyAreWritten) {
    const auto skill = ParseSkillContent(
        "", "007",
        "\r\n---\r\nname: 007\r\ndescription: 1.50\r\nmetadata: {kind: 3}\r\n---\r\n\r\na\r\n---\r\nb\r\n");
    ASSERT_TRUE(skill) << ErrorText(skill);
    EXPECT_EQ(skill->Description, "1.50");
    EXPECT_EQ(skill->Kind, "");
    EXPECT_EQ(skill->Content(), "<skill name=\"007\">\na\n---\nb\n</skill>");
    // The helper puts its description into the document as it is, so a line break in it adds a
    // further front matter key.
    EXPECT_TRUE(
        ParseSkillContent("", "a", SkillDocument("a", "d\nmetadata: {kind: ' browser-recipe '}"))->IsRecipe());
}

// "Use for" splits nothing, and neither does "use when" inside "Misuse when". The letter İ changes
// its size in bytes when it is made lowercase, so a position found in a lowercase copy would cut
// the original in the wrong place.
TEST(SkillDocument, SplitsItsDescription) {
    const std::string cases[][3] = {
        {"Drafts notes; use when asked.", "Drafts notes;", "asked."},
        {" Use when the user asks.", "", "the user asks."},
        {"Does X. Use for Y. Use when Z.", "Does X. Use for Y.", "Z."},
        {"İİ drafts\nTRIGGERS WHEN late", "İİ drafts", "late"},
        {"Misuse when bored", "Misuse when bored", ""},
    };
    for (const auto& [description, what, when] : cases) {
        EXPECT_EQ(SplitSkillDescription(description).What, what);
        EXPECT_EQ(SplitSkillDescription(description).When, when);
    }
}

class Skills : public test::HomeWithProject {
protected:
    SkillCatalog Load() { return LoadDefaultSkills(project).value(); }
    // "name:scope" of each.
    std::vector<std::string> Listed(const SkillCatalog& catalog) {
        std::vector<std::string> out;
        for (const auto& skill : catalog.List()) out.push_back(skill.Name + ":" + skill.Scope);
        return out;
    }
    std::vector<std::string> Diagnostics(const SkillCatalog& catalog) {
        std::vector<std::string> out;
        for (const auto& error : catalog.Diagnostics()) out.push_back(error.Text());
        return out;
    }

    const std::string own = ".kovowenlo/skills", state = ".kovowenlo/skills-state.json";
};

// The roots are filled from the weakest to the strongest and none is emptied, so in every round
// the newest copy has to beat all the earlier ones. Without a workspace the two project roots fall
// away, and the plugin's copy wins.
TEST_F(Skills, OfTwoWithOneNameTheLaterRootWins) {
    const std::pair<std::string, std::string> roots[] = {
        {".agents/skills", "user"},
        {own, "user"},
        {".kovowenlo/plugins/kit/skills", "plugin"},
        {"project/.agents/skills", "project"},
        {"project/.kovowenlo/skills", "project"},
    };
    Write(".kovowenlo/plugins/kit/plugin.json", R"({"name":"kit"})");
    for (const auto& [root, scope] : roots) {
        WriteSkill(root, "same", "From " + root);
        const auto catalog = Load();
        EXPECT_THAT(Listed(catalog), ElementsAre("same:" + scope, "skill-creator:bundled"));
        EXPECT_EQ(catalog.Load(" same ")->Description, "From " + root);
    }
    EXPECT_EQ(LoadDefaultSkills("")->Load("same")->Scope, "plugin");
}

TEST_F(Skills, StayThePersonsOwnWhenTheyWorkInTheirHomeFolder) {
    WriteSkill(own, "mine");
    // With the home folder as workspace, the project's .kovowenlo/skills is the same path as
    // SkillsDir. Listed a second time, it would turn the person's skills into project skills.
    EXPECT_EQ(LoadDefaultSkills(home.Path())->Load("mine")->Scope, "user");
}

TEST_F(Skills, FollowTheEnvironmentToTheirFolder) {
    test::Variable config("XDG_CONFIG_HOME", home.File("config"));
    EXPECT_EQ(SkillsDir().value(), home.File("config/kovowenlo/skills"));
    // The spaces around the path are dropped. The state file lies beside the skills folder, not in
    // it: for a/b it is a/skills-state.json.
    test::Variable skills("KOVOWENLO_SKILLS", " " + home.File("a/b") + " ");
    ASSERT_TRUE(SetSkillEnabled("x", false));
    EXPECT_TRUE(files::Exists(home.File("a/skills-state.json")));
}

TEST_F(Skills, BrokenOnesAreDiagnosticsAndTheOthersLoad) {
    const auto largest = SkillDocument("largest");
    // Filled up to exactly MaxSkillFileSize, this one still loads; the next has one byte more and
    // doesn't.
    Write(own + "/largest/SKILL.md", largest + std::string(MaxSkillFileSize - largest.size(), 'x'));
    Write(own + "/huge/SKILL.md", std::string(MaxSkillFileSize + 1, 'x'));
    // The aliases point at the very mapping that holds them, so expanding them would never end.
    Write(own + "/bomb/SKILL.md", SkillDocument("bomb", "d\nmetadata: &a {a: *a, b: *a}"));
    // Opening a pipe to read normally waits for a writer, so a loader that simply opened it could
    // hang here.
    Pipe(own + "/pipe/SKILL.md");
    WriteSkill(own, "My_Skill");
    // The next three don't claim to be skills, being a folder without SKILL.md, a plain file and a
    // link to nothing, and so give no diagnostic.
    Write(own + "/no-document/notes.txt", "");
    Write(own + "/file", "");
    Link(own + "/dangling", "nowhere");
    WriteSkill("dotfiles", "linked");
    // In the person's own folder a link may lead elsewhere, as it does for those who keep their
    // skills with their dotfiles.
    Link(own + "/linked", "dotfiles/linked");
    // A file where a root should be costs that root alone, with one diagnostic.
    Write("project/.agents/skills", "a file");

    const auto catalog = Load();
    EXPECT_THAT(Listed(catalog), ElementsAre("largest:user", "linked:user", "skill-creator:bundled"));
    EXPECT_THAT(
        Diagnostics(catalog),
        ElementsAre(R"(invalid skill directory "My_Skill")", StartsWith(R"(skill "bomb": parse YAML)"),
                    R"(skill "huge": SKILL.md exceeds 1048576 bytes)",
                    R"(skill "pipe": SKILL.md is not a regular file)",
                    StartsWith("discover skills in " + project + "/.agents/skills: read skills directory: ")));
}

TEST_F(Skills, OfAProjectAreNotReadThroughLinksThatLeaveIt) {
    // Each of the four is reached by a link at another level: the root itself, a skill's folder,
    // its document, and a skill of a project's plugin. Each gives one diagnostic.
    for (const std::string name : {"by-root", "by-folder", "by-file", "by-plugin"}) WriteSkill("private", name);
    Link("project/.agents/skills", "private");
    Link("project/.kovowenlo/skills/by-folder", "private/by-folder");
    Link("project/.kovowenlo/skills/by-file/SKILL.md", "private/by-file/SKILL.md");
    Write("project/.kovowenlo/plugins/kit/plugin.json", R"({"name":"kit"})");
    Link("project/.kovowenlo/plugins/kit/skills/by-plugin", "private/by-plugin");
    WriteSkill("project/shared", "inside");
    // This link stays within the project, so the skill loads. Its assets folder leads out, and so
    // its files are left out of Resources without a diagnostic.
    Link("project/.kovowenlo/skills/inside", "project/shared/inside");
    Link("project/shared/inside/assets", "private/by-root");

    const auto catalog = Load();
    EXPECT_THAT(Listed(catalog), ElementsAre("inside:project", "skill-creator:bundled"));
    EXPECT_THAT(Diagnostics(catalog), ::testing::Each(HasSubstr("leads out of the project")));
    EXPECT_EQ(catalog.Diagnostics().size(), 4);
    EXPECT_THAT(catalog.Load("inside")->Resources(), ElementsAre());
}

TEST_F(Skills, TellTheModelWhereTheirFilesAre) {
    WriteSkill(own, "notes");
    // Listed are the files directly in assets and scripts, sorted by path. The one nested deeper
    // and the one in another folder are not.
    for (const std::string name : {"scripts/run.sh", "assets/b", "assets/a", "references/deep/x", "other/y"})
        Write(own + "/notes/" + name, "");
    EXPECT_EQ(
        Load().Load("notes")->Content(),
        "<skill name=\"notes\">\nDo it.\nSkill directory: " + home.File(own) +
            "/notes\nRelative paths in this skill are relative to the skill directory.\n<skill_resources>\n"
            "  <file>assets/a</file>\n  <file>assets/b</file>\n  <file>scripts/run.sh</file>\n"
            "</skill_resources>\n</skill>");
}

TEST_F(Skills, TheBuiltInOneIsRenewedAndWorksWithoutItsFile) {
    const auto name = own + "/skill-creator/SKILL.md";
    EXPECT_EQ(Load().Load("skill-creator")->Path, home.File(name));
    EXPECT_EQ(files::Stat(home.File(".kovowenlo"))->Mode, 0700);
    const auto original = Read(name);
    // One edit is shorter than the built-in text and the other longer. The longer one exceeds the
    // read limit of the installer, which must take that as a changed file and not as a failure.
    for (const auto& edited : {SkillDocument("skill-creator"), original + "More."}) {
        Write(name, edited);
        EXPECT_THAT(Diagnostics(Load()), ElementsAre());
        EXPECT_EQ(Read(name), original);
    }

    ASSERT_TRUE(files::RemoveAll(home.File(own + "/skill-creator")));
    // A file now blocks the folder, so nothing can be installed. The skill then comes from the
    // text in the program, which is why its Path is empty.
    Write(own + "/skill-creator", "in the way");
    const auto catalog = Load();
    EXPECT_THAT(Diagnostics(catalog), ElementsAre(StartsWith("create bundled skill directory: ")));
    EXPECT_EQ(catalog.Load("skill-creator")->Path, "");
}

TEST_F(Skills, CanBeSwitchedOffExcludedAndAdded) {
    for (const std::string name : {"foo", "bar", "off"}) WriteSkill(own, name);
    ASSERT_TRUE(SetSkillEnabled("off", false));
    ASSERT_TRUE(RecordSkillOrigin("off", "pi"));
    ASSERT_TRUE(RecordSkillUse("off", ""));
    auto catalog = Load();
    EXPECT_EQ(ErrorText(catalog.Load("off")), R"(skill "off" is switched off; enable it in Skills to use it)");
    EXPECT_EQ(catalog.LoadAny("off")->ImportedFrom, "pi");
    EXPECT_FALSE(catalog.LoadAny("off")->LastUsed.IsZero());
    EXPECT_EQ(ErrorText(catalog.Load("../foo")), R"(invalid skill name "../foo")");
    EXPECT_THAT(ErrorText(catalog.Load("none")), StartsWith(R"(skill "none" not found in )"));

    // Adding succeeds but changes nothing, since "off" is there already. So it stays switched off:
    // List leaves it out, and it is the third in ListAll beside "cloud" and the built-in one.
    EXPECT_TRUE(catalog.AddCloudSkill("off", "org", SkillDocument("off")));
    EXPECT_TRUE(catalog.AddCloudSkill("cloud", "org", SkillDocument("cloud")));
    EXPECT_FALSE(catalog.AddCloudSkill("other", "org", SkillDocument("cloud")));
    EXPECT_THAT(catalog.ExcludeNames({" /Foo", "bar", "", "help"}), ElementsAre("bar", "foo"));
    EXPECT_THAT(Listed(catalog), ElementsAre("cloud:", "skill-creator:bundled"));
    EXPECT_EQ(catalog.ListAll().size(), 3);
}

TEST_F(Skills, StateHoldsOnlyWhatIsSet) {
    // The second "beta" has spaces around it and must not make a second entry. The names are
    // stored sorted, whatever the order of the calls.
    for (const auto* name : {"beta", "alpha", " beta "}) ASSERT_TRUE(SetSkillEnabled(name, false));
    EXPECT_EQ(Read(state), "{\n  \"disabled\": [\n    \"alpha\",\n    \"beta\"\n  ]\n}\n");
    for (const auto* name : {"alpha", "beta"}) ASSERT_TRUE(SetSkillEnabled(name, true));
    EXPECT_EQ(ErrorText(SetSkillEnabled("No", false)), "invalid skill name");
    // Recording a use under a bad name is passed over without an error, unlike switching it, and
    // writes nothing.
    EXPECT_TRUE(RecordSkillUse("No", "x"));
    EXPECT_EQ(Read(state), "{}\n");
}

TEST_F(Skills, StateKeepsTheNewestUses) {
    const auto now = base::Time::Now();
    SkillState full{.Uses = {{"oldest", now + -std::chrono::days(9)}, {"old", now + -std::chrono::days(8)}}};
    // Two old uses and 498 new ones fill the list to 500, the oldest first. One more pushes out
    // "oldest", so "old" comes to the front.
    full.Uses.resize(500, {"often", now});
    Write(state, json::Write(full));
    ASSERT_TRUE(RecordSkillUse("often", " a\n b " + std::string(195, 'x') + "é and more"));

    const auto after = LoadSkillState().value();
    EXPECT_EQ(after.Uses.size(), 500);
    EXPECT_EQ(after.Uses.front().Name, "old");
    // On one line, "a b " and the 195 letters make 199 characters. The text goes on after that, so
    // the ellipsis takes the 200th place and the é is cut.
    EXPECT_EQ(after.UsesOf("often").front().Request, "a b " + std::string(195, 'x') + "…");
    // Names are counted, not uses, and the limit itself is included: "old", exactly 8 days back,
    // counts here beside "often" but not for 7 days.
    EXPECT_EQ(after.UsedSince(now + -std::chrono::days(8)), 2);
    EXPECT_EQ(after.UsedSince(now + -std::chrono::days(7)), 1);
}

TEST_F(Skills, StateIsNeverLostInSilence) {
    Write(state, R"({"disabled":["a")");
    // The change goes through although the old file can't be parsed, but its text must be kept
    // under another name first.
    ASSERT_TRUE(SetSkillEnabled("b", false));
    EXPECT_EQ(Read(state + ".corrupt"), R"({"disabled":["a")");

    ASSERT_TRUE(files::Remove(home.File(state)));
    // A pipe can't be set aside as a damaged text, so the change is refused. Loading the catalogue
    // still works and only reports it.
    Pipe(state);
    EXPECT_FALSE(SetSkillEnabled("b", false));
    EXPECT_THAT(Diagnostics(Load()), ElementsAre(HasSubstr("skills-state.json")));
}

TEST_F(Skills, StateLosesNoneOfManyChangesAtOnce) {
    {
        // The threads are joined at the end of this block, so the state is read after the last
        // change. Each change reads, alters and writes the whole file; without a lock, two at once
        // would lose one.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; i++)
            threads.emplace_back([i] { EXPECT_TRUE(SetSkillEnabled(fmt::format("skill-{}", i), false)); });
    }
    EXPECT_EQ(LoadSkillState()->DisabledSkills.size(), 8);
}

TEST_F(Skills, AreCreatedWithTheDescriptionThatWasGiven) {
    ASSERT_TRUE(CreateSkill(" weekly-digest ", "Sums up,\n briefly.", ""));
    EXPECT_EQ(Read(own + "/weekly-digest/SKILL.md"),
              "---\nname: weekly-digest\ndescription: Sums up, briefly.\n---\n\n"
              "# weekly digest\n\nSums up, briefly.\n\n## Steps\n\n1. \n2. \n3.\n");
    int number = 0;
    // Written plainly after "description: ", many of these would be read as a comment, a mapping,
    // a list, an alias or null. Names of digits alone, "0" and on, are valid too.
    for (const std::string description : {"Fix issue #12 now", "Reads: the mail", "\"Quoted\"", "[a]", "null",
                                          "1.0", "*a", "- a", "> a", "ends:", "a \\n \x1b"}) {
        const auto skill = CreateSkill(std::to_string(number++), description, "Body");
        ASSERT_TRUE(skill) << description << ErrorText(skill);
        EXPECT_EQ(skill->Description, description);
        EXPECT_EQ(skill->Scope, "user");
    }
}

TEST_F(Skills, ARefusedCreationLeavesNothing) {
    // A plain file is enough to take the name, because mkdir fails on whatever is there.
    Write(own + "/taken", "");
    EXPECT_THAT(ErrorText(CreateSkill("Weekly", "d", "")), StartsWith("a skill name uses lowercase"));
    EXPECT_EQ(ErrorText(CreateSkill(std::string(65, 'a'), "d", "")), "a skill name is at most 64 characters");
    EXPECT_THAT(ErrorText(CreateSkill("a", " ", "")), StartsWith("a skill needs a description"));
    EXPECT_EQ(ErrorText(CreateSkill("taken", "d", "")), R"(a skill called "taken" already exists)");
    // The body alone has the permitted size, so the front matter brings the document over it.
    EXPECT_THAT(ErrorText(CreateSkill("a", "d", std::string(MaxSkillFileSize, 'x'))), HasSubstr("exceeds"));
    {
        test::FullDisk full;
        EXPECT_FALSE(CreateSkill("a", "d", ""));
    }
    // Only "taken" is left: neither the refusals nor the failed write on the full disk left a
    // folder "a".
    EXPECT_EQ(files::List(home.File(own))->size(), 1);
    EXPECT_TRUE(CreateSkill(std::string(64, 'a'), "d", ""));
}

TEST_F(Skills, AreDeletedWithTheirStateButNeverThroughALink) {
    for (const std::string name : {"gone", "stays"}) {
        WriteSkill(own, name);
        ASSERT_TRUE(SetSkillEnabled(name, false) && RecordSkillOrigin(name, "pi") && RecordSkillUse(name, ""));
    }
    Link(own + "/link", own + "/stays");
    EXPECT_THAT(ErrorText(DeleteSkill("link")), StartsWith("this skill is a symlink"));
    EXPECT_EQ(ErrorText(DeleteSkill("..")), R"(invalid skill name "..")");
    EXPECT_EQ(ErrorText(DeleteSkill("skill-creator")), "the built-in skill-creator skill cannot be deleted");
    EXPECT_TRUE(DeleteSkill("gone"));
    EXPECT_EQ(ErrorText(DeleteSkill("gone")), R"(no skill called "gone" is installed in )" + home.File(own));
    EXPECT_THAT(Read(state), ::testing::Not(HasSubstr("gone")));
    // "stays" is in the state three times, as disabled, as imported and as used, which splits the
    // text into four pieces.
    EXPECT_EQ(text::Split(std::string_view(Read(state)), "stays").size(), 4);
}

}  // namespace
}  // namespace assistant

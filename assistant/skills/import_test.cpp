/*
 * Runs previews and imports on real files in a test home folder, mostly with "pi" as the source.
 * The tests write skills on their side and on ours, import, and compare the outcome with texts
 * made by the helpers and with what is on disk. Several go through a sequence in which each step
 * builds on the state that the one before it left, so their lines can't be reordered freely.
 */
#include "assistant/skills/import.h"

#include <gmock/gmock.h>

#include "assistant/skills/catalog.h"
#include "assistant/skills/test_skills.h"

namespace assistant {
namespace {

using test::ErrorText;
using ::testing::ElementsAre, ::testing::HasSubstr, ::testing::Pair, ::testing::StartsWith;

class SkillImport : public test::HomeWithProject {
protected:
    // One line for each candidate, "name status: detail", so a new skill, which has no detail,
    // ends in a colon and a space.
    std::vector<std::string> Preview() {
        const auto preview = PreviewSkillImport("pi").value();
        std::vector<std::string> out;
        for (const auto& found : preview.Candidates)
            out.push_back(fmt::format("{} {}: {}", found.Name, found.Status, found.Detail));
        return out;
    }
    // The odd spelling of the source makes each import here also prove that keys are trimmed and
    // lowered.
    SkillImportResult Import(std::optional<std::vector<std::string>> names = {}) {
        return ImportSelectedSkills(" PI ", names).value();
    }
    static std::vector<std::string> Failures(const SkillImportResult& result) {
        std::vector<std::string> out;
        for (const auto& failure : result.Failures) out.push_back(failure.Name + ": " + failure.Err.Text());
        return out;
    }
    // Counts every entry, hidden ones too, so a staging folder left behind would show. A folder
    // that can't be listed counts as 0.
    std::size_t Installed() { return files::List(home.File(own)).value_or(std::vector<files::Entry>{}).size(); }

    const std::string theirs = ".pi/agent/skills", own = ".kovowenlo/skills";
};

TEST_F(SkillImport, CopiesAWholeSkillOnce) {
    WriteSkill(theirs, "notes");
    // Longer than one chunk of the copy: 100,000 bytes are three of 32,768 and a rest of 1,696.
    const std::string script(100'000, 's');
    ASSERT_TRUE(files::Write(Place(theirs + "/notes/scripts/run"), script, 0700));
    // A folder that its owner can't write to. Its copy must be writable all the same, or the
    // script could not be put in it, hence the 0700 expected below.
    ASSERT_EQ(::chmod(home.File(theirs + "/notes/scripts").c_str(), 0500), 0);
    EXPECT_THAT(Preview(), ElementsAre("notes new: "));
    // An empty list is not the same as none: nothing is selected.
    EXPECT_THAT(Import(std::vector<std::string>{}).Imported, ElementsAre());

    EXPECT_THAT(Import().Imported, ElementsAre("notes"));
    EXPECT_EQ(Read(own + "/notes/scripts/run"), script);
    EXPECT_EQ(files::Stat(home.File(own + "/notes/scripts/run"))->Mode, 0700);
    EXPECT_EQ(files::Stat(home.File(own + "/notes/scripts"))->Mode, 0700);
    EXPECT_THAT(Preview(), ElementsAre("notes installed: already installed, identical"));
    EXPECT_THAT(Import().Existing, ElementsAre("notes"));
    EXPECT_EQ(Installed(), 1);
    EXPECT_EQ(LoadDefaultSkills("")->Load("notes")->ImportedFrom, "pi");

    // Keeps the length and changes only the last byte, so the difference is found in the last
    // chunk and not by size.
    Write(own + "/notes/scripts/run", script.substr(1) + "!");
    EXPECT_THAT(Preview(), ElementsAre(StartsWith("notes conflict")));
    // Gives back the write permission, without which the folder's contents couldn't be deleted.
    ASSERT_EQ(::chmod(home.File(theirs + "/notes/scripts").c_str(), 0700), 0);
}

TEST_F(SkillImport, RenamesOnlyWhatThePersonChose) {
    // Three name lines, of which only the unindented one in the metadata may change. The "\r\n"
    // ends show that a renamed copy gets "\n".
    const std::string document =
        "---\r\nmetadata:\r\n  name: x\r\nname: notes\r\ndescription: d\r\n---\r\nname: y";
    for (const auto& root : {theirs, own}) Write(root + "/notes/SKILL.md", document);
    // An additional file on our side alone is enough to make the two skills differ.
    Write(own + "/notes/extra", "");
    // A plain file takes up a name as well, so the first free one is "notes-pi-2".
    Write(own + "/notes-pi", "");
    EXPECT_THAT(Preview(), ElementsAre("notes conflict: already installed — would be imported as notes-pi-2"));
    EXPECT_TRUE(Import().Failures.at(0).Err.Is(ErrImportConflict));

    const auto result = Import({{" notes ", "unknown"}});
    EXPECT_THAT(result.Imported, ElementsAre("notes-pi-2"));
    EXPECT_THAT(result.Renamed, ElementsAre(Pair("notes", "notes-pi-2")));
    EXPECT_EQ(Read(own + "/notes-pi-2/SKILL.md"),
              "---\nmetadata:\n  name: x\nname: notes-pi-2\ndescription: d\n---\nname: y");
    EXPECT_EQ(Read(own + "/notes/SKILL.md"), document);

    EXPECT_THAT(Preview(), ElementsAre("notes installed: already installed as notes-pi-2"));
    EXPECT_THAT(Import({{"notes"}}).Existing, ElementsAre("notes-pi-2"));
    // Without a list this would be a conflict, were the renamed copy not recognized.
    EXPECT_THAT(Import().Existing, ElementsAre("notes-pi-2"));
    // With the old document back, "notes-pi-2" is no longer what the renaming would make, so it
    // just occupies a name.
    Write(own + "/notes-pi-2/SKILL.md", document);

    // Together with "notes-pi" and "notes-pi-2" this takes all twenty names.
    for (int i = 3; i <= 20; i++) Write(fmt::format("{}/notes-pi-{}", own, i), "");
    EXPECT_THAT(Failures(Import({{"notes"}})), ElementsAre(R"(notes: no free name is available for "notes")"));
}

TEST_F(SkillImport, LeavesNothingOfASkillThatFailsHalfWay) {
    // No line starts with "name:", so the renaming changes nothing and the check after it fails,
    // when the files are already staged.
    Write(theirs + "/notes/SKILL.md", "---\n{name: notes, description: d}\n---\nIts name can't be changed.");
    WriteSkill(own, "notes");
    EXPECT_THAT(Failures(Import({{"notes"}})), ElementsAre(HasSubstr("must match directory name")));
    // Only our own "notes" is left: the staging folder is gone.
    EXPECT_EQ(Installed(), 1);
}

TEST_F(SkillImport, ClearsAwayWhatAKilledImportLeft) {
    WriteSkill(theirs, "notes");
    Write(own + "/.notes.import-a1B2c3/SKILL.md", "---\nna");
    // Seven characters after the mark instead of six, so it isn't taken for a leftover.
    Write(own + "/.notes.import-by-hand/SKILL.md", "mine");
    EXPECT_THAT(Import().Imported, ElementsAre("notes"));
    EXPECT_FALSE(files::Exists(home.File(own + "/.notes.import-a1B2c3")));
    EXPECT_EQ(Read(own + "/.notes.import-by-hand/SKILL.md"), "mine");
}

TEST_F(SkillImport, TakesNoLinksPipesOrBrokenSkills) {
    Write("secret", "key");
    for (const std::string name : {"Bad", "blocked", "deep-link", "pipe"}) WriteSkill(theirs, name);
    // Leads to the very skill being imported, yet a link never counts as an installed copy.
    Link(own + "/blocked", theirs + "/blocked");
    Link(theirs + "/deep-link/assets/key", "secret");
    Link(theirs + "/document-link/SKILL.md", "secret");
    // Has no SKILL.md, so it is missing from the preview but among the failures of the import.
    Write(theirs + "/empty/notes.txt", "");
    Link(theirs + "/link", theirs + "/pipe");
    Pipe(theirs + "/pipe/p");

    EXPECT_THAT(Preview(), ElementsAre("Bad invalid: the folder name is not a valid skill name",
                                       StartsWith("blocked conflict"),
                                       StartsWith("deep-link invalid: symlinks may not be imported: "),
                                       "document-link invalid: SKILL.md must be a regular, non-symlinked file",
                                       StartsWith("pipe invalid: only regular files may be imported: ")));
    EXPECT_THAT(
        Failures(Import()),
        ElementsAre("Bad: invalid skill directory name",
                    "blocked: destination exists but is not a regular directory", StartsWith("deep-link: "),
                    StartsWith("document-link: "), StartsWith("empty: inspect SKILL.md: "),
                    "link: symlinked skill directories are not supported", StartsWith("pipe: ")));
    // The one entry is the "blocked" link made above. Nothing was imported.
    EXPECT_EQ(Installed(), 1);
}

TEST_F(SkillImport, KnowsThreeSourcesAndFollowsNoLinkToOne) {
    EXPECT_EQ(ErrorText(PreviewSkillImport("Other")), R"(unknown skill source "other")");
    EXPECT_THAT(Import().Imported, ElementsAre());
    WriteSkill("elsewhere", "notes");
    // The whole source folder is a link: the preview reads through it, the import refuses.
    Link(theirs, "elsewhere");

    const auto previews = PreviewSkillImports().value();
    ASSERT_EQ(previews.size(), 3);
    EXPECT_FALSE(previews[0].Available);
    // The previews come in the order of the known sources, with "pi" last.
    EXPECT_EQ(previews[2].Candidates.at(0).Description, "Does it.");
    EXPECT_EQ(ErrorText(ImportSelectedSkills("pi", {})),
              "inspect pi skills directory: symlinks are not supported");
}

}  // namespace
}  // namespace assistant

/*
 * Exercises the skills routes over HTTP against a test desktop with a home folder of its own. One
 * test takes a single skill from creation to deletion, the other lays skills in several folders
 * and in the cloud copy and checks how each is labelled. Steps within a test build on the files
 * and the state left by earlier ones, so their order matters.
 */
#include "desktop/ui/skills/skills.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/skills/authoring.h"
#include "assistant/skills/state.h"
#include "desktop/ui/rooms.h"
#include "desktop/ui/skills/records.h"
#include "testing/desktop/desktop.h"

namespace ui {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// The smallest document the tests need: it parses, and its body is "Do it.", which the cloud check
// below looks for.
std::string document(std::string_view name) { return assistant::NewSkillDocument(name, "Does it.", "Do it."); }

class SkillRoutes : public testing::Test {
protected:
    template <typename Record>
    test::Reply Post(const std::string& route, const Record& asked) const {
        return desktop.Post("/api/v1/agent/skills/" + route, json::Write(asked));
    }
    SkillsResponse List() const {
        return desktop.Get("/api/v1/agent/skills?workspace=" + folder).As<SkillsResponse>();
    }
    test::Reply Detail(const std::string& name) const {
        return desktop.Get("/api/v1/agent/skills/detail?workspace=" + folder + "&name=" + name);
    }
    // The place is relative to the home folder. A failed write ends the test through value().
    void Put(const std::string& where, const std::string& name) const {
        files::WriteAtomic(desktop.Home.File(where + '/' + name + "/SKILL.md"), document(name)).value();
    }

    test::Desktop desktop;
    // Declared after desktop, because its initializer asks desktop for the path.
    const std::string folder = desktop.Home.File("project");
};

TEST_F(SkillRoutes, FromCreatingToDeleting) {
    const auto made =
        Post("create", SkillCreateRequest{"tidy", "Tidies. Use when it is messy.", "Sweep."}).As<NamedSkill>();
    EXPECT_EQ(made.Dir, desktop.Home.File(".kovowenlo/skills/tidy"));
    EXPECT_EQ(Post("create", SkillCreateRequest{"../up", "x", "y"}).Status, 400);
    // An unused skill gives null for its uses but [] for its resources; the page sees this
    // difference.
    EXPECT_THAT(Detail("tidy").Body, AllOf(HasSubstr(R"("source":"",)"), HasSubstr("Sweep."),
                                           HasSubstr(R"("lastUsed":null,"recentUse":null,"resources":[])")));

    // Two more than the detail gives out. The requests are "0" to "6", so the five kept are "6"
    // down to "2".
    for (int i = 0; i < 7; i++) assistant::RecordSkillUse("tidy", std::to_string(i)).value();
    EXPECT_EQ(Post("toggle", SkillToggle{" tidy", false}).Text(), R"(200 {"name":" tidy","enabled":false})");
    const auto used = Detail("tidy").As<SkillDetailResponse>();
    EXPECT_FALSE(used.Enabled);
    EXPECT_THAT(used.Trigger, HasSubstr("messy"));
    EXPECT_EQ(used.UsesWeek, 7);
    ASSERT_EQ(used.RecentUse.size(), 5u);
    EXPECT_EQ(used.RecentUse[0].Request, "6");
    // One skill was used, however often.
    EXPECT_EQ(List().UsedThisWeek, 1u);

    EXPECT_EQ(Post("save", SkillSaveRequest{"", "tidy", document("tidy")}).Text(), R"(200 {"name":"tidy"})");
    // The first has no front matter. The second parses but is 1 MiB too long, while still within
    // the 2 MiB allowed for the body, so it is the check on the skill's size that refuses it.
    for (const auto& broken : {std::string("no front matter"), document("tidy") + std::string(1u << 20, 'x')})
        EXPECT_EQ(Post("save", SkillSaveRequest{"", "tidy", broken}).Status, 400);
    // The refused saves have left the last good text in place.
    EXPECT_EQ(Detail("tidy").As<SkillDetailResponse>().Content, document("tidy"));

    EXPECT_EQ(Post("save", SkillSaveRequest{"", "skill-creator", document("skill-creator")}).Text(),
              "400 this skill cannot be edited here; create a new skill instead");
    EXPECT_EQ(Post("delete", NamedSkill{"skill-creator"}).Status, 400);
    EXPECT_EQ(Post("delete", NamedSkill{"tidy"}).Text(), R"(200 {"name":"tidy"})");
    EXPECT_EQ(Detail("tidy").Status, 404);
}

TEST_F(SkillRoutes, EachTellsWhereItIsFrom) {
    // Four origins: the person's own directory, a shared one, the project's, and another tool's,
    // which is listed only once it has been imported.
    Put(".kovowenlo/skills", "mine");
    Put(".agents/skills", "shared");
    Put("project/.kovowenlo/skills", "ours");
    Put(".codex/skills", "theirs");
    const auto sources =
        desktop.Get("/api/v1/agent/skills/import/preview").As<SkillImportPreviewResponse>().Sources;
    EXPECT_EQ(std::ranges::find(sources, "codex", &SkillSourceView::Source)->Importable, 1);
    EXPECT_THAT(Post("import", SkillImportRequest{"codex", {{"theirs"}}}).Body,
                HasSubstr(R"("imported":["theirs"],"existing":[],"renamed":{},"failures":[])"));
    EXPECT_EQ(Post("import", SkillImportRequest{"nobody"}).Status, 400);

    // One that can be added, one whose name a local skill already has, and one that does not
    // parse.
    const std::vector<cloudskills::Skill> cloud{{.Name = "team", .Source = "Acme", .Content = document("team")},
                                                {.Name = "mine", .Source = "Acme", .Content = document("mine")},
                                                {.Name = "bad", .Source = "Acme", .Content = "?"}};
    // Planted as the stored copy, since no answer from the account is set up here.
    const auto copy = desktop.Home.File(".kovowenlo/cloud-skills.json");
    files::Write(copy, fmt::format(R"({{"skills":{}}})", json::Write(cloud))).value();

    const auto listed = List();
    std::vector<std::string> told;
    for (const auto& skill : listed.Skills)
        told.push_back(skill.Name + ' ' + skill.Origin + (skill.Editable ? " edit" : "") +
                       (skill.Deletable ? " delete" : ""));
    // Sorted by name. "mine" stays the local one, and only skills in the person's own directory
    // can be deleted.
    EXPECT_THAT(told, ElementsAre("mine yours edit delete", "ours project edit", "shared yours edit",
                                  "skill-creator builtin", "team Acme", "theirs imported edit delete"));
    // Just the broken one is reported; a name that is already taken passes silently.
    EXPECT_THAT(listed.Diagnostics, ElementsAre(StartsWith(R"(cloud skill "bad": )")));
    // A cloud skill has no file, so its content is the bare instructions without front matter.
    EXPECT_EQ(Detail("team").As<SkillDetailResponse>().Content, "Do it.");

    base::Context ctx;
    // Both ways that a run gets its skills, the waiting one and the cached one, must include the
    // account's.
    EXPECT_TRUE(desktop.Rooms().Services.LoadSkills(ctx, folder)->Load("team"));
    EXPECT_TRUE(desktop.Rooms().Services.CachedSkills(folder)->Load("team"));
    desktop.Engine.Server.Answer("POST", "/api/signout", 200, "{}");
    desktop.Post("/api/signout");
    // Signing out takes the account's skills off the disk.
    EXPECT_FALSE(files::Exists(copy));
}

}  // namespace
}  // namespace ui

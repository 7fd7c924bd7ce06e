#include "desktop/ui/automations/access.h"

#include <gmock/gmock.h>

#include "base/json/json.h"

namespace ui {
namespace {

using names = std::vector<std::string>;
using testing::HasSubstr;

TEST(Access, NoListAndAnEmptyListStayApart) {
    names many;
    for (int i = 0; i <= 100; i++) many.push_back(std::to_string(i));
    const struct {
        AccessList Given;
        std::string Stored;
        bool AllowsMail = false;
    } cases[] = {
        {std::nullopt, "null", true},
        {names{}, "[]"},
        {names{"web", " mail ", "web"}, R"(["mail","web"])", true},
        {names{"Mail", "mails"}, R"(["Mail","mails"])"},
        {names(150, "mail"), R"(["mail"])", true},
        {many, "choose at most 100 connections"},
        {names{" "}, "a connection name is empty"},
        {names{"a\u009bb"}, "has a control character"},
        {names{std::string(129, 'x')}, '"' + std::string(32, 'x') + "…\" is too long"},
    };
    for (const auto& c : cases) {
        const auto list = CleanAccessList(AccessKind::Connector, c.Given);
        EXPECT_THAT(list ? json::Write(*list) : list.error().Text(), HasSubstr(c.Stored));
        EXPECT_EQ(list && Allows(*list, "mail"), c.AllowsMail) << c.Stored;
    }
}

TEST(Access, TellsModelAndPersonWhatIsMissing) {
    const AccessGaps gaps{{AccessKind::Connector, "A", GapReason::Failed, "no\n  route"},
                          {AccessKind::Skill, "B", GapReason::Removed}};
    EXPECT_EQ(RanWithoutNote(gaps),
              "Ran without A (could not connect (no route)) and the B skill (not installed).");
    EXPECT_EQ(RanWithoutNote({gaps[1]}), "Ran without the B skill: not installed.");
    EXPECT_EQ(GapMessage(gaps[1]), "The B skill isn't installed any more");
    EXPECT_THAT(GivenGuide(names{"A", "B"}, names{"B"}, gaps),
                testing::AllOf(HasSubstr("- Connections: B. Their"), HasSubstr("- Skills: none.")));
    EXPECT_THAT(MissingGuide(gaps), HasSubstr("\n- the B skill: not installed\nDo not look"));
    EXPECT_EQ(GivenGuide({}, {}, {}) + MissingGuide({}), "");
}

}  // namespace
}  // namespace ui

#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/code/code.h"

namespace tools {
namespace {

struct window : Viewer {
    base::Result<> Show(const std::vector<std::string>& paths, const std::string& caption) override {
        Shown = paths;
        Caption = caption;
        return {};
    }
    std::vector<std::string> Shown;
    std::string Caption;
};

TEST(View, ShowsAllTheFilesOrNone) {
    const test::Workspace work;
    work.Write("out.d/table.CSV", "a");
    work.Write("out.d/notes", "a");
    work.Write("empty", "");
    const auto viewer = std::make_shared<window>();
    const auto tool = NewViewTool(viewer);
    const std::pair<std::string_view, std::string_view> refused[] = {
        {R"({"paths":[" "]})", "paths must list at least one file"},
        {R"({"paths":["out.d/notes","out.d"]})", "out.d is a directory"},
        {R"({"paths":"empty"})", "empty is empty"},
        {R"({"paths":["gone"]})", "gone cannot be shown: "},
        {R"({"paths":["a","a","a","a","a","a","a","a","a","a","a","a","a"]})", "at most 12 files"},
    };
    for (const auto& [arguments, want] : refused)
        EXPECT_THAT(work.Call(*tool, arguments), testing::HasSubstr(want));
    EXPECT_THAT(viewer->Shown, testing::IsEmpty());

    EXPECT_THAT(
        work.Call(*tool, R"({"paths":["out.d/table.CSV","out.d/notes","./out.d/notes"],"caption":" Rain "})"),
        testing::StartsWith("Showing 2 files in the viewer, opened on out.d/table.CSV. The user sees:\n"
                            "- out.d/table.CSV — rendered as a table\n- out.d/notes — shown as text\n"));
    EXPECT_THAT(viewer->Shown, testing::ElementsAre("out.d/table.CSV", "out.d/notes"));
    EXPECT_EQ(viewer->Caption, "Rain");
}

}  // namespace
}  // namespace tools

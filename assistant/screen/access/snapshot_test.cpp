#include "assistant/screen/access/test_driver.h"

namespace screen {
namespace {

using test::Failure;
using testing::ElementsAre;
using testing::HasSubstr;

using Walking = OnNotes;

std::vector<std::string> titlesRead(const AXSnapshot& snapshot) {
    std::vector<std::string> titles;
    for (int id : snapshot.Scope)
        titles.push_back(std::ranges::find(snapshot.Windows, id, &AXWindow::ID)->Title);
    return titles;
}

TEST_F(Walking, ChoosesItsWindows) {
    notes.AddWindow("Old").Minimized = true;
    notes.AddWindow("Sure?").Subrole = "AXDialog";
    notes.AddWindow("Front");
    EXPECT_THAT(titlesRead(read()), ElementsAre("Front", "Sure?"));
    EXPECT_THAT(titlesRead(read({.All = true})), ElementsAre("Front", "List", "Sure?"));
    EXPECT_THAT(titlesRead(read({.Window = "old"})), ElementsAre("Old"));
    EXPECT_EQ(read().Windows.back().Title, "Old");
    EXPECT_THAT(Failure(driver.Snapshot(ctx, app, {.Window = "x"})),
                HasSubstr(R"(Notes has no window "x"; its windows: [)"));
    notes.Frozen = true;
    EXPECT_THAT(Failure(driver.Snapshot(ctx, app, {})),
                HasSubstr("Notes does not answer through Accessibility"));
}

TEST_F(Walking, ReadsASheetWithItsWindowAndNamesItByItsText) {
    auto& sheet = window.Add({.Role = "AXSheet", .Title = "alert"});
    sheet.AddText("Delete  this note?");
    notes.Focus = &sheet.AddButton("Delete");
    notes.MainWindow = &sheet;
    const auto snapshot = read();
    EXPECT_THAT(titlesRead(snapshot), ElementsAre("List", "Delete this note?"));
    EXPECT_EQ(snapshot.Windows[0].Parent, snapshot.Scope[0]);
    ASSERT_EQ(snapshot.Nodes.size(), 2u);
    EXPECT_EQ(snapshot.Nodes[1].Window, snapshot.Scope[1]);
    EXPECT_EQ(snapshot.Nodes[1].ID, snapshot.Focused);
}

TEST_F(Walking, NamesAndValues) {
    auto& label = notes.AddText("Due : ");
    const struct {
        test::ControlFields control;
        std::string name, value;
    } cases[] = {
        {{.Role = "AXButton", .Title = " a\tb\n", .Value = "unread"}, "a\tb", ""},
        {{.Role = "AXButton", .Description = "Close", .Help = "Help"}, "Close", ""},
        {{.Role = "AXButton", .Title = std::string(398, 'x') + "é"}, std::string(398, 'x'), ""},
        {{.Role = "AXTextField", .Value = "x", .Placeholder = "Search"}, "Search", "x"},
        {{.Role = "AXTextArea", .Value = std::string(5000, 'y')}, "", std::string(200, 'y')},
        {{.Role = "AXSlider", .Value = 1234567.25}, "", "1234567.25"},
        {{.Role = "AXCheckBox", .Value = true}, "", "1"},
        {{.Role = "AXStaticText", .Title = "Words", .Help = "Help"}, "", "Words"},
    };
    for (const auto& c : cases) {
        window.Add(c.control);
        EXPECT_EQ(read().Nodes.back().Name, c.name);
        EXPECT_EQ(read().Nodes.back().Value, c.value);
    }
    window.AddField("").TitleElement = &label;
    window.Add({.Role = "AXButton", .Subrole = "AXCloseButton"});
    window.Add({.Role = "AXButton", .Frame = Rect{1, 1, 0, 9}});
    window.Add({.Role = "AXScrollBar"}).AddButton("Up");
    EXPECT_EQ(read().Nodes.back().Name, "Due");
}

TEST_F(Walking, CutsLongTablesAndNamesRows) {
    auto& table = window.Add({.Role = "AXScrollArea", .Frame = Rect{0, 0, 100, 100}}).Add({.Role = "AXTable"});
    for (int i = 0; i < 120; i++) {
        auto& row = table.AddRow({fmt::format("File {}", i), " ", "2 KB", "May", "more"});
        row.Frame = Rect{0, i * 10.0, 100, 10};
        row.AddButton("Open");
    }
    const auto snapshot = read();
    EXPECT_EQ(std::ranges::count(snapshot.Nodes, "AXRow", &AXNode::Role), 10 + 8);
    EXPECT_EQ(snapshot.More, 120 - 18);
    EXPECT_EQ(snapshot.Nodes[1].Name, "File 0 · 2 KB · May");
    EXPECT_EQ(snapshot.Nodes.back().Context, "File 17 · 2 KB · May");
}

TEST_F(Walking, StopsAtItsLimits) {
    auto* deep = &window;
    for (int depth = 1; depth <= 41; depth++) deep = &deep->AddButton("deep");
    for (int i = 0; i < 401; i++) window.AddText("text");
    EXPECT_EQ(read().Nodes.size(), 40u + 400);
    EXPECT_EQ(read().Partial, "");
    for (int i = 0; i < 3000; i++) window.Add({.Role = "AXGroup"});
    EXPECT_EQ(read().Partial, "the first 3000 elements");
}

TEST_F(Walking, APasswordIsReadOnNoRoad) {
    auto& row = window.Add({.Role = "AXList"}).AddRow({"Bank"});
    auto& secret = row.Add(
        {.Role = "AXTextField", .Value = "hunter2", .Subrole = "AXSecureTextField", .Frame = Rect{0, 0, 9, 9}});
    window.AddButton("").TitleElement = &secret;
    const auto nodes = read().Nodes;
    const int id = nodes[3].ID;
    EXPECT_EQ(perform(id, "set", "new"), "");
    EXPECT_EQ(perform(nodes[0].ID, "pick", "bank"), "");
    EXPECT_THAT(perform(nodes[1].ID, "press"), HasSubstr("selected it"));
    EXPECT_THAT(perform(id, "check"), HasSubstr("has no action"));
    EXPECT_TRUE(driver.ElementFor(ctx, app, id));
    EXPECT_TRUE(driver.ElementAt(ctx, {1, 1}));
    EXPECT_FALSE(driver.AppElements(ctx, "notes", 0));
    driver.State(ctx, app, {id});
    EXPECT_EQ(secret.ValueReads, 0);
}

TEST_F(Walking, FindsAControlByItsLabel) {
    const auto find = [&](const char* label) {
        const auto found = driver.FindElement(ctx, "Notes", label);
        return found ? found->Label : found.error().Text();
    };
    EXPECT_THAT(find("x"), HasSubstr(R"("Notes" exposes no interactive controls)"));
    auto* group = &window;
    for (const char* title : {"Save As…", "Save"}) window.AddButton(title).Frame = Rect{10, 10, 50, 20};
    window.AddButton("Nowhere");
    for (int depth = 1; depth <= 13; depth++)
        group = &group->Add(
            {.Role = "AXLink", .Title = fmt::format("Level {}.", depth), .Frame = Rect{0, 0, 1, 1}});
    EXPECT_EQ(find(" save"), "Save");
    EXPECT_EQ(find("level 12"), "Level 12.");
    EXPECT_EQ(find("sav"), R"(no control called "sav" in Notes; list them first to see what is there)");
    EXPECT_EQ(find("save now"), R"(no control called "save now" in Notes; the nearest: "Save As…", "Save")");
    for (const char* missing : {"Level 13.", "Nowhere"})
        EXPECT_THAT(find(missing), HasSubstr("no control called"));

    EXPECT_EQ(driver.ElementAt(ctx, {0, 0})->Chain.size(), 8u);
    EXPECT_EQ(Failure(driver.ElementAt(ctx, {900, 7})), "nothing accessible at 900,7");
    desktop.Denied = {Ability::ReadControls};
    EXPECT_TRUE(driver.ElementAt(ctx, {0, 0}).error().Is(ErrPointUnreadable));
}

}  // namespace
}  // namespace screen

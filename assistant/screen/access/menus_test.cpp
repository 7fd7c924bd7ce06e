#include "assistant/screen/access/test_driver.h"

namespace screen {
namespace {

using Menus = OnNotes;

TEST_F(Menus, AreListed) {
    notes.AddMenuItem({"Apple", "About"});
    notes.AddMenuItem({"File", "Save As…"}).Marks = {"s", AXMenuMarks::Shift};
    notes.AddMenuItem({"File", ""});
    notes.AddMenuItem({"File", "Export", "PDF"});
    EXPECT_THAT(read({.Menu = " * "}).Menus, testing::ElementsAre("File"));
    const auto file = read({.Menu = "file"});
    EXPECT_EQ(file.MenuTitle, R"("File")");
    ASSERT_EQ(file.MenuItems.size(), 2u);
    EXPECT_EQ(file.MenuItems[0].Shortcut, "⇧⌘S");
    EXPECT_TRUE(file.MenuItems[1].Submenu);
    EXPECT_EQ(perform(file.MenuItems[0].ID, "press"), "");
    EXPECT_EQ(
        test::Failure(driver.Snapshot(ctx, app, {.Menu = "file/export/pdf"})),
        R"(Notes: File > Export > PDF is a menu item, not a menu; choose it with app_act menu="File > Export > PDF")");
}

TEST_F(Menus, ThatAreFilledAsTheyOpenAreClosedAgain) {
    auto& item = notes.AddMenuItem({"File"});
    auto& menu = item.Add({.Role = "AXMenu", .Actions = std::set{AXAction::Cancel}});
    int opened = 0;
    item.OnPress = [&] {
        while (!menu.Children.empty()) menu.Children.back()->Remove();
        menu.Add({.Role = "AXMenuItem", .Title = fmt::format("Undo {}", ++opened)});
        menu.Hidden = false;
    };
    menu.OnPress = [] {};  // closing hides nothing that could be read
    EXPECT_EQ(read({.Menu = "File"}).MenuItems.at(0).Title, "Undo 1");
    EXPECT_EQ(driver.Menu(ctx, app, {"File", "Undo 2"}).value_or(""), "File > Undo 2");
    EXPECT_THAT(desktop.Done(), testing::ElementsAre("switch on Notes", "press File", "cancel AXMenu",
                                                     "press File", "press Undo 2", "cancel AXMenu"));
    notes.AddWindow("Sure?").Modal = true;
    EXPECT_EQ(test::Failure(driver.Menu(ctx, app, {"File", "Undo 3"})),
              "Notes: File cannot be opened while \"Sure?\" waits for an answer");
}

TEST_F(Menus, AnItemIsChosen) {
    const auto choose = [&](const std::vector<std::string>& path) {
        const auto chosen = driver.Menu(ctx, app, path);
        return chosen ? *chosen : chosen.error().Text();
    };
    EXPECT_EQ(choose({"a", "b"}), "Notes: it has no menu bar Accessibility can read");
    notes.AddMenuItem({"File", "Print…"}).Answer = AXCode::NoAnswer;
    notes.AddMenuItem({"File", "Undo"}).Enabled = false;
    notes.AddMenuItem({"File", "Export", "PDF"}).Answer = AXCode::Failure;
    const struct {
        std::vector<std::string> path;
        std::string want;
    } cases[] = {
        {{"File"}, R"(give the menu and the item, such as "File > Export…")"},
        {{"Edit", "Copy"}, R"(Notes: the menu bar has no "Edit"; it has "File")"},
        {{"File", "x"}, R"(Notes: File has no "x"; it has "Print…", "Undo", "Export")"},
        {{"File", "Undo", "x"}, "Notes: File > Undo has no submenu"},
        {{"File", "Undo"},
         "File > Undo is disabled in Notes right now (it may need a selection, or a window in front)"},
        {{"File", "export"},
         R"(File > Export opens a submenu; name one of its items too (app_snapshot menu="File > Export" lists them))"},
        {{"File", "print"}, "File > Print…"},
        {{"File", "Export", "pdf"}, "File > Export > PDF could not be chosen: Accessibility error -25200"},
    };
    for (const auto& c : cases) EXPECT_EQ(choose(c.path), c.want);
    EXPECT_THAT(desktop.Done(),
                testing::ElementsAre("switch on Notes", "press Print…", "press PDF", "pick PDF"));
}

}  // namespace
}  // namespace screen

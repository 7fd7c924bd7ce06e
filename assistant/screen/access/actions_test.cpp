#include "assistant/screen/access/test_driver.h"

namespace screen {
namespace {

using testing::HasSubstr;
using enum AXAction;

using Acting = OnNotes;

TEST_F(Acting, EachActionOnEachKind) {
    const auto rounded = [](const std::string&) { return AXValue("12.5"); };
    const struct {
        test::ControlFields control;
        std::string action, value, want;  // `want` ends the answer
        std::string done;                 // the last thing that the application was asked; empty: nothing
    } cases[] = {
        {{.Role = "AXButton", .Actions = {{ShowMenu, Pick}}}, "press", "", "", "pick AXButton"},
        {{.Role = "AXButton", .Answer = AXCode::NoAnswer},
         "press",
         "",
         "often a dialog it opened",
         "press AXButton"},
        {{.Role = "AXButton", .Answer = AXCode::NoAction},
         "press",
         "",
         "button: the control does not support it",
         "press AXButton"},
        {{.Role = "AXButton", .Enabled = false}, "press", "", "button is disabled right now", ""},
        {{.Role = "AXButton", .Enabled = false, .Actions = {{ScrollToVisible}}},
         "scroll_to",
         "",
         "",
         "scroll to AXButton"},
        {{.Role = "AXButton"}, "scroll_to", "", "is not in anything that scrolls", ""},
        {{.Role = "AXButton"}, "close", "", "] is a button", ""},
        {{.Role = "AXButton"}, "confirm", "", "has no confirm action", ""},
        {{.Role = "AXButton"}, "pick", "x", "button is not one", ""},
        {{.Role = "AXButton"}, "Press", "", R"(unknown action "Press")", ""},
        {{.Role = "AXCheckBox", .Value = 0.0}, "set", "YES", "", "press AXCheckBox"},
        {{.Role = "AXCheckBox", .Value = 0.0}, "set", "2", "it was already off", ""},
        {{.Role = "AXRadioButton", .Value = 1.0},
         "uncheck",
         "",
         "did not change: it is still on",
         "press AXRadioButton"},
        {{.Role = "AXPopUpButton"}, "set", "x", "is a pop-up: use action pick with the option", ""},
        {{.Role = "AXPopUpButton", .Value = "Large"}, "pick", "large", "it was already chosen", ""},
        {{.Role = "AXTextField", .Settable = false}, "set", "x", "it takes no value through Accessibility", ""},
        {{.Role = "AXTextField", .OnSet = rounded}, "set", "12.50", "", "set AXTextField"},
        {{.Role = "AXTextField", .OnSet = rounded},
         "set",
         "13",
         R"(did not take the value: it shows "12.5")",
         "set AXTextField"},
        {{.Role = "AXTextField", .Subrole = "AXSearchField"},
         "set",
         std::string(5000, 'x'),
         "",
         "set AXTextField"},
        {{.Role = "AXSlider"}, "set", " 1234567.5", "", "set AXSlider"},
        {{.Role = "AXSlider"}, "set", "nan", R"(takes a number, not "nan")", ""},
        {{.Role = "AXRow", .Title = "Own name"}, "press", "", "use app_click", "select Own name"},
    };
    for (const auto& c : cases) {
        window.Add(c.control);
        const int id = lastNumber();
        const auto before = desktop.Done().size();
        const auto answer = perform(id, c.action, c.value);
        EXPECT_TRUE(c.want.empty() ? answer.empty() : answer.ends_with(c.want))
            << c.control.Role << " " << c.action << ": " << answer;
        EXPECT_EQ(desktop.Done().size() > before ? desktop.Done().back() : "", c.done)
            << c.control.Role << " " << c.action;
    }
}

TEST_F(Acting, RefusesANumberThatMeansSomethingElseNow) {
    auto& row = window.AddRow({"Invoice 12", "Open"});
    const int id = read().Nodes.front().ID;
    row.Children[1]->Value = "Overdue";
    EXPECT_EQ(perform(id, "pick"), "");
    row.Children[0]->Value = "Invoice 13";
    EXPECT_THAT(perform(id, "pick"),
                HasSubstr(R"(row [2] now shows "Invoice 13 Overdue", not "Invoice 12 · Open")"));
    row.Role = "AXButton";
    EXPECT_THAT(perform(id, "press"), HasSubstr("element [2] is now a button, not the row it was"));
    EXPECT_THAT(test::Failure(driver.Perform(ctx, {"Mail", 7}, id, {"press"})),
                HasSubstr("element [2] is not in Mail"));
    row.Remove();
    EXPECT_THAT(perform(id, "press"), HasSubstr("element [2] is no longer there"));
}

TEST_F(Acting, KnowsARowByTextsAtAnyDepth) {
    auto* inside = &window.AddRow({});
    for (int i = 0; i < 20; i++) inside = &inside->Add({.Role = "AXGroup"});
    inside->Add({.Role = "AXStaticText", .Value = "Anna"});
    const auto row = read().Nodes.front();
    EXPECT_EQ(row.Name, "Anna");
    EXPECT_EQ(perform(row.ID, "pick"), "");
}

TEST_F(Acting, PicksInPopupsAndLists) {
    auto& popup = window.AddPopup("Size", {"Small", "Large", "Larger"});
    const int id = lastNumber();
    EXPECT_EQ(perform(id, "pick", "lar"),
              R"(error: [2] pop-up "Size" has no "lar"; it has "Small", "Large", "Larger")");
    EXPECT_EQ(desktop.Done().back(), "cancel AXMenu");
    EXPECT_EQ(perform(id, "pick", "large"), "");
    popup.Children[0]->Children[0]->OnPress = [&] { popup.Value = "Tiny"; };
    EXPECT_EQ(perform(id, "pick", "small"), R"(error: [2] pop-up "Size" shows "Tiny" after choosing "Small")");

    auto& list = window.Add({.Role = "AXList"});
    const int listID = lastNumber();
    for (int i = 0; i < 100; i++) list.AddRow({"Song", std::to_string(i)});
    EXPECT_EQ(perform(listID, "pick", "song 77"), R"(the row "Song · 77")");
    EXPECT_TRUE(list.Children[77]->Selected);
    EXPECT_THAT(perform(listID, "pick", "Song"), HasSubstr(R"(list has several rows with "Song")"));
    EXPECT_THAT(perform(listID, "pick", "x"), HasSubstr(R"(list has no row that is called "x")"));

    auto& people = window.Add({.Role = "AXTable"});
    const int peopleID = lastNumber();
    people.AddRow({"Anna Smithson", "Leeds"});
    people.AddRow({"Bob Jones", "Anna Smith"});  // his manager
    EXPECT_THAT(
        perform(peopleID, "pick", "Anna Smith"),
        HasSubstr(
            R"(no row that is called "Anna Smith"; pick one by all of its text: "Anna Smithson · Leeds", "Bob Jones · Anna Smith")"));
    EXPECT_EQ(perform(peopleID, "pick", "Bob Jones · Anna Smith"), R"(the row "Bob Jones · Anna Smith")");

    auto& busy = window.Add({.Role = "AXPopUpButton", .Title = "Paper"});
    const int busyID = lastNumber();
    busy.AddField("");
    EXPECT_THAT(perform(busyID, "pick", "A3"), HasSubstr("its list did not open, so the text was set"));
}

TEST_F(Acting, ScrollsAControlToTheMiddle) {
    auto& area = window.Add({.Role = "AXScrollArea", .Frame = Rect{0, 100, 100, 100}});
    auto& bar = area.Add({.Role = "AXScrollBar"});
    area.Add({.Role = "AXGroup", .Frame = Rect{0, 100, 100, 1100}}).AddButton("Far").Frame =
        Rect{0, 640, 100, 20};
    EXPECT_EQ(perform(lastNumber(), "scroll_to"), "");
    EXPECT_EQ(bar.Value, AXValue(0.5));
}

TEST_F(Acting, TheStateFollowsWhatCanBeSeen) {
    auto& field = window.AddField("Title");
    const int id = lastNumber();
    const std::function<void()> changes[] = {
        [&] { field.Value = "x"; },      [&] { notes.Focus = &field; },      [&] { window.Title = "Edited"; },
        [&] { window.AddText("more"); }, [&] { notes.AddWindow("Second"); }, [&] { notes.Remove(); },
    };
    for (const auto& change : changes) {
        const auto before = driver.State(ctx, app, {id});
        EXPECT_EQ(driver.State(ctx, app, {id}), before);
        change();
        EXPECT_NE(driver.State(ctx, app, {id}), before);
    }
}

}  // namespace
}  // namespace screen

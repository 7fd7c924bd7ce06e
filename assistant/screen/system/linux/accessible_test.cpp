/*
 * Drives a live form program through AXDriver and checks what is read back, what the form itself
 * then says, and what becomes of its windows. Controls go by name through find and act, or by an
 * ID taken earlier. The form takes its time, so an effect that may come late is waited for with
 * Eventually or comesToSay before the next step leans on it.
 */
#include <signal.h>

#include "assistant/screen/system/linux/test_form.h"
#include "assistant/screen/words/lines.h"
#include "base/files/files.h"

namespace screen {
namespace {

using test::Eventually;
using test::Failure;
using testing::HasSubstr;

using RealTree = OnRealForm;

TEST_F(RealTree, ReadsAndFillsEachKindOfControl) {
    EXPECT_EQ(driver.Resolve("form").value_or(AXApp{}).PID, app.PID);
    // 3000 characters go into Notes and 200 are read back, as a reading gives only the start of a
    // long text. A password reads as empty, and "large" has to find "Large".
    const struct {
        std::string name, action, value, kind, shows;
    } cases[] = {
        {"Name", "set", "Zoë 😀\tX", "text field", "Zoë 😀\tX"},
        {"Password", "set", "new", "password field", ""},
        {"Count", "set", "12", "stepper", "12"},
        {"Notes", "set", std::string(3000, 'x'), "text area", std::string(200, 'x')},
        {"Express", "check", "", "checkbox", "1"},
        {"Size", "pick", "large", "pop-up", "Large"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(act(c.name, c.action, c.value), "") << c.name;
        const auto node = find(c.name);
        EXPECT_EQ(RoleWord(node), c.kind);
        EXPECT_EQ(node.Value, c.shows);
    }
    EXPECT_THAT(act("Size", "pick", "Huge"), HasSubstr(R"(has no "Huge"; it has "Small", "Medium", "Large")"));
    // An open list counts as a second window, and it has to be gone after the failed pick too.
    EXPECT_TRUE(Eventually([&] { return read().Windows.size() == 1; })) << "its list stays open";
}

TEST_F(RealTree, AFieldIsLeftWhenAButtonIsPressed) {
    EXPECT_EQ(act("Due", "set", "tomorrow"), "");
    // The form can name the day only if it has taken in the field's text by the time the button
    // acts.
    EXPECT_EQ(act("Book", "press"), "");
    EXPECT_TRUE(comesToSay("Booked for tomorrow"));
}

TEST_F(RealTree, FindsRowsPagesAndWhatIsScrolledAway) {
    EXPECT_TRUE(find("Invoice 2 · Open").InView);
    EXPECT_EQ(act("Invoice 2 · Open", "press"), "");
    EXPECT_TRUE(comesToSay("Chose Invoice 2"));

    // Taken while its page shows and used after the other page has replaced it: the old ID has to
    // fail rather than press something else. An ID of 0 means that nothing was found.
    const int home = find("To Home").ID;
    EXPECT_EQ(find("To Office").ID, 0);
    EXPECT_EQ(act("Office", "press"), "");
    EXPECT_TRUE(Eventually([&] { return find("To Office").ID != 0; }));
    EXPECT_THAT(Failure(driver.Perform(ctx, app, home, {"press"})), HasSubstr("is no longer there"));

    EXPECT_EQ(act("Extra 1", "focus"), "");
    EXPECT_TRUE(Eventually([&] { return find("Extra 1").Focused; }));
    EXPECT_FALSE(find("Extra 11").InView);
    EXPECT_EQ(act("Extra 11", "scroll_to"), "");
    EXPECT_TRUE(find("Extra 11").InView);
    // focusedElement gives its result the program as Parent, while scrollToVisible climbs the
    // parents to a scroll pane. So this needs the way through the tree, although the element has
    // the focus.
    EXPECT_EQ(act("Extra 1", "scroll_to"), "") << "the focus must not make it forget what it lies in";

    const int table = find("Invoices").ID;
    EXPECT_EQ(act("All invoices", "press"), "");
    // The rows may come later than the press, so the pick is tried until it succeeds. The table's
    // ID has to outlast the change.
    EXPECT_TRUE(Eventually([&] { return bool(driver.Perform(ctx, app, table, {"pick", "Invoice 77"})); }));
    EXPECT_TRUE(comesToSay("Chose Invoice 77"));
}

TEST_F(RealTree, AnswersTheDialogThatAMenuItemOpens) {
    const auto items = read({.Menu = "order"}).MenuItems;
    ASSERT_EQ(items.size(), 3u);
    EXPECT_EQ(items[0].Shortcut, "ctrl+shift+s");
    EXPECT_TRUE(items[1].Checked);
    EXPECT_FALSE(items[2].Enabled);

    EXPECT_EQ(driver.Menu(ctx, app, {"Order", "Send"}).value_or(""), "Order > Send…");
    ASSERT_TRUE(Eventually([&] { return find("Send").ID != 0; }));
    // A key would hang the program if anything of what opened the dialog were taken away by now.
    display.Press("Tab");
    ASSERT_TRUE(Eventually([&] { return find("Send").Focused; }));
    EXPECT_EQ(act("Send", "focus"), "");
    EXPECT_EQ(act("Send", "press"), "");
    EXPECT_TRUE(comesToSay("Sent"));
    display.Press("Tab");
    EXPECT_EQ(act("Save", "press"), "");
    EXPECT_TRUE(comesToSay("Pressed Save"));

    // Here one dialog takes the other's place.
    EXPECT_TRUE(driver.Menu(ctx, app, {"Order", "Send"}));
    // The press is itself the wait: it fails until the control can be pressed, and is not repeated
    // once it has worked.
    ASSERT_TRUE(Eventually([&] { return act("Options", "press").empty(); }));
    ASSERT_TRUE(Eventually([&] { return act("Insured", "press").empty(); }));
    display.Press("Tab");
    EXPECT_EQ(act("Done", "press"), "");
    EXPECT_TRUE(comesToSay("Kept"));

    EXPECT_EQ(Failure(driver.Quit(app)), "");
    EXPECT_TRUE(Eventually([&] { return !driver.Alive(app); }));
}

TEST_F(RealTree, WhoeverOpenedADialogMayEndBeforeIt) {
    {
        // This driver ends with its scope while the dialog is still up. The Tab after it moves the
        // focus only if the program still hears its keys.
        AXDriver other(SystemPorts());
        EXPECT_TRUE(other.Menu(ctx, app, {"Order", "Send"}));
        ASSERT_TRUE(Eventually([&] { return find("Send").ID != 0; }));
        display.Press("Tab");
        ASSERT_TRUE(Eventually([&] { return find("Send").Focused; }));
    }
    display.Press("Tab");
    EXPECT_TRUE(Eventually([&] { return find("Options").Focused; }));
    EXPECT_EQ(act("Send", "press"), "");
    EXPECT_TRUE(comesToSay("Sent"));
}

TEST_F(RealTree, ActionsLeaveNoDescriptorOpen) {
    constexpr std::size_t presses = 20;
    const auto descriptors = [] { return files::List("/proc/self/fd").value().size(); };
    const int save = find("Save").ID;
    // An action may open a connection of its own. One left open at each press would add 20, and
    // the count has to settle at fewer than 10 more.
    const auto before = descriptors();
    for (std::size_t i = 0; i < presses; i++) EXPECT_EQ(Failure(driver.Perform(ctx, app, save, {"press"})), "");
    EXPECT_TRUE(Eventually([&] { return descriptors() < before + presses / 2; })) << descriptors() - before;
}

TEST_F(RealTree, KnowsWhatIsUnderAPointAndAClickLandsThere) {
    for (const char* name : {"Invoice 3 · Open", "To Home", "Save"}) {
        const auto element = driver.ElementFor(ctx, app, find(name).ID).value();
        const auto hit = driver.ElementAt(ctx, element.Center()).value();
        EXPECT_EQ(hit.PID, app.PID);
        // Anywhere in the chain will do, as the innermost element at the point may be a part of
        // the one looked for.
        EXPECT_TRUE(std::ranges::any_of(hit.Chain, [&](const Element& each) {
            return each.Role == element.Role && each.Label == element.Label;
        })) << name;
    }
    // A click by the pointer, not an action of the element, so it lands only if the frame read
    // from the tree is where the button is on the screen.
    EXPECT_EQ(
        Failure(ports.Input->Click(driver.FindElement(ctx, "form", "save").value().Center(), Button::Left, 1)),
        "");
    EXPECT_TRUE(comesToSay("Pressed Save"));
}

TEST_F(RealTree, MinimizesRaisesAndClosesAWindow) {
    const int window = read().Windows.at(0).ID;
    EXPECT_EQ(Failure(driver.Perform(ctx, app, window, {"minimize"})), "");
    // The element's own state and the display's list of windows are separate accounts, and both
    // have to show it.
    EXPECT_TRUE(
        Eventually([&] { return read().Windows.at(0).Minimized && ports.Display->Windows()->empty(); }));
    EXPECT_EQ(Failure(driver.Perform(ctx, app, window, {"raise"})), "");
    EXPECT_TRUE(Eventually([&] { return driver.FrontPID() == app.PID && driver.Ready(ctx, app).HasWindow; }));
    EXPECT_EQ(Failure(driver.Perform(ctx, app, window, {"close"})), "");
    EXPECT_TRUE(Eventually([&] { return !driver.Alive(app); }));
}

TEST_F(RealTree, AFrozenProgramCostsATimeOut) {
    const int save = find("Save").ID;
    ::kill(app.PID, SIGSTOP);
    // The program is stopped by now, so finding it must not depend on an answer from it.
    EXPECT_EQ(driver.Resolve("form").value_or(AXApp{}).PID, app.PID);
    base::Context brief(ctx, std::chrono::milliseconds(50));
    // Here the caller's own 50 ms run out first, which counts as a deadline. With the longer ctx
    // below, the error says that the program does not answer.
    EXPECT_TRUE(driver.Snapshot(brief, app, {}).error().Is(base::ErrDeadline));
    EXPECT_THAT(Failure(driver.Snapshot(ctx, app, {})), HasSubstr("does not answer through Accessibility"));
    EXPECT_THAT(Failure(driver.Perform(ctx, app, save, {"press"})),
                HasSubstr("cannot be read: the app did not answer"));
    ::kill(app.PID, SIGCONT);
    // The press that failed while the program was stopped must not show an effect once it runs
    // again.
    EXPECT_TRUE(comesToSay("Nothing yet"));
}

}  // namespace
}  // namespace screen

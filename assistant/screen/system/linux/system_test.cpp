/*
 * Runs the ports on a real desktop: input and display against the GTK form, applications against
 * desktop entries written into the test display's home. The last test instead describes a session
 * that has neither X11 nor a bus. SystemPorts reads the environment when it is called, so the
 * display or the variables must be set up before it. Effects in other programs arrive late, hence
 * the many waits with Eventually.
 */
#include "assistant/screen/access/applications.h"
#include "assistant/screen/access/probes.h"
#include "assistant/screen/system/linux/test_form.h"
#include "base/files/files.h"
#include "base/text.h"
#include "picture/picture.h"
#include "testing/display/person.h"

namespace screen {
namespace {

using test::Eventually;
using test::Failure;
using testing::HasSubstr;

using RealInput = OnRealForm;
using RealDisplay = OnRealForm;

// The first round ends by pressing Caps Lock, so the second one types under "de" with it on and
// must still give the same letters.
TEST_F(RealInput, TypesEveryScriptWhateverTheLayout) {
    // More characters without a key than there are spare keys.
    const std::string words =
        "Zoë's <Café> ÉÀ ß 😀🎉 Съешь же ещё этих мягких французских булок 日本語 αβγδεζηθικλμνξοπ yz";
    for (const char* layout : {"us", "de"}) {
        display.Ask({"setxkbmap", layout});
        // Control+A selects what the field holds, so the next text replaces it instead of being
        // added to it.
        EXPECT_EQ(Failure(ports.Input->Press({.Key = *FindCharacterKey("a"), .Control = true})), "");
        // The layout's name in front makes the two rounds' texts differ, so the text of the first
        // cannot pass for that of the second.
        EXPECT_EQ(Failure(ports.Input->Type(layout + words)), "");
        EXPECT_TRUE(comesToSay(layout + words)) << find("Name").Value;
        EXPECT_EQ(test::person::KeysHeldDown(), 0);
        display.Press("Caps_Lock");
    }
}

// Input from our own port must leave the idle times alone; what test::person does must count.
TEST_F(RealInput, TellsThePersonFromOurselves) {
    auto& idle = *ports.Idle;
    EXPECT_EQ(Failure(ports.Input->Click({1, 1}, Button::Left, 1)), "");
    EXPECT_EQ(Failure(ports.Input->Type("a")), "");
    test::person::Click(5);  // the wheel
    test::person::PressShift();
    // This wait gives the next check its meaning: SinceClick would also be Never if nothing had
    // been noticed yet.
    ASSERT_TRUE(Eventually([&] { return idle.SinceClickOrKey() < IdlePort::Never; }));
    // Button 5 is the wheel, and turning it is not a click.
    EXPECT_EQ(idle.SinceClick(), IdlePort::Never);
    test::person::Click();
    EXPECT_TRUE(Eventually([&] { return idle.SinceClick() < IdlePort::Never; }));
}

TEST_F(RealDisplay, CapturesAWindowUnderAnotherOne) {
    EXPECT_EQ(ports.Display->Displays(), (std::vector<Rect>{{0, 0, 1600, 1200}}));
    EXPECT_EQ(picture::Measure(ports.Display->Capture(ctx, 0).value())->Width, 1600);
    EXPECT_EQ(Failure(ports.Display->Capture(ctx, 2)), "there is no display 2; this computer has 1");

    const auto window = ports.Display->Windows().value().at(0);
    EXPECT_EQ(window.Title, "Order form");
    EXPECT_EQ(window.OwnerPID, app.PID);
    const auto save = find("Save");
    const auto aroundSave = [&] {
        const auto image = picture::Decode(ports.Display->CaptureWindow(ctx, window.ID).value()).value();
        EXPECT_EQ(image.Width, window.Width);
        // Start of the pixel row through the middle of the button, at four bytes a pixel. With
        // Save at (700, 500), 30 high, in a window at (600, 400) that is 400 wide, this is row 115
        // and column 100: 4 * (400 * 115 + 100) = 184400.
        const auto line = image.Pixels.begin() +
                          4 * (image.Width * (save.Y + save.Height / 2 - window.Y) + save.X - window.X);
        std::string inked;
        // Ten pixels are left out at both ends to keep the button's edges out of it. A first byte
        // below 190 counts as ink.
        for (int x = 10; x < save.Width - 10; x++) inked += line[4 * x] < 190 ? '#' : ' ';
        return inked;
    };
    const auto showsTheWord = [&] {
        const auto inked = aroundSave();
        const auto word = text::Trim(inked);
        // Trimmed, the string runs from the first inked pixel to the last. A blank strip gives 0
        // and a dark one nearly the whole width, and both fall outside 11 to 59.
        return word.size() > 10 && word.size() < 60;
    };
    EXPECT_TRUE(Eventually(showsTheWord));

    // The cover is as large as the display, so the word can then come only from the window's own
    // picture, not from the screen.
    display.Start({.Arguments = {"zenity", "--text-info", "--title=Cover", "--width=1600", "--height=1200"}});
    ASSERT_NE(display.WaitForWindow("Cover"), "");
    EXPECT_TRUE(Eventually([&] { return ports.Display->Windows()->at(0).Title == "Cover"; }));
    EXPECT_TRUE(Eventually(showsTheWord)) << aroundSave();
}

TEST(RealApplications, OpensADesktopEntryOnce) {
    test::Display display;
    const auto entry = [&](const std::string& id, const std::string& lines) {
        const auto path = display.Home.File(".local/share/applications/" + id + ".desktop");
        EXPECT_EQ(Failure(files::WriteAtomic(path, "[Desktop Entry]\nType=Application\n" + lines)), "");
        return path;
    };
    const auto path = entry("org.example.orders", "Name=Order Desk\nExec=\"" FORM_PROGRAM "\" %U\n");
    entry("org.example.orders-crowd", "Name=Crowded Desk\nExec=\"" FORM_PROGRAM "\" 100\n");
    entry("broken", "Name=Broken Thing\nExec=/nowhere/thing\n");
    // NoDisplay hides this entry from the search. Its name has "Order" in it too, so it would
    // otherwise compete for "order" below.
    entry("helper", "Name=Order Helper\nExec=true\nNoDisplay=true\n");
    const auto ports = SystemPorts();
    AXDriver driver(ports);
    base::Context ctx;
    const auto open = [&](const std::string& name) {
        return OpenApplicationByName(ctx, *ports.Applications, name, Opening::InFront,
                                     [](auto) { return base::Error("unknown"); });
    };

    EXPECT_THAT(Failure(open("broken thing")), HasSubstr("open failed: "));
    // A hidden entry and a bare path both end in the fallback's error: neither is opened as an
    // application.
    EXPECT_EQ(Failure(open("order helper")), "unknown");
    EXPECT_EQ(Failure(open("/bin/true")), "unknown");
    EXPECT_EQ(open("order").value_or(""), path);
    ASSERT_TRUE(Eventually([&] { return Frontmost(*ports.Applications).Name == "Order Desk"; }));
    const auto app = driver.Resolve(BundleName(path)).value();
    // With the window minimized, opening by name must bring back the same process; the PID check
    // below would fail on a second copy.
    display.Ask({"xdotool", "getactivewindow", "windowminimize", "--sync"});
    EXPECT_EQ(Failure(open("Order Desk")), "");
    EXPECT_TRUE(Eventually([&] { return driver.FrontPID() == app.PID; }));
    EXPECT_EQ(Failure(driver.Quit(app)), "");
    EXPECT_TRUE(Eventually([&] { return !driver.Alive(app); }));
}

TEST(RealApplications, SaysWhatASessionLacks) {
    // The Wayland variable alone rules out the X server, whatever DISPLAY says; the bus address
    // leads nowhere.
    test::Variable wayland("WAYLAND_DISPLAY", "wayland-0"),
        bus("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    const auto ports = SystemPorts();
    base::Context ctx;
    const auto report = Probes(ports).Preflight(ctx, "full");
    ASSERT_EQ(report.Missing("full").size(), 2u);
    for (const auto& state : report.Missing("full")) {
        EXPECT_THAT(state.Detail, HasSubstr("need an X11 session"));
        // There is no setting that the person could change, so no advice and no link may be
        // offered.
        EXPECT_EQ(state.HowTo + state.SettingsURL, "");
    }
    EXPECT_THAT(Failure(ports.Input->Type("a")), HasSubstr("not available under Wayland"));
    // No value means that the time cannot be known, which differs from Never, where input is
    // watched and none has come.
    EXPECT_EQ(ports.Idle->SinceAnyInput(), std::nullopt);
    EXPECT_TRUE(AXDriver(ports).Resolve("").error().Is(ErrAXUnavailable));
}

}  // namespace
}  // namespace screen

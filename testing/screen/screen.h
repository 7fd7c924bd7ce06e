// A desktop in memory, behind all the ports of screen control:
//   test::Screen desktop;
//   auto& window = desktop.Start("Notes").AddWindow("Groceries");
//   auto& field = window.AddField("Title");
//   screen::AXDriver driver(desktop.Ports());
#pragma once
#include "assistant/screen/ports/ports.h"
#include "testing/screen/control.h"

namespace test {

// While another thread works on the screen, touch these only inside Screen::Change or a callback.
struct ScreenFields {
    screen::System System = screen::System::Mac;
    std::vector<screen::Rect> Displays{{0, 0, 1440, 900}};
    screen::Point Pointer{};
    std::set<screen::Ability> Denied{};
    std::string Obstacle{};
    bool HasTrees = true;

    // How long ago the person did something; see also PersonClicks.
    std::optional<screen::IdlePort::Duration> SinceAnyInput = screen::IdlePort::Never;
    screen::IdlePort::Duration SinceClick = screen::IdlePort::Never, SinceKey = screen::IdlePort::Never;

    std::optional<std::string> MissingTool{};
    std::optional<base::Error> CaptureError{}, WindowsError{}, OpenError{};
    std::optional<std::string> Picture{};  // unset: a grey PNG as large as the display or window

    std::function<void(const std::string& line)> OnInput{};  // after each, with its line in Done
};

// It must outlive whoever uses its ports.
class Screen : public ScreenFields {
public:
    Screen() = default;
    Screen(const Screen&) = delete;
    screen::Ports Ports();

    // A running application, in front from now on: "test.NAME" in "/Applications/NAME.app".
    Control& Start(const std::string& name);
    // When it is opened it is started, and `build` gives it its windows.
    void Install(const std::string& name, std::function<void(Control& app)> build = {},
                 const std::string& folder = "/Applications");
    void PutInFront(const Control& app);
    void KeepFront(bool stays = true);  // the ports cannot change it
    int FrontPID();
    void PersonClicks();  // now; from here on the idle times grow with the clock

    // All that was done through the ports, a line each.
    //   input: "move 1,2", "click left x2 1,2", "drag left 1,2 3,4", "scroll 0,3", "key cmd+shift+z", "type
    //   abc" controls, by title or else role: "press Save", "set Title", "focus Title", "front Notes", "switch
    //   on Notes" others: "raise Notes", "quit Notes", "open Notes", "open -g /Applications/Notes.app", "browse
    //   URL",
    //     "capture 1", "capture window 7", "try capture", "request capture", "request controls", "settings URL"
    // Typed text is appended to the front application's Focus; select-all empties that.
    std::vector<std::string> Done();
    std::string Typed();  // all of it, in one

    template <typename Work>
    auto Change(Work work) {
        std::lock_guard lock(world.Mutex);
        return work();
    }

private:
    class ports;
    struct installed {
        screen::Bundle Bundle;
        std::function<void(Control&)> Build;
    };

    // Guarded by world.Mutex.
    World world;
    std::vector<Control*> applications;
    std::vector<installed> bundles;
    std::optional<base::Context::Clock::time_point> clickedAt;
    std::string typed;
};

}  // namespace test

/*
 * Plays a whole desktop in memory, with its applications, windows, pointer, keyboard, displays and
 * permissions. One class implements the six port interfaces, and Ports() hands out a single object
 * of it under each of them. Its methods read the settings of the Screen and the controls in the
 * World, and write a line to World::Done for what they are asked to do. Start adds a running
 * application, while Install only registers one that Open can start later. All of it is guarded by
 * the World's recursive mutex, so callbacks may use the Screen again.
 */
#include "testing/screen/screen.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/text.h"
#include "picture/picture.h"

namespace test {
namespace {

using namespace screen;

constexpr int firstPID = 5'000'001;  // above every real one
// Indexed by the number of the Button, so the order has to follow that enumeration.
constexpr std::string_view buttonWords[] = {"left", "right", "middle"};

// Finds the innermost control under the point, trying later children first because they lie on
// top. A hidden control takes its whole subtree with it. One without a frame cannot be hit itself,
// but its children can, and a child is found even where it reaches beyond its parent.
Control* deepestAt(Control& control, Point point) {
    if (control.Hidden) return nullptr;
    for (auto* child : control.Children | std::views::reverse)
        if (auto* found = deepestAt(*child, point)) return found;
    return control.Frame && control.Frame->Contains(point) ? &control : nullptr;
}

}  // namespace

// Keeps no state of its own, only references to the Screen and its World, so the Screen has to
// outlive every port that it handed out.
class Screen::ports : public AccessibilityPort,
                      public ApplicationsPort,
                      public InputPort,
                      public DisplayPort,
                      public IdlePort,
                      public PermissionsPort {
public:
    explicit ports(Screen& owner) : owner(owner), world(owner.world) {}

    bool Available() override { return read(owner.HasTrees); }

    AXRef Application(int pid) override {
        auto* app = find(pid);
        return app ? app->Ref() : nullptr;
    }

    Found At(base::Context&, Point point) override {
        std::lock_guard lock(world.Mutex);
        // The windows come topmost first, so the first hit is what a person would see at that
        // point.
        for (auto* window : shownWindows())
            if (auto* found = deepestAt(*window, point)) return {found->Ref(), window->Application().PID};
        return {};
    }

    std::vector<Bundle> Installed() override {
        std::lock_guard lock(world.Mutex);
        std::vector<Bundle> all;
        for (const auto& each : owner.bundles) all.push_back(each.Bundle);
        return all;
    }

    std::vector<RunningApp> Running() override {
        std::lock_guard lock(world.Mutex);
        std::vector<RunningApp> all;
        for (auto* app : owner.applications)
            if (!app->Gone) all.push_back({{app->Title, app->PID, app->Bundle}, app->Path, app->Regular});
        return all;
    }

    bool Alive(int pid) override { return find(pid); }
    int FrontPID() override { return owner.FrontPID(); }

    bool Raise(int pid) override {
        std::lock_guard lock(world.Mutex);
        auto* app = find(pid);
        if (!app) return false;
        note("raise " + app->Title);
        // With FrontStays, raising still reports success although the front does not change, so
        // callers have to look at FrontPID to learn the outcome.
        if (!world.FrontStays) world.FrontPID = pid;
        return true;
    }

    bool Quit(int pid) override {
        std::lock_guard lock(world.Mutex);
        auto* app = find(pid);
        if (!app) return false;
        note("quit " + app->Title);
        // OnQuit takes the place of the removal, so an application can stay open, for instance to
        // ask about unsaved work. The result is true either way: it tells that the request
        // arrived.
        app->OnQuit ? app->OnQuit() : app->Remove();
        return true;
    }

    base::Result<> Open(base::Context&, OpenBy by, const std::string& what, Opening how) override {
        std::lock_guard lock(world.Mutex);
        // Noted before anything can fail, so refused attempts are listed as well.
        note(fmt::format("open {}{}", how == Opening::InBackground ? "-g " : "", what));
        if (owner.OpenError) return *owner.OpenError;
        // Remembered because opened() may start the application, and Start puts it in front.
        // Opening in the background or with FrontStays then restores the earlier one.
        const int front = world.FrontPID;
        auto* app = opened(by, what);
        if (!app) return base::Error("open failed: Unable to find application named " + what);
        world.FrontPID = how == Opening::InBackground || world.FrontStays ? front : app->PID;
        return {};
    }

    base::Result<> OpenAddress(base::Context&, const std::string& url) override {
        note("browse " + url);
        if (auto failure = read(owner.OpenError)) return *failure;
        return {};
    }

    base::Result<> Move(Point to) override { return input(fmt::format("move {},{}", to.X, to.Y), to); }

    base::Result<> Click(Point at, Button button, int count) override {
        return input(fmt::format("click {} x{} {},{}", buttonWords[int(button)], count, at.X, at.Y), at);
    }

    // The pointer ends where the drag does.
    base::Result<> Drag(Point from, Point to, Button button) override {
        return input(fmt::format("drag {} {},{} {},{}", buttonWords[int(button)], from.X, from.Y, to.X, to.Y),
                     to);
    }

    base::Result<> Scroll(int dx, int dy) override { return input(fmt::format("scroll {},{}", dx, dy)); }

    base::Result<> Press(const Chord& chord) override {
        std::lock_guard lock(world.Mutex);
        // The modifiers come in a fixed order, so command, shift and z give "cmd+shift+z" however
        // the chord was put together. Tests and the comparison below rely on that spelling.
        auto words = fmt::format("{}{}{}{}{}", chord.Command ? "cmd+" : "", chord.Control ? "ctrl+" : "",
                                 chord.Option ? "alt+" : "", chord.Shift ? "shift+" : "", chord.Key.Word);
        // No selection is kept here. Selecting everything empties the focused field at once, so
        // what is typed next replaces the old text as it would on a real screen.
        if (auto* field = focus(); field && words == owner.Ports().SelectAll()) field->Value = "";
        return input("key " + words);
    }

    base::Result<> Type(std::string_view words) override {
        std::lock_guard lock(world.Mutex);
        // Collects all that was typed, even when no control has the focus.
        owner.typed += words;
        // Appends to the field's text; a value that is a number counts as empty and is replaced.
        // This happens before input(), so OnInput already sees the new text.
        if (auto* field = focus()) field->Value = field->Text() + std::string(words);
        return input(fmt::format("type {}", words));
    }

    std::vector<Rect> Displays() override { return read(owner.Displays); }
    Point Pointer() override { return read(owner.Pointer); }

    base::Result<std::vector<Window>> Windows() override {
        std::lock_guard lock(world.Mutex);
        if (owner.WindowsError) return *owner.WindowsError;
        std::vector<Window> all;
        for (auto* window : shownWindows()) {
            const auto& app = window->Application();
            // shownWindows leaves out windows without a frame, so there is one to read. Fractions
            // are cut off below.
            const auto [x, y, width, height] = *window->Frame;
            all.push_back(
                {window->Title, app.Title, window->Number, app.PID, int(x), int(y), int(width), int(height)});
        }
        return all;
    }

    std::optional<std::string> MissingTool() override { return read(owner.MissingTool); }

    base::Result<std::string> Capture(base::Context&, int display) override {
        std::lock_guard lock(world.Mutex);
        note(fmt::format("capture {}", display));
        // Displays are counted from 1, and anything lower means the first: 0 and 1 both give index
        // 0, and 2 gives index 1.
        const std::size_t index = std::max(display, 1) - 1;
        if (index >= owner.Displays.size()) return base::Error("there is no such display");
        return pictureOf(owner.Displays[index]);
    }

    base::Result<std::string> CaptureWindow(base::Context&, int id) override {
        std::lock_guard lock(world.Mutex);
        note(fmt::format("capture window {}", id));
        for (auto* window : shownWindows())
            if (window->Number == id) return pictureOf(*window->Frame);
        // A window that is closed, minimized or unknown gives an empty picture, not an error.
        return "";
    }

    std::optional<Duration> SinceAnyInput() override {
        std::lock_guard lock(world.Mutex);
        if (!owner.SinceAnyInput) return std::nullopt;
        // A click or a key is input too, so the time can't be longer than that: with 30 seconds
        // set here and a click 2 seconds ago, the answer is 2 seconds.
        return std::min(*owner.SinceAnyInput, SinceClickOrKey());
    }

    Duration SinceClick() override {
        std::lock_guard lock(world.Mutex);
        // The set duration stands still, while the time since PersonClicks grows with the clock.
        // The shorter one counts, and Never leaves the set one in force when nobody has clicked.
        return std::min(owner.SinceClick,
                        owner.clickedAt ? base::Context::Clock::now() - *owner.clickedAt : Never);
    }

    Duration SinceClickOrKey() override { return std::min(SinceClick(), read(owner.SinceKey)); }

    bool Allowed(Ability ability) override { return !read(owner.Denied).contains(ability); }
    // Has a text only for an ability that is denied.
    std::string Obstacle(Ability ability) override { return Allowed(ability) ? "" : read(owner.Obstacle); }

    base::Result<> TryCapture(base::Context&) override {
        note("try capture");
        if (auto failure = read(owner.CaptureError)) return *failure;
        return {};
    }

    void Request(Ability ability) override {
        note(ability == Ability::Capture ? "request capture" : "request controls");
    }

    base::Result<> OpenSettings(const std::string& url) override {
        note("settings " + url);
        return {};
    }

private:
    // Returns a copy, so the caller can use it after the lock is released.
    template <typename T>
    T read(const T& field) {
        std::lock_guard lock(world.Mutex);
        return field;
    }

    void note(std::string line) {
        std::lock_guard lock(world.Mutex);
        world.Done.push_back(std::move(line));
    }

    // The common end of all input: it notes the line, moves the pointer and only then calls
    // OnInput, which therefore finds both up to date. The callback runs under the lock and can
    // change the screen before the caller continues.
    base::Result<> input(const std::string& line, std::optional<Point> pointer = {}) {
        std::lock_guard lock(world.Mutex);
        note(line);
        if (pointer) owner.Pointer = *pointer;
        if (owner.OnInput) owner.OnInput(line);
        return {};
    }

    Control* find(int pid) {
        std::lock_guard lock(world.Mutex);
        // Applications that have quit stay in the list, so they have to be skipped here.
        for (auto* app : owner.applications)
            if (app->PID == pid && !app->Gone) return app;
        return nullptr;
    }

    Control* focus() {
        auto* app = find(world.FrontPID);
        return app ? app->Focus : nullptr;
    }

    Control* opened(OpenBy by, const std::string& what) {
        // An identifier has to match exactly, as in "test.Notes". Otherwise the whole path counts,
        // or the name in any mix of upper and lower case.
        auto meant = [&](const std::string& name, const std::string& path) {
            if (by == OpenBy::Identifier) return what == "test." + name;
            return what == path || text::EqualFold(what, name);
        };
        // A running application is preferred, so opening it twice does not start a second one. One
        // that has quit is passed over and started afresh from its bundle.
        for (auto* app : owner.applications)
            if (!app->Gone && meant(app->Title, app->Path)) return app;
        for (const auto& [bundle, build] : owner.bundles) {
            if (!meant(bundle.Name, bundle.Path)) continue;
            auto& app = owner.Start(bundle.Name);
            // Start has set a path under /Applications; the bundle may lie in another folder. This
            // comes before build, so that finds the right path and can still change it.
            app.Path = bundle.Path;
            if (build) build(app);
            return &app;
        }
        return nullptr;
    }

    // The front application's first; otherwise what came later lies on top.
    std::vector<Control*> shownWindows() {
        std::vector<Control*> all;
        for (auto* app : owner.applications | std::views::reverse)
            for (auto* child : app->Children | std::views::reverse)
                if (child->Role == "AXWindow" && child->Frame && !child->Minimized) all.push_back(child);
        // Has to be stable to keep the order within each group. With A (windows a1, a2) started
        // before B (b1), the loop gives b1, a2, a1; when A is in front, this makes it a2, a1, b1.
        std::ranges::stable_partition(
            all, [&](auto* window) { return window->Application().PID == world.FrontPID; });
        return all;
    }

    base::Result<std::string> pictureOf(const Rect& area) {
        // A set error wins over a set picture. Without either, the picture is made up.
        if (owner.CaptureError) return *owner.CaptureError;
        if (owner.Picture) return *owner.Picture;
        picture::Image image{int(area.Width), int(area.Height)};
        // Four bytes for each pixel, all alike: an area of 2 by 2 takes 16. The picture has the
        // size of the area, so its dimensions can still be checked. The cast comes first so that
        // the product is not computed as an int.
        image.Pixels.assign(std::size_t(image.Width) * image.Height * 4, 200);
        return picture::EncodePng(image);
    }

    Screen& owner;
    World& world;
};

screen::Ports Screen::Ports() {
    // Every call makes a new object, but all of them work on this Screen, so ports from different
    // calls agree.
    auto all = std::make_shared<ports>(*this);
    return {System, all, all, all, all, all, all};
}

Control& Screen::Start(const std::string& name) {
    std::lock_guard lock(world.Mutex);
    auto& app = *world.Controls.emplace_back(
        std::make_unique<Control>(world, ControlFields{.Role = "AXApplication", .Title = name}, nullptr));
    // The first application gets 5000001 and the next 5000002. The list keeps those that have
    // quit, so a number is not given again. The new one comes to the front even with FrontStays;
    // Open is what puts the earlier one back.
    app.PID = world.FrontPID = firstPID + int(applications.size());
    app.Bundle = "test." + name;
    app.Path = "/Applications/" + name + ".app";
    applications.push_back(&app);
    return app;
}

void Screen::Install(const std::string& name, std::function<void(Control&)> build, const std::string& folder) {
    // build is only stored here. It runs each time Open has to start the application, so it should
    // set up its windows from the beginning.
    Change([&] { bundles.push_back({{name, folder + "/" + name + ".app"}, std::move(build)}); });
}

void Screen::PutInFront(const Control& app) {
    // Works even with FrontStays, which only holds back what comes through the ports and controls.
    Change([&] { world.FrontPID = app.PID; });
}

void Screen::KeepFront(bool stays) {
    Change([&] { world.FrontStays = stays; });
}

int Screen::FrontPID() {
    return Change([&] { return world.FrontPID; });
}

void Screen::PersonClicks() {
    // Leaves no line in Done and does not move the pointer: it stands for the person, not for the
    // program under test.
    Change([&] { clickedAt = base::Context::Clock::now(); });
}

std::vector<std::string> Screen::Done() {
    return Change([&] { return world.Done; });
}

std::string Screen::Typed() {
    return Change([&] { return typed; });
}

}  // namespace test

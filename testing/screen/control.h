// One element of an application that exists only in memory. Begin with test::Screen.
#pragma once
#include <functional>
#include <mutex>

#include "assistant/screen/ports/accessibility.h"

namespace test {

struct ControlFields {
    std::string Role{}, Title{};
    screen::AXValue Value{};
    std::string Subrole{}, Description{}, Help{}, Placeholder{};
    std::optional<screen::Rect> Frame{};
    bool Enabled = true, Selected = false, Minimized = false, Modal = false, Hidden = false;
    bool Settable = true;  // false: a value has to be typed
    screen::AXMenuMarks Marks{};
    std::optional<std::set<screen::AXAction>> Actions{};  // unset: Press, for the roles that one presses
    // Every action that it is asked to do, and every value or flag it is given, ends like this.
    screen::AXCode Answer = screen::AXCode::Done;
    std::function<void()> OnPress{};
    std::function<screen::AXValue(const std::string&)> OnSet{};  // what it makes of a text
};

struct World;

// Behaves as its role suggests: a check box toggles, a pop-up opens the AXMenu among its children and shows the
// item pressed there, a window without OnPress closes when it is cancelled. While another thread works on the
// screen, touch the fields only inside Screen::Change or a callback.
class Control : public ControlFields {
public:
    Control(World& world, ControlFields fields, Control* parent);

    // All controls live as long as the Screen.
    Control& Add(ControlFields fields);
    Control& AddWindow(std::string title, screen::Rect frame = {0, 0, 800, 600});  // it gets the focus
    Control& AddButton(std::string title, std::function<void()> onPress = {});
    Control& AddField(std::string title, std::string value = "");
    Control& AddText(std::string words);
    Control& AddPopup(std::string title, const std::vector<std::string>& options);  // shows the first
    Control& AddRow(const std::vector<std::string>& texts);
    // Of an application: the item at the path, with the menus that lead to it.
    Control& AddMenuItem(const std::vector<std::string>& path, std::function<void()> onPress = {});
    void Remove();  // it and all in it are gone

    std::string Text() const;  // the value, when it is a text
    Control& Application();
    screen::AXRef Ref();

    Control* const Parent;
    const int Number;  // a window's ID in the window list
    std::vector<Control*> Children;
    Control* TitleElement = nullptr;
    Control* Focused = nullptr;  // when it is given the focus; unset: itself
    bool Gone = false;
    int ValueReads = 0;

    // Of an application only.
    int PID = 0;
    std::string Bundle, Path;
    bool Regular = true;
    bool Frozen = false;  // answers nothing, at once
    Control* Focus = nullptr;
    Control* MainWindow = nullptr;
    std::function<void()> OnQuit;  // unset: it quits

private:
    Control& child(const std::string& role, const std::string& title = "");

    World& world;
};

// What the Screen and its controls share.
struct World {
    std::recursive_mutex Mutex;
    std::vector<std::unique_ptr<Control>> Controls;
    std::vector<std::string> Done;
    int FrontPID = 0;
    bool FrontStays = false;
};

}  // namespace test

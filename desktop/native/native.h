// The desktop around the application: its event loop, alerts, menus, status item and notifications. linux/ and
// mac/ fill this in. Only Dispatch may be called from other threads than the main one.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/hold.h"

namespace native {

// Before all the rest, and before any web view. `icon` is the path of the application's picture.
base::Result<> Connect(const std::string& icon);

// What only macOS tells an application. Elsewhere these come as a signal, or as a second start.
struct Events {
    std::function<void()> Reopened;
    std::function<void()> QuitRequested;
    std::function<void(const std::string& address)> AddressOpened;
};
void Run(base::Context& ctx, const Events& events);  // until the Context is cancelled

// Has the loop call it, once and in the order of these calls. Never, when the loop has ended.
void Dispatch(std::function<void()> work);

struct Question {
    std::string Message, Detail;
    std::string First, Second;  // the buttons; Return presses the first
};
enum class Answer { First, Second, None };
Answer Ask(base::Context& ctx, const Question& question);  // the loop goes on meanwhile

void ShowAbout(const std::string& version);

enum class Appearance { System, Light, Dark };
void SetAppearance(Appearance appearance);

// What the system does by itself. A system without the notion leaves the item out.
enum class Role {
    None,
    Separator,
    Hide,
    HideOthers,
    ShowAll,
    CloseWindow,
    Undo,
    Redo,
    Cut,
    Copy,
    Paste,
    SelectAll,
    Minimize,
    Zoom,
    BringAllToFront,
};
struct MenuItem {
    std::string Title;
    char Key = 0;                    // with Command or Control; a capital adds Shift
    std::function<void()> Action{};  // with neither this nor a role, the item is disabled
    native::Role Role = Role::None;
};
inline const MenuItem Separator{.Role = Role::Separator};
struct Menu {
    std::string Title;
    std::vector<MenuItem> Items;
};

class StatusItem {
public:
    static std::unique_ptr<StatusItem> New(const std::string& iconFolder);
    virtual ~StatusItem() = default;
    virtual void Show(const std::string& icon, const std::vector<MenuItem>& items) = 0;
};

struct Notification {
    std::string ID, Title, Body;
    std::function<void()> Clicked;
    std::string Button{};  // empty: there is none
    std::function<void()> Pressed{};
};
void Notify(Notification notification, std::function<void()> delivered);

// Keeps the system from slowing an application down that shows no window. The computer may still sleep.
base::Hold BeginActivity(const std::string& reason);

base::Result<> MoveToTrash(const std::string& path);

}  // namespace native

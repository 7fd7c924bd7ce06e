// What screen control needs of a system. Begin with Ports. Every port is safe to use from several threads, and
// decides nothing: assistant/screen/system/ has the real ones, testing/screen/ a desktop in memory.
#pragma once
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/screen/ports/keys.h"
#include "assistant/screen/ports/records.h"
#include "base/context.h"

namespace screen {

class AccessibilityPort;  // accessibility.h; used through AXDriver only

// An application on the disk: a Mac's "NAME.app", or a desktop entry, whose Name is the one it gives itself.
struct Bundle {
    std::string Name{};
    std::string Path{};
};

struct RunningApp {
    AXApp App{};
    std::string Path{};   // of its Bundle; may be empty
    bool Regular = true;  // it has a place in the Dock
};

enum class OpenBy { Name, Identifier, Path };
enum class Opening { InFront, InBackground };

class ApplicationsPort {
public:
    virtual ~ApplicationsPort() = default;

    // Folder by folder, and by name within each. On a Mac helpers are among them; hidden desktop entries are
    // not.
    virtual std::vector<Bundle> Installed() = 0;
    virtual std::vector<RunningApp> Running() = 0;
    virtual bool Alive(int pid) = 0;
    virtual int FrontPID() = 0;  // 0: no window has the focus; below: nobody can tell whose has it

    virtual bool Raise(int pid) = 0;  // whether there is such an application; it may not come
    virtual bool Quit(int pid) = 0;   // only asks, as its own menu would
    virtual base::Result<> Open(base::Context& ctx, OpenBy by, const std::string& what, Opening how) = 0;
    virtual base::Result<> OpenAddress(base::Context& ctx,
                                       const std::string& url) = 0;  // in the person's browser
};

enum class Button { Left, Right, Middle };

// No call leaves a key or a button held down. Callers take turns: nothing here keeps two of them apart.
class InputPort {
public:
    virtual ~InputPort() = default;

    virtual base::Result<> Move(Point to) = 0;
    virtual base::Result<> Click(Point at, Button button, int count) = 0;
    virtual base::Result<> Drag(Point from, Point to, Button button) = 0;  // Middle drags as Left does
    virtual base::Result<> Scroll(int dx, int dy) = 0;                     // in lines; a positive dy goes down
    virtual base::Result<> Press(const Chord& chord) = 0;
    virtual base::Result<> Type(
        std::string_view text) = 0;  // all of it, 3 ms a character: give it short pieces
};

class DisplayPort {
public:
    virtual ~DisplayPort() = default;

    virtual std::vector<Rect> Displays() = 0;  // the active ones, the main one first; empty when none is known
    virtual Point Pointer() = 0;
    virtual base::Result<std::vector<Window>> Windows() = 0;  // those on the screen, front to back

    // A sentence, when the system lacks the program that captures.
    virtual std::optional<std::string> MissingTool() = 0;
    // A PNG; empty when the system gave nothing. Displays count from 1; below that it is the main one.
    virtual base::Result<std::string> Capture(base::Context& ctx, int display) = 0;
    virtual base::Result<std::string> CaptureWindow(base::Context& ctx, int id) = 0;
};

// How long ago the person did something. A Mac counts our own input too.
class IdlePort {
public:
    using Duration = std::chrono::nanoseconds;
    static constexpr Duration Never = std::chrono::seconds(1'000'000'000);
    virtual ~IdlePort() = default;

    virtual std::optional<Duration> SinceAnyInput() = 0;  // none when that cannot be told
    virtual Duration SinceClick() = 0;
    virtual Duration SinceClickOrKey() = 0;
};

enum class Ability { Capture, ReadControls, PostInput };

// Used through Probes.
class PermissionsPort {
public:
    virtual ~PermissionsPort() = default;

    virtual bool Allowed(Ability ability) = 0;  // asks nobody
    // Why not, where there is no switch for it and the Mac's advice would mislead.
    virtual std::string Obstacle(Ability) { return {}; }
    virtual base::Result<> TryCapture(base::Context& ctx) = 0;  // a real one, of a few pixels
    virtual void Request(Ability ability) = 0;  // returns at once; the system may ask the person
    virtual base::Result<> OpenSettings(const std::string& url) = 0;
};

enum class System { Mac, Linux };

// All are set. Shared, since one object may serve as several of them.
struct Ports {
    screen::System System = screen::System::Mac;
    std::shared_ptr<AccessibilityPort> Accessibility;
    std::shared_ptr<ApplicationsPort> Applications;
    std::shared_ptr<InputPort> Input;
    std::shared_ptr<DisplayPort> Display;
    std::shared_ptr<IdlePort> Idle;
    std::shared_ptr<PermissionsPort> Permissions;

    std::string_view SelectAll() const { return System == screen::System::Mac ? "cmd+a" : "ctrl+a"; }
};

}  // namespace screen

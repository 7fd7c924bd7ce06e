// A window with the system's web view in it; linux/ and mac/ fill this in. Others begin with webview.h.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "desktop/native/native.h"

namespace webview {

struct Size {
    int Width = 0, Height = 0;  // of the page, in points
};
enum class Hint { None, Minimum, Fixed };

enum class World { Page, Private };  // only scripts of the private one can send messages

struct Cookie {
    std::string Name, Value;
};

struct ContextItem {
    std::string Label;
    bool Enabled = true;
    bool Separator = false;
};

struct SurfaceOptions {
    std::string Title;
    bool Debug = false;  // with the inspector
    std::vector<native::Menu> Menus;

    std::function<void(const std::string& text)> OnMessage;
    std::function<bool(const std::string& address)> MayShow;      // in the main frame
    std::function<void(const std::string& address)> OnNewWindow;  // a frame's, after a press
    std::function<bool(const std::string& message)> Confirm;
    // Whether a page that has not answered for long is loaded anew. The Context ends when it does answer.
    std::function<bool(base::Context& silent)> GivesUp;
    std::function<std::vector<ContextItem>()> ContextItems;  // above the editing commands, which alone stay
    std::function<void(const std::string& label)> OnContextItem;
    std::function<void(bool visible)> OnVisibility;
};

// It begins hidden, and closing it only hides it; its page runs on at full speed.
class Surface {
public:
    static std::unique_ptr<Surface> New(SurfaceOptions options);
    virtual ~Surface() = default;

    virtual void AddScript(World world, const std::string& script) = 0;  // for the start of every main document
    virtual void Eval(const std::string& script) = 0;
    // The first request has the cookie already. No script reads it, and no other site's request carries it.
    virtual void Navigate(const std::string& address, const Cookie& cookie) = 0;

    // Those that were last dragged over the page, where the web view hides dropped files from it.
    virtual std::vector<std::string> DraggedFiles() const { return {}; }

    virtual double Zoom() const = 0;
    virtual void SetZoom(double factor) = 0;

    virtual void SetSize(Size size, Hint hint) = 0;  // resizable again after Hint::None
    virtual void Show() = 0;                         // in front
    virtual void Hide() = 0;
    virtual void Drag() = 0;         // follows the mouse until its button is released
    virtual void DoubleClick() = 0;  // as on a title bar
};

}  // namespace webview

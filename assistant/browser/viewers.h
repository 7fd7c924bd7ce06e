// A panel that shows the browser. Made by Host::Subscribe.
#pragma once
#include <memory>
#include <string>
#include <variant>

#include "assistant/browser/tab/tab.h"

namespace browser {

struct ViewFrame {
    std::string TabID, JPEG;
    double Width = 0, Height = 0, ScrollX = 0, ScrollY = 0;
};

// Safe to use from several threads; must not outlive its Host.
class Subscriber {
public:
    virtual ~Subscriber() = default;  // closes
    virtual void Close() = 0;

    // The next message (a JSON text) or picture, waiting for one; messages go first. Of states and pictures the
    // newest is kept, of other messages 256. base::ErrClosed after Close.
    using Delivery = std::variant<std::string, ViewFrame>;
    virtual base::Result<Delivery> Next(base::Context& ctx) = 0;

    virtual std::string Session() const = 0;  // the chat it follows
    virtual TabPtr Watching() const = 0;      // null when there is none
    virtual State Snapshot() const = 0;       // as this viewer sees it: the tabs of its chat

    // None of these waits for the browser.
    virtual void Follow(const std::string& chat) = 0;
    virtual void Watch(const std::string& tab) = 0;  // empty: none
    virtual void SetPanel(const Viewport& panel) = 0;
};

}  // namespace browser

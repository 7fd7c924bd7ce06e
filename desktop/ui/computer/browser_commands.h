// What each message of the Browser panel does.
#pragma once
#include <optional>
#include <string>

#include "assistant/browser/host.h"
#include "desktop/ui/computer/browser_messages.h"

namespace ui {

enum class CommandLane {
    AtOnce,      // the person's input, which must keep its order and wait behind nothing
    Ordered,     // one after the other
    SideBySide,  // may wait long, and finish in any order
};
CommandLane LaneOf(const BrowserClientMsg& message);

// Gives the reply for the panel as a JSON text, if there is one.
std::optional<std::string> BrowserCommand(base::Context& ctx, browser::Host& host, browser::Subscriber& viewer,
                                          const BrowserClientMsg& message);

// The header's length in four bytes, big-endian; the header; the JPEG.
std::string EncodeBrowserFrame(const browser::ViewFrame& frame);

}  // namespace ui

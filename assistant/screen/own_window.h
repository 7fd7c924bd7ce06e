// The person approves the agent's actions in our own window, and sets how far it may go. An agent that could
// click or type there would approve itself.
#pragma once
#include "assistant/screen/computer.h"

namespace screen {

bool IsOwn(const Window& window);
// The one that is seen there; null when there is none.
const Window* WindowSeenAt(const std::vector<Window>& frontToBack, Point point);

// Both fail when the input would reach us. Ask under the input lock: another chat may change what is in front.
base::Result<> KeepPointerOut(base::Context& ctx, Computer& computer, Point point);
base::Result<> KeepKeysOut(Computer& computer);

}  // namespace screen

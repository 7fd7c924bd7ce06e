// One thing to do in another application.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace screen {

inline constexpr std::string_view StepActions[] = {
    "press", "set",   "check",    "uncheck", "pick", "focus", "scroll_to",
    "raise", "close", "minimize", "type",    "key",  "menu",
};

struct AXStep {
    int Element = 0;       // the number of a control or window; 0: none
    std::string Name{};    // or its visible name
    std::string Action{};  // one of StepActions or a word for it; empty: press, or menu when there is a Menu
    std::string Value{};   // the text, the option or the chord
    std::string Menu{};    // "File > Export…"
    bool Submit = false;   // after set or type, confirm as Return would
};

// Each with one of StepActions and all that this needs. One bad step refuses them all, before any is done.
base::Result<std::vector<AXStep>> NormalizeSteps(std::vector<AXStep> steps);

std::string ActionOf(const AXStep& step);      // what its word, or the lack of one, stands for
bool IsWindowAction(std::string_view action);  // raise, close, minimize, focus
bool IsKeysAction(std::string_view action);    // type, key

}  // namespace screen

// A snapshot as the model reads it: windows, numbered controls, menus, and hints on how to go on.
#pragma once
#include <cstdint>
#include <string>

#include "assistant/screen/ports/records.h"

namespace screen {

struct AXView {
    std::int64_t Limit = 0;  // of the controls in all windows together; below 1 it is 60
    std::string Filter{};    // only controls whose name, value, row or kind contains it
    bool Text = false;       // static texts too; those of dialogs are always listed
};

std::string FormatSnapshot(const AXView& view, const AXSnapshot& snapshot);

}  // namespace screen

// The computer stays awake while a run works.
#pragma once
#include <string_view>

#include "base/hold.h"

namespace ui {

// Each holder has its own. Where the system can't do it, the run goes on without.
base::Hold AcquireSleepInhibitor(std::string_view reason);

}  // namespace ui

// For the times that the page gets without a fraction.
#pragma once
#include "base/time.h"

namespace ui {

inline base::Time WholeSeconds(base::Time time) { return base::Time::Unix(time.UnixSeconds()); }  // in UTC

}  // namespace ui

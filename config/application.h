// What the surroundings ask of the desktop application.
#pragma once
#include <cstdlib>

#include "base/text.h"
#include "config/environment.h"

namespace config {

inline constexpr String DevelopmentDatabase{"KOVOWENLO_APP_DB_PATH"};  // only in developer mode

// Its debug records, and the window's inspector.
inline bool ApplicationDebug() {
    const auto value = Var("KOVOWENLO_DEBUG");
    return value == "1" || text::EqualFold(value, "true");
}

// For the page's development server. Before there are other threads.
inline void AllowCrossOrigin() { ::setenv("KOVOWENLO_CORS", "1", 1); }

}  // namespace config

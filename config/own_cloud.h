// The cloud that a person has brought (OwnCloud, in config/environment.h).
#pragma once
#include "config/environment.h"

namespace config {

// For people: whose cloud it is.
inline std::string_view CloudName(bool own = OwnCloud()) { return own ? "your own cloud" : "Orvanta"; }

}  // namespace config

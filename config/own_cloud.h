// The cloud that a person has brought (OwnCloud, in config/environment.h).
#pragma once
#include "config/environment.h"

namespace config {

inline constexpr String CloudModels{"KOVOWENLO_CLOUD_MODELS"};  // that it need not list: "best,other"

// For people: whose cloud it is.
inline std::string_view CloudName(bool own = OwnCloud()) { return own ? "your own cloud" : "Orvanta"; }

}  // namespace config

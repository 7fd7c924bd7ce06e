// Where this computer is, for pages that the person allows to know it.
#pragma once
#include <functional>
#include <string_view>

#include "base/context.h"

namespace browser {

struct Position {
    double Latitude = 0, Longitude = 0;
    double Accuracy = 0;  // metres
};
using Locator = std::function<base::Result<Position>(base::Context&)>;

base::Result<Position> ParsePosition(std::string_view text);  // "52.52, 13.40"

}  // namespace browser

// What linux/ and mac/ fill in. Others begin with dialog.h.
#pragma once
#include <functional>

#include "base/hold.h"
#include "desktop/dialog/dialog.h"

namespace dialog {

// On the main thread; the chooser is open until the Hold ends. Cancelled, it answers no paths; a chosen thing
// that has none is an empty one.
base::Hold openChooser(const Request& request, std::function<void(std::vector<std::string>)> answer);

}  // namespace dialog

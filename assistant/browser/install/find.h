// Which program is started as the browser.
#pragma once
#include <string>

#include "base/context.h"

namespace browser {

class Builds;

// The one that the environment names; our own build; one that is installed; and only then the download.
// `builds` may be null.
base::Result<std::string> FindBrowser(base::Context& ctx, Builds* builds);

}  // namespace browser

// The person's own view of their files: the Finder, or what their desktop has in its place.
#pragma once
#include <string>

#include "base/context.h"

namespace platform {

// Shows the folder that holds it, with it selected where the file manager can do that. `path` is absolute.
base::Result<> RevealInFileManager(base::Context& ctx, const std::string& path);

}  // namespace platform

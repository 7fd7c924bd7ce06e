// What the command line remembers from one run to the next.
#pragma once
#include <string>

#include "base/error.h"

namespace cli::config {

std::string LastModel();  // empty when none is remembered
// Other keys of the file stay. A file that is not valid is an error and is left alone.
base::Result<> SetLastModel(const std::string& name);

}  // namespace cli::config

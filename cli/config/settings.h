// What the command line remembers from one run to the next.
#pragma once
#include <string>

#include "base/error.h"

namespace cli::config {

std::string LastModel();       // empty when none is remembered
std::string LastModelCloud();  // the address at which it was chosen, if that is known
// Other keys of the file stay. A file that is not valid is an error and is left alone.
base::Result<> SetLastModel(const std::string& name, const std::string& cloud = "");

}  // namespace cli::config

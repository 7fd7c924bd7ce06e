// Everything that `kovowenlo` can be asked to do.
#pragma once
#include <vector>

#include "cli/command.h"

namespace cli {

// The program itself first, then its commands in the order of its help.
std::vector<Command> NewCLI();

}  // namespace cli

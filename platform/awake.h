// Keeps the computer from going to sleep.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// The command that does so until its standard input ends, which it does with this process, however that ends.
std::vector<std::string> KeepAwakeCommand(std::string_view reason);

}  // namespace platform

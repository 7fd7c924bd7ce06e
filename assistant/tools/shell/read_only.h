// Which command lines are known to do nothing but read. They run unasked, so whatever isn't known is not one.
#pragma once
#include "assistant/permissions/shell_commands.h"

namespace tools {

bool IsReadOnly(const assistant::ShellCommands& line);

}  // namespace tools

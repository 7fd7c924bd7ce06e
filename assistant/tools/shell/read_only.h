// Which command lines are known to do nothing but read. They run unasked, so whatever isn't known is not one.
#pragma once
#include "assistant/permissions/shell_commands.h"

namespace tools {

bool IsReadOnly(const assistant::ShellCommands& line);
// The texts of those commands that do no more than read, whatever the others do. None where it isn't clear what
// the line runs.
std::vector<std::string> ReadingCommands(const assistant::ShellCommands& line, const std::string& shellFolder);

}  // namespace tools

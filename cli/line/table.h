// Plain tables for people: columns as wide as their widest cell, four blanks between them.
#pragma once
#include <string>
#include <vector>

namespace cli {

// One line each; blanks at the end of a line are left out.
std::string tableText(const std::vector<std::vector<std::string>>& rows);

}  // namespace cli

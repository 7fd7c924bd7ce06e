// A folder may have been downloaded a minute ago, with its ".git". Its settings and hooks can make even
// "git status" or "cargo --version" start a program of its own, and for most of them no option turns that off.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace tools {

// For a program in a form that only reads. Fails, with the reason for the person, unless it is known to start
// nothing there under CarefulGitEnvironment. May ask git, for a few seconds at most.
base::Result<> CheckFolderStartsNothing(std::string_view program, const std::string& folder);

// For git that nobody was asked about: what can be turned off without changing what it tells.
std::vector<std::string> CarefulGitEnvironment();

}  // namespace tools

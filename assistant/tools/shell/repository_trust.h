// A repository may have been downloaded a minute ago, with its ".git". Its configuration and its hooks can make
// even "git status" and "git diff" start a program, and for most of them no option turns that off.
#pragma once
#include <string>
#include <vector>

#include "base/error.h"

namespace tools {

// Fails, with the reason for the person, unless the repository around `folder` and its submodules are known to
// start nothing under CarefulGitEnvironment. Outside a repository it passes. Asks git, for a few seconds at
// most.
base::Result<> CheckRepositoryStartsNothing(const std::string& folder);

// For git that nobody was asked about: what can be turned off without changing what it tells.
std::vector<std::string> CarefulGitEnvironment();

}  // namespace tools

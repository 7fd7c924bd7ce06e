// git, as we call it ourselves. A repository may have been downloaded a minute ago, and its configuration can
// name programs for git to start.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"

namespace assistant {

// Runs git in the folder, without the repository's file monitor or signature checker, and never in a bare
// repository that it would only stumble upon. Gives its standard output, without the white space at the end.
// A failure reads "git ARGUMENTS: what it said".
base::Result<std::string> RunGit(base::Context& ctx, const std::string& folder,
                                 const std::vector<std::string>& arguments);

// The same for questions that nobody has approved: git also writes nothing and fetches nothing.
base::Result<std::string> AskGit(base::Context& ctx, const std::string& folder,
                                 const std::vector<std::string>& arguments);

// Whether the repository's own configuration names a program that filters files. Commands that read or write
// the working files start it, "git status" too, and no option turns that off.
base::Result<bool> NamesGitFilter(base::Context& ctx, const std::string& folder);

}  // namespace assistant

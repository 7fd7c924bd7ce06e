// What git brings into a folder while a command works: colleagues' lines, which no undo may take back.
#pragma once
#include <set>
#include <string>

namespace assistant {

std::string GitHead(const std::string& folder);  // the commit that is checked out; empty: there is none

// Those of the files, counted from the folder, that a pull, a merge, a change of branch or the like has changed
// since. Git's own log tells, not the words of a command line: "git checkout -b x && npm run format". Commits
// that were made here bring nothing.
std::set<std::string> BroughtByGit(const std::string& folder, const std::string& headBefore,
                                   const std::set<std::string>& files);

}  // namespace assistant

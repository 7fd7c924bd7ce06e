// Which files a command may be about to change, as far as its words tell.
#pragma once
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace assistant {

// The paths that the call tells, and what is there under a name in its text, whoever is to read that: a quoted
// program, a here-document. `folder` is where it runs; folders that it names count as such places too: "mv"
// puts files there. A destructive call is taken to mean all that is in them. Good for copies, not for what is
// to be allowed.
std::vector<std::string> FilesNamedBy(const Classification& call, const std::string& folder);

}  // namespace assistant

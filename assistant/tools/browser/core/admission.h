// Which addresses the agent may open. Whatever a model or a recipe names passes here first.
#pragma once
#include <string>

#include "base/context.h"

namespace tools {

// What the text means in an address bar: a site, a file of the working folder, or a search.
std::string AgentAddress(std::string_view typed, const std::string& workingDir);
// The public web, this machine, and the files of the working folder. An empty folder admits no file.
base::Result<> CheckBrowsableURL(base::Context& ctx, std::string_view address, const std::string& workingDir);
// Both in one.
base::Result<std::string> AdmitAddress(base::Context& ctx, std::string_view typed,
                                       const std::string& workingDir);

// Whether a page on disk has a part on the web or a link to it, as far as its own text tells.
bool LeadsToWeb(const std::string& file);

}  // namespace tools

// What a sandboxed command can't read: nobody is asked about it, and what it prints may be sent away later.
#pragma once
#include <map>
#include <string>

#include "assistant/permissions/private_files.h"
#include "assistant/tool.h"

namespace tools {

assistant::PrivateFiles PrivateFilesAt(const assistant::ToolContext& at);

// For SandboxRules. In the working folder files, not folders: `prettier .` and `node --test` go through all
// that lies there, also a project's `.docker`. What the call names is shown: it has been asked about.
base::Result<std::map<std::string, bool>> VisiblePlaces(base::Context& ctx, const assistant::ToolContext& at);

}  // namespace tools

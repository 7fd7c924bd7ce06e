// What a sandboxed command can't read: nobody is asked about it, and what it prints may be sent away later.
#pragma once
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace tools {

// The credentials of the home folder, those that lie in the session's working folder, and what chats keep,
// this one's outputs too. Not those that the call names: they have been asked about.
base::Result<std::vector<std::string>> PrivatePlaces(base::Context& ctx, const assistant::ToolContext& at);
// The same, but only files of this folder: `prettier .` and `node --test` go through all that lies in it, also
// a project's `.docker`, and end at a folder that they can't list.
std::vector<std::string> OneByOne(const std::vector<std::string>& hidden, const std::string& folder);

}  // namespace tools

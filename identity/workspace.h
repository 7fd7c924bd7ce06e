// The account workspace that the person selected. The application sets it, the engine sends it.
#pragma once
#include <string>
#include <string_view>

namespace identity {

// KOVOWENLO_WORKSPACE_ID, else what this process has set, else what another one has left in
// ~/.kovowenlo/workspace. Empty when there is none.
std::string CloudWorkspaceID();

// For this process and, through the file, for the others. An empty id ends the selection: from then on
// whatever is selected next counts, here or elsewhere. A file that can't be written is only logged.
void SetCloudWorkspaceID(std::string_view id);

}  // namespace identity

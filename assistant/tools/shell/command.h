// What shells in the foreground and in the background start with.
#pragma once
#include <string>

#include "base/process/process.h"

namespace tools {

inline constexpr std::chrono::seconds WaitDelay{1};  // for the output to close once the shell has ended

enum class Approval {
    Given,
    NotNeeded,
    OnlySignsIn,  // nor is it needed here: nothing but a call of `gh` or its like, which needs the person's
                  // keys
    Sandboxed,
};
// bash with this script, without our secrets. Where nobody may have been asked, git is made careful, the keys
// in the environment can't be read, and outside the sandbox no program is found through the folder.
base::ProcessOptions NewBashCommand(std::string script, const std::string& folder, Approval approval);
Approval ApprovalOf(std::string_view command);  // outside the sandbox

}  // namespace tools

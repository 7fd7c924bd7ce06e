// What shells in the foreground and in the background start with.
#pragma once
#include <string>

#include "base/descriptor.h"
#include "base/process.h"

namespace tools {

inline constexpr std::chrono::seconds WaitDelay{1};  // for the output to close once the shell has ended

enum class Approval { Given, NotNeeded };
// bash with this script, without our secrets. Where nobody may have been asked, git is made careful.
base::ProcessOptions NewBashCommand(std::string script, const std::string& folder, Approval approval);
Approval ApprovalOf(std::string_view command);  // outside the sandbox

// New, empty and the owner's alone. It stays until somebody removes it.
struct TemporaryFile {
    std::string Path;
    base::Descriptor File;
};
base::Result<TemporaryFile> MakeTemporaryFile(std::string_view prefix, std::string_view suffix = {});

}  // namespace tools

#include "assistant/tools/shell/command.h"

#include <fmt/format.h>

#include <cstdlib>

#include "assistant/tools/shell/classification.h"
#include "assistant/tools/shell/folder_trust.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/child_environment.h"

namespace tools {

namespace {

std::vector<std::string> environmentFor(Approval approval) {
    std::vector<std::string> changes;
    if (approval == Approval::NotNeeded) changes = CarefulGitEnvironment();
    changes.emplace_back("CDPATH=");  // else "cd src" may go to another one than was judged
    changes.emplace_back("OLDPWD");   // where the person was who started us: "cd -" would go there
    return config::WithoutSecrets(std::move(changes));
}

}  // namespace

base::ProcessOptions NewBashCommand(std::string script, const std::string& folder, Approval approval) {
    return {
        .Arguments = {"bash", "-c", std::move(script)},
        .Folder = folder,
        .Environment = environmentFor(approval),
        .Grace = WaitDelay,
        .KillLate = true,
    };
}

Approval ApprovalOf(std::string_view command) {
    const bool onlyReads = ClassifyCommand(text::Trim(command)).Risk == assistant::Risk::ReadOnly;
    return onlyReads ? Approval::NotNeeded : Approval::Given;
}

}  // namespace tools

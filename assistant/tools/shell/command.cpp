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

std::vector<std::string> carefulEnvironment() {
    auto environment = CarefulGitEnvironment();
    environment.emplace_back("CDPATH=");  // else "cd src" may go to another one than was judged
    return environment;
}

}  // namespace

base::ProcessOptions NewBashCommand(std::string script, const std::string& folder, Approval approval) {
    return {
        .Arguments = {"bash", "-c", std::move(script)},
        .Folder = folder,
        .Environment = approval == Approval::Given ? config::WithoutSecrets()
                                                   : config::WithoutSecrets(carefulEnvironment()),
        .Grace = WaitDelay,
        .KillLate = true,
    };
}

Approval ApprovalOf(std::string_view command) {
    const bool onlyReads = ClassifyCommand(text::Trim(command)).Risk == assistant::Risk::ReadOnly;
    return onlyReads ? Approval::NotNeeded : Approval::Given;
}

}  // namespace tools

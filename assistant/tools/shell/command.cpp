#include "assistant/tools/shell/command.h"

#include <fmt/format.h>

#include <cstdlib>

#include "assistant/tools/shell/classification.h"
#include "assistant/tools/shell/folder_trust.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/child_environment.h"
#include "config/environment.h"

namespace tools {

namespace {

// With "./node_modules/.bin" on the search path, `ls` may be the folder's own.
std::string fixedSearchPath() {
    const auto path = config::Var("PATH");
    std::vector<std::string> folders;
    for (const auto folder : text::Split(path, ":"))
        if (folder.starts_with('/')) folders.emplace_back(folder);
    return "PATH=" + (folders.empty() ? "/usr/bin:/bin" : text::Join(folders, ":"));
}

std::vector<std::string> environmentFor(Approval approval) {
    std::vector<std::string> changes;
    if (approval != Approval::Given) changes = CarefulGitEnvironment();
    if (approval == Approval::NotNeeded) changes.push_back(fixedSearchPath());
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

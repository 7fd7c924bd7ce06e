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

// With "./node_modules/.bin" on the search path, `ls` may be the folder's own. An empty entry is the folder
// too: `export PYTHONPATH=$PYTHONPATH:/opt/tools` makes one.
std::string withoutFolder(const std::string& variable, const std::string& usual = "") {
    const auto path = config::Var(variable.c_str());
    std::vector<std::string> folders;
    for (const auto folder : text::Split(path, ":"))
        if (folder.starts_with('/')) folders.emplace_back(folder);
    const auto fixed = folders.empty() ? usual : text::Join(folders, ":");
    return fixed.empty() ? variable : variable + "=" + fixed;
}

std::vector<std::string> environmentFor(Approval approval) {
    std::vector<std::string> changes;
    if (approval != Approval::Given) changes = CarefulGitEnvironment();
    // In the sandbox too: the program that makes it is loaded before.
    if (approval != Approval::Given) changes.push_back(withoutFolder("LD_LIBRARY_PATH"));
    if (approval == Approval::NotNeeded) {
        changes.push_back(withoutFolder("PATH", "/usr/bin:/bin"));
        for (const auto* variable : {"PYTHONPATH", "PERL5LIB", "RUBYLIB"})
            changes.push_back(withoutFolder(variable));
    }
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

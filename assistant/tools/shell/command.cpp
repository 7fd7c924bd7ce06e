#include "assistant/tools/shell/command.h"

#include <fmt/format.h>
#include <re2/re2.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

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

// What nobody has approved may print keys, and what is printed may be sent away. Some programs only look
// whether there is one, and others need theirs to answer rightly.
std::vector<std::string> hiddenKeys(const std::string& script, Approval approval) {
    static const RE2 key(R"((?i)\w*(token|secret|passw(or)?d|passphrase|key|access_key_id))");
    static const RE2 needsKeys(R"(\b(gh|npm|pnpm|yarn|kubectl|terraform (output|show))\b)");
    // `echo "exit: $?"` prints none, nor does a search for "environment".
    static const RE2 prints(R"((?i)\b(print)?env\b|\benviron\b|\$\{?[!#]?\w*(token|secret|pass|key)|\$\{!)");
    std::vector<std::string> changes;
    if (approval == Approval::NotNeeded && RE2::PartialMatch(script, needsKeys) &&
        !RE2::PartialMatch(script, prints))
        return changes;
    for (char** entry = environ; *entry; entry++) {
        const std::string name(*entry, std::strcspn(*entry, "="));
        const bool isSet = (*entry)[name.size()] == '=' && (*entry)[name.size() + 1] != '\0';
        if (isSet && !name.starts_with("KOVOWENLO_") && RE2::FullMatch(name, key))  // ours are taken out
            changes.push_back(name + "=hidden-by-kovo-wenlo");  // else it is told as the person's own
    }
    return changes;
}

std::vector<std::string> environmentFor(const std::string& script, Approval approval) {
    std::vector<std::string> changes;
    if (approval != Approval::Given) {
        changes = hiddenKeys(script, approval);
        std::ranges::move(CarefulGitEnvironment(), std::back_inserter(changes));
    }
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
    auto environment = environmentFor(script, approval);
    return {
        .Arguments = {"bash", "-c", std::move(script)},
        .Folder = folder,
        .Environment = std::move(environment),
        .Grace = WaitDelay,
        .KillLate = true,
    };
}

Approval ApprovalOf(std::string_view command) {
    const bool onlyReads = ClassifyCommand(text::Trim(command)).Risk == assistant::Risk::ReadOnly;
    return onlyReads ? Approval::NotNeeded : Approval::Given;
}

}  // namespace tools

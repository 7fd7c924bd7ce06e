#include "assistant/tools/shell/command.h"

#include <re2/re2.h>
#include <unistd.h>

#include <algorithm>

#include "assistant/permissions/shell_commands.h"
#include "assistant/tools/shell/classification.h"
#include "assistant/tools/shell/folder_trust.h"
#include "assistant/tools/shell/named_paths.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/child_environment.h"
#include "config/environment.h"

extern char** environ;

namespace tools {
namespace {

// With "./node_modules/.bin" on the search path, `ls` may be the folder's own. An empty entry is the folder
// too: `export PYTHONPATH=$PYTHONPATH:/opt/tools` makes one, and then `pip list` runs its "sitecustomize.py".
std::string withoutFolder(const std::string& variable) {
    const auto path = config::Var(variable.c_str());
    std::vector<std::string> folders;
    for (const auto folder : text::Split(path, ":"))
        if (folder.starts_with('/')) folders.emplace_back(folder);
    if (folders.empty() && variable == "PATH") folders = {"/usr/bin", "/bin"};
    return folders.empty() ? variable : variable + "=" + text::Join(folders, ":");
}

// By its name, or as an address with a password. One that names a file is no secret itself.
bool isKey(const std::string& name, const std::string& value) {
    static const RE2 named(
        R"((?i)(.*_)?(\w*(token|secret|passw(or)?d|passphrase|key)s?|pass|pat|jwt|credentials?)"
        R"(|auth(_config)?|database_url|dsn|connection_string)|.*_pwd|.*webhook.*|\w*(secret|key)_.*)");
    static const RE2 withPassword(R"((?s).*://[^/@\s]*:[^/@\s]+@.*)");
    if (value.empty() || name.starts_with("KOVOWENLO_")) return false;  // ours are taken out
    if (name.starts_with("GIT_CONFIG_KEY_")) return false;              // the name of a setting
    return RE2::FullMatch(value, withPassword) ||
           (RE2::FullMatch(name, named) && !(value.starts_with('/') && files::Exists(value)));
}

// Some programs only look whether there is one.
void hideKeys(std::vector<std::string>& changes) {
    for (char** entry = environ; *entry; entry++)
        if (const auto parts = text::Cut(*entry, "="))
            if (const std::string name(parts->first); isKey(name, std::string(parts->second)))
                changes.push_back(name + "=hidden-by-kovo-wenlo");
}

std::vector<std::string> environmentFor(Approval approval) {
    std::vector<std::string> changes;
    if (approval != Approval::Given) {
        changes = CarefulGitEnvironment();
        changes.push_back(
            withoutFolder("LD_LIBRARY_PATH"));  // the program that makes the sandbox is loaded before
        if (approval != Approval::Sandboxed)
            for (const auto* variable : {"NODE_PATH", "PATH", "PERL5LIB", "PYTHONPATH", "RUBYLIB"})
                changes.push_back(withoutFolder(variable));
        // What is printed may be sent away later.
        if (approval != Approval::OnlySignsIn) hideKeys(changes);
    }
    changes.emplace_back("CDPATH=");  // else "cd src" may go to another one than was judged
    changes.emplace_back("OLDPWD");   // where the person was who started us: "cd -" would go there
    return config::WithoutSecrets(std::move(changes));
}

// `gh pr list`, `cd web && npm view x | head`: without the person's keys these say that there is no access.
bool onlySignsIn(std::string_view line) {
    static constexpr std::string_view signIn[] = {"gh", "kubectl", "npm", "terraform"};
    static constexpr std::string_view beside[] = {"cd", "echo", "git"};
    static constexpr std::string_view cutOutput[] = {"cut", "grep", "head", "jq", "sort", "tail", "wc"};
    // `jq`, which is in `gh` too, knows them as "env".
    static const RE2 mayPrintKeys(R"(\$[^?]|`|env\b)"), quotes(R"(['"\\])");
    std::string said(line);
    RE2::GlobalReplace(&said, quotes, "");
    const auto commands = assistant::SplitShellCommands(line).Commands;
    const auto isOneOf = [](const assistant::SimpleCommand& command, auto& programs) {
        return text::IsOneOf(ProgramOf(command), programs);
    };
    return std::ranges::any_of(commands, [&](auto& command) { return isOneOf(command, signIn); }) &&
           std::ranges::all_of(
               commands,
               [&](auto& command) {
                   return isOneOf(command, signIn) || isOneOf(command, beside) ||
                          (command.ReadsPipe && !command.Text.contains('/') && isOneOf(command, cutOutput));
               }) &&
           !RE2::PartialMatch(said, mayPrintKeys);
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
    command = text::Trim(command);
    if (ClassifyCommand(command).Risk != assistant::Risk::ReadOnly) return Approval::Given;
    return onlySignsIn(command) ? Approval::OnlySignsIn : Approval::NotNeeded;
}

}  // namespace tools

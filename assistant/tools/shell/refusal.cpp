#include "assistant/tools/shell/refusal.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/files/files.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::string_view homeFolders[] = {
    "~", "$home", "${home}", "$env:home", "$env:userprofile", "%userprofile%"};
constexpr std::string_view systemFolders[] = {"/etc",          "/bin",       "/sbin",           "/usr",
                                              "/var",          "/lib",       "/library",        "/system",
                                              "/applications", "c:/windows", "c:/program files"};
constexpr std::string_view wholeFolders[] = {".", "./", "*", "/*"};
constexpr std::string_view roots[] = {"/", "c:", "c:/"};
constexpr std::string_view powerShellDeletes[] = {"rd", "del", "erase", "rmdir", "remove-item"};

// Programs that print what is in a file, in whatever form, and the places that others can print to.
constexpr std::string_view credentialReaders[] = {
    "cat",           "head",  "tail",     "less",        "more",        "grep",     "rg",
    "awk",           "sed",   "env",      "printenv",    "type",        "gc",       "get-content",
    "select-string", "ack",   "ag",       "base32",      "base64",      "basenc",   "bat",
    "bzcat",         "cmp",   "colrm",    "column",      "comm",        "cut",      "dd",
    "diff",          "diff3", "egrep",    "expand",      "fgrep",       "fmt",      "fold",
    "gawk",          "hd",    "hexdump",  "iconv",       "join",        "jq",       "look",
    "mawk",          "nl",    "od",       "paste",       "pr",          "ptx",      "rev",
    "sdiff",         "shuf",  "sort",     "strings",     "tac",         "tr",       "tsort",
    "unexpand",      "uniq",  "uuencode", "xxd",         "xzcat",       "yq",       "zcat",
    "zgrep",         "zless", "zmore",    "/dev/stdout", "/dev/stderr", "/dev/tty",
};
constexpr std::string_view credentialPathFragments[] = {
    "/.ssh/id_rsa",
    "/.ssh/id_dsa",
    "/.ssh/id_ecdsa",
    "/.ssh/id_ed25519",
    "/.ssh/config",
    "/.ssh/known_hosts",
    "/.aws/credentials",
    "/.aws/config",
    "/.config/gcloud/application_default_credentials.json",
    "/.kube/config",
    "/.netrc",
    "/.npmrc",
    "/.docker/config.json",
    "/.config/gh/hosts.yml",
    "/.gnupg/",
    "/etc/shadow",
};

// In lower case and without quotes, so that what stands in them counts too.
std::string shellSafetyText(std::string_view command) {
    std::string out;
    for (const char c : text::Lower(command)) {
        if (c == '"' || c == '\'' || c == '`') continue;
        out += c == '\\' ? '/' : std::string_view("\n\t;&|()").contains(c) ? ' ' : c;
    }
    return out;
}

bool isUnsafeDeleteTarget(std::string_view target) {
    if (text::IsOneOf(target, wholeFolders)) return true;
    if (target.ends_with("/*")) target.remove_suffix(2);
    const auto isOrHolds = [&](std::string_view folder) {
        return target.starts_with(folder) && (target.size() == folder.size() || target[folder.size()] == '/');
    };
    return text::IsOneOf(target, roots) || std::ranges::any_of(homeFolders, isOrHolds) ||
           std::ranges::any_of(systemFolders, isOrHolds);
}

// Every word may be the program: it also stands after sudo or xargs. Options count for the targets after them.
bool rmDeletesUnsafeTarget(const std::vector<std::string_view>& words) {
    bool deletes = false, recursive = false, forced = false;
    for (const auto word : words) {
        if (deletes && word.starts_with('-')) {
            recursive = recursive || word.contains('r');
            forced = forced || word.contains('f');
        }
        if (recursive && forced && isUnsafeDeleteTarget(word)) return true;
        deletes = deletes || word == "rm" || word.ends_with("/rm");
    }
    return false;
}

bool powerShellDeletesUnsafeTarget(const std::vector<std::string_view>& words) {
    bool deletes = false, recursive = false, forced = false, unsafe = false;
    for (const auto word : words) {
        if (deletes) {
            recursive = recursive || word == "-r" || word == "-recurse" || word == "-recursive";
            forced = forced || word == "-f" || word == "-force";
            unsafe = unsafe || isUnsafeDeleteTarget(word);
        }
        deletes = deletes || text::IsOneOf(word, powerShellDeletes);
    }
    return recursive && forced && unsafe;
}

bool hasUnsafeRecursiveDelete(std::string_view command) {
    while (!command.empty()) {
        const auto end = std::min(command.find_first_of("\n\r&;|"), command.size());
        const auto segment = shellSafetyText(command.substr(0, end));
        const auto words = text::Words(segment);
        if (rmDeletesUnsafeTarget(words) || powerShellDeletesUnsafeTarget(words)) return true;
        command.remove_prefix(std::min(end + 1, command.size()));
    }
    return false;
}

bool namesCredentials(std::string_view text) {
    return std::ranges::any_of(credentialPathFragments,
                               [&](std::string_view part) { return text.contains(part); });
}

bool readsCredentialPath(std::string_view command) {
    const auto plain = text::ReplaceAll(shellSafetyText(command), "<", " < ");
    if (!namesCredentials(plain)) return false;
    bool isInput = false;  // `echo "$(< key)"` needs no program
    for (const auto word : text::Words(plain)) {
        const bool inProgramFolder = word.contains("bin/") || word.rfind('/') == 0;  // "\cat" has become "/cat"
        if (text::IsOneOf(word, credentialReaders) || (isInput && namesCredentials(word)) ||
            (inProgramFolder && text::IsOneOf(files::Base(word), credentialReaders)))
            return true;
        isInput = word == "<";
    }
    return false;
}

}  // namespace

base::Result<> RejectUnsafeShellCommand(std::string_view command) {
    if (hasUnsafeRecursiveDelete(command))
        return base::Error("refusing to run unsafe command: recursive delete target is too broad");
    if (readsCredentialPath(command))
        return base::Error("refusing to run unsafe command: credential file reads are not allowed");
    return {};
}

}  // namespace tools

#include "assistant/tools/shell/named_paths.h"

#include <fnmatch.h>
#include <re2/re2.h>

#include <algorithm>
#include <cctype>
#include <set>
#include <span>

#include "assistant/permissions/started_commands.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "config/version.h"

namespace tools {
namespace {

using assistant::ShellWord;
using assistant::SimpleCommand;

// Of words, and of the entries of folders that patterns are tried on.
constexpr std::size_t maxLookedAt = 50'000;
// Of the entries of folders that the command itself goes through, reading each file: a project with its
// node_modules has 100,000.
constexpr std::size_t maxWalked = 1'000'000;
constexpr std::size_t maxPathSize = 4096;
// Each is followed through its links whenever the call is judged.
constexpr std::size_t maxMatches = 1000;

constexpr std::string_view textOnly[] = {"basename", "dirname", "echo",  "false", "hostname",
                                         "printenv", "printf",  "pwd",   "sleep", "tr",
                                         "true",     "type",    "uname", "which", "whoami"};
// Their first operand is a pattern or a little program, unless an option gives that.
constexpr std::string_view patternFirst[] = {"awk", "egrep", "fgrep", "grep", "jq", "rg", "sed"};
// Without an operand they look at the shell's folder.
constexpr std::string_view lookAround[] = {"du", "find", "git", "ls", "rg", "tree"};
// They take folders with all that lies in them; the last operand of the first is where it goes.
constexpr std::string_view transfers[] = {"cp", "ln", "mv", "rsync", "scp"};
constexpr std::string_view takeWhole[] = {"rm", "tar", "zip"};
constexpr std::string_view streams[] = {"/dev/null", "/dev/stdin", "/dev/stdout", "/dev/stderr"};

// Whether the option's value is text, however much it looks like a path: cut -d /, find -name .env.
bool takesText(const std::string& program, std::string_view option) {
    static const RE2 known(
        R"(cut -d|sort -t|column -[so]|tree -[IP]|find -(i?(name|path|regex|wholename)|printf))"
        R"(|[ef]?grep (-e|--(include|exclude|exclude-dir))|rg (-e|-g|--glob))"
        R"(|git (--(grep|format|pretty|message)))",
        RE2::Latin1);
    return RE2::FullMatch(program + " " + std::string(option), known);
}

bool mayGivePattern(const ShellWord& word) {
    static const RE2 option(R"(^(-\w*[ef]|--(reg|fil|from|exp|source)))", RE2::Latin1);
    return RE2::PartialMatch(word.Text, option);
}

// "~", "$HOME" or "$PWD" at the beginning of a path, and what follows it.
bool cutFolder(std::string_view path, std::string& folder, std::string& rest) {
    static const RE2 leading(R"((?s)(~|\$HOME|\$\{HOME\}|\$PWD|\$\{PWD\})(|/.*))", RE2::Latin1);
    return RE2::FullMatch(path, leading, &folder, &rest);
}

using wordSpan = std::span<const ShellWord>;

bool anyMatches(wordSpan arguments, const RE2& pattern) {
    return std::ranges::any_of(arguments,
                               [&](const ShellWord& word) { return RE2::FullMatch(word.Text, pattern); });
}

// `ps e`, `ps -E`: what other programs were started with, keys too. But in `ps -u lee` it is a name.
bool showsEnvironments(wordSpan arguments) {
    static const RE2 shows(R"([[:alpha:]]*e[[:alpha:]]*|-\w*E\w*|.*\benviron\b.*)");
    // The value follows where nothing follows the letter: "-Ctop" has its own.
    static const RE2 takesValue(R"(-[^-CGOUgopqstu]*[CGOUgopqstu]|[^-OUkopqt]*[OUkopqt])"
                                R"(|--(cols|columns|format|group|lines|pid|ppid|rows|sid|sort|tty|user|width))"
                                R"(|--(Group|User))");
    // Where one word isn't valid, Linux reads all of them as if they had no dash: "-axe" is "axe".
    static const RE2 every(R"(-[^-COopq]*e.*)"), valid(R"(--.*|-[AFHLMNTVZacdefjlmwy]*([COopq].*)?)");
    bool isValue = false, selectsEvery = false, allValid = true;
    for (const auto& word : arguments) {
        if ((!isValue || word.Text.contains("environ")) && RE2::FullMatch(word.Text, shows)) return true;
        selectsEvery = selectsEvery || (!isValue && RE2::FullMatch(word.Text, every));
        allValid = allValid && (isValue || RE2::FullMatch(word.Text, valid));
        isValue = !isValue && RE2::FullMatch(word.Text, takesValue);
    }
    return selectsEvery && !allValid && config::RunningSystem == "linux";
}

// They read files that no word names: a template's, or those that the folder's settings name. Or the keys that
// a cluster keeps, which its tables don't show.
bool readsElsewhere(std::string_view program, wordSpan arguments) {
    static const RE2 templateFile(R"(-.*-file=.*)"), validate("validate"), output(R"(-o.*|--output.*)"),
        secrets(R"((?i)(.*,)?secrets?([,./].*)?)");
    if (program == "kubectl")
        return anyMatches(arguments, templateFile) ||
               (anyMatches(arguments, secrets) && anyMatches(arguments, output));
    return (program == "ps" && showsEnvironments(arguments)) ||
           (program == "terraform" && anyMatches(arguments, validate));
}

// Those in a folder that is named, and not only a link that is named itself.
bool followsLinks(std::string_view program, wordSpan arguments) {
    static const RE2 grepping(R"(-[^-]*[RS].*|--der.*)");
    // Not a link itself, but the files that git knows in a folder whose place one has taken.
    static const RE2 ofGit("grep");
    return program == "diff" || (program == "git" && anyMatches(arguments, ofGit)) ||
           (program.ends_with("grep") && anyMatches(arguments, grepping));
}

class collector {
public:
    explicit collector(std::string folder) : folder(std::move(folder)) {}

    void Add(const SimpleCommand& command) {
        static const RE2 interpreter(R"(python[\d.]*|[gmn]?awk|bun|deno|node|perl|php|ruby)", RE2::Latin1);
        whole = false;
        for (const auto& file : command.Files) {
            noteHidden(file);
            addWord(file, file.Text, true);
        }
        if (command.Words.empty()) return;
        const auto program = ProgramOf(command);
        const auto arguments = std::span(command.Words).subspan(1);
        if (leadsAnywhere(program, arguments)) Found.Certain = false;
        if (readsElsewhere(program, arguments)) Found.Complete = false;
        if (program == "cd" || program == "pushd") return changeFolder(arguments);
        if (RE2::FullMatch(program, interpreter))
            std::ranges::for_each(arguments, [&](auto& word) { addQuoted(word); });
        const bool named = addArguments(program, arguments);
        const bool follows = followsLinks(program, arguments) && (named || program != "diff");
        if (!named && (follows || text::IsOneOf(program, lookAround))) list(folder);
        if (!follows) return;
        // Only where this command looks: the `cd project` before it has named all of the project.
        collector own(folder);
        if (!own.addArguments(program, arguments)) own.list(folder);
        for (const auto& path : own.Found.Paths)
            if (files::IsFolder(path)) listLinksOutOf(files::Resolve(path).value_or(path), path, arguments);
    }

    NamedPaths Found;

private:
    // Back to an earlier folder, or to files that no word names.
    static bool leadsAnywhere(std::string_view program, std::span<const ShellWord> arguments) {
        const auto has = [&](std::string_view start) {
            return std::ranges::any_of(arguments,
                                       [&](const ShellWord& word) { return word.Text.starts_with(start); });
        };
        static constexpr std::string_view always[] = {"popd", "shopt", "xargs"};
        return text::IsOneOf(program, always) || (program == "cd" && has("-")) ||
               (program == "pushd" && (arguments.empty() || has("-") || has("+"))) ||
               (program == "find" && (has("-exec") || has("-ok")));
    }

    // python3 -c 'open("notes")'
    void addQuoted(const ShellWord& word) {
        static const RE2 quoted(R"(["'`]([^"'`\s]+)["'`])", RE2::Latin1);
        re2::StringPiece rest(word.Text);
        for (std::string name; RE2::FindAndConsume(&rest, quoted, &name);) addWord(word, name, false);
    }

    // False when none of them is a path.
    bool addArguments(const std::string& program, std::span<const ShellWord> arguments) {
        const bool searches = text::IsOneOf(program, patternFirst);
        bool patternComes = searches && std::ranges::none_of(arguments, mayGivePattern);
        bool textComes = false, any = false;
        const auto command = program == "git" && !arguments.empty() ? arguments[0].Text : program;
        const bool transfer = text::IsOneOf(command, transfers);
        const auto* destination = transfer ? destinationOf(arguments) : nullptr;
        for (const auto& word : arguments) {
            std::string_view path = word.Text;
            whole = (transfer && &word != destination) || text::IsOneOf(command, takeWhole);
            // A pattern is the shell's to read, whatever it is handed to.
            bool isText = (std::exchange(textComes, false) || OpensNoFile(program)) && !word.Pattern;
            if (!isText && path.starts_with('-')) {
                textComes = takesText(program, path);
                if (!takesText(program, path.substr(0, path.find('=')))) noteHidden(word);
                addOption(program, word);
                continue;
            }
            if (!isText && std::exchange(patternComes, false)) isText = !word.Pattern;
            if (!isText) noteHidden(word);
            // In `grep -A 3 /api/ src` a pattern is taken for a path. That it isn't there tells.
            if (!isText) any = addWord(word, path, !searches && mayBeMissing(path)) || any;
            if (const auto setting = isText ? std::nullopt : text::Cut(path, "="))  // dd if=notes
                addWord(word, setting->second, false);
            // "HEAD~1:notes" is a file of that commit.
            const auto commit = program == "git" ? text::Cut(path, ":") : std::nullopt;
            if (commit) addWord(word, commit->second, mayBeMissing(commit->second));
        }
        return any;
    }

    void noteHidden(const ShellWord& word) {
        const bool braces = word.Splits && !word.Substituted;
        if (braces || !NamesKnownPath(word)) Found.Certain = false;
    }

    // Null when an option names it.
    static const ShellWord* destinationOf(std::span<const ShellWord> arguments) {
        const bool named = std::ranges::any_of(arguments, [](const ShellWord& word) {
            return word.Text.starts_with("-t") || word.Text.starts_with("--target");
        });
        return named || arguments.empty() ? nullptr : &arguments.back();
    }

    // "--file=x", "-fx", "-ifx": where the value begins is the program's secret, so each beginning is tried.
    void addOption(const std::string& program, const ShellWord& word) {
        const std::string_view option = word.Text;
        if (option.starts_with("--")) {
            const auto parts = text::Cut(option, "=");
            if (parts && !takesText(program, parts->first))
                addWord(word, parts->second, mayBeMissing(parts->second));
            return;
        }
        for (std::size_t at = 2; at < option.size() && std::isalnum(static_cast<unsigned char>(option[at - 1]));
             at++) {
            if (takesText(program, option.substr(0, at)) || !afford(1)) return;
            if (program != "find" && option.substr(at) != "/") addWord(word, option.substr(at), false);
        }
    }

    // Whether it is a path by its looks, though nothing may be there yet.
    static bool mayBeMissing(std::string_view word) {
        static const RE2 other(R"(\s|^\w+://|^[\d.]+$)", RE2::Latin1);
        return word.find_first_of("./") != word.npos && !RE2::PartialMatch(word, other);
    }

    bool addWord(const ShellWord& word, std::string_view written, bool evenIfMissing) {
        if (written.empty() || written.size() > maxPathSize || word.Source.starts_with("<(") || !afford(1))
            return false;
        if (written.starts_with('@')) addWord(word, written.substr(1), false);  // curl -d @notes
        const auto path = absolute(written);
        // In quotes "~" is a name like any other, and may be a link.
        const auto literal = folder + "/" + std::string(written);
        if (path != literal && !written.starts_with('/') && files::LStat(literal)) list(literal);
        if (word.Pattern) addMatches(path);
        const bool named = evenIfMissing || word.Pattern || written.starts_with("~/") || files::LStat(path);
        if (named) list(path);
        return named;
    }

    // Rules are about the files that the pattern stands for. Of too many, only those are listed that it could
    // disguise: hidden names, links.
    void addMatches(const std::string& pattern) {
        struct match {
            std::string Path;
            bool Disguised = false;
        };
        // The shell's own folder is no pattern, whatever its name.
        const bool here = !folder.empty() && pattern.starts_with(folder + "/");
        std::vector<match> matches{{here ? folder : pattern.starts_with('/') ? "" : "."}};
        for (const auto view : text::Split(std::string_view(pattern).substr(here ? folder.size() : 0), "/")) {
            const std::string part(view);
            if (part.empty()) continue;
            std::vector<match> next;
            for (const auto& [path, disguised] : matches)
                for (const auto& entry : entriesLike(path + "/", part))
                    next.push_back(
                        {path + "/" + entry.Name,
                         disguised || entry.IsLink || (entry.Name != part && entry.Name.starts_with('.'))});
            matches = std::move(next);
        }
        for (const auto& found : matches)
            if (found.Disguised || matches.size() <= maxMatches) list(found.Path);
    }

    // Each that leads out of `top`. Not to programs: every virtual environment has such a link.
    void listLinksOutOf(const std::string& top, const std::string& parent, wordSpan arguments) {
        const auto entries = files::List(parent).value_or(std::vector<files::Entry>{});
        walked += entries.size();
        if (walked > maxWalked) Found.Complete = false;
        if (!Found.Complete) return;
        for (const auto& entry : entries) {
            const auto path = files::Join(parent, entry.Name);
            const auto excludes = [&](const ShellWord& word) {
                return word.Text == "--exclude-dir=" + entry.Name;
            };
            if (std::ranges::any_of(arguments, excludes)) continue;
            if (entry.IsFolder) listLinksOutOf(top, path, arguments);
            if (!entry.IsLink || files::IsInside(top, path)) continue;
            const auto info = files::Stat(path);
            if (info && (!info->IsRegular || (info->Mode & 0111) == 0)) list(path);
            // There may be more of them.
            if (info && info->IsFolder && followed.insert(files::Resolve(path).value_or(path)).second)
                listLinksOutOf(top, path, arguments);
        }
    }

    std::vector<files::Entry> entriesLike(const std::string& parent, const std::string& part) {
        if (!afford(1)) return {};
        if (part.find_first_of("*?[") == part.npos) {
            const auto info = files::LStat(parent + part);
            if (!info) return {};
            return {{.Name = part, .IsLink = info->IsLink}};
        }
        auto entries = files::List(parent).value_or(std::vector<files::Entry>{});
        if (!afford(entries.size())) return {};
        entries.push_back({.Name = ".."});  // older shells match it too
        std::erase_if(entries, [&](const files::Entry& entry) {
            return ::fnmatch(part.c_str(), entry.Name.c_str(), FNM_PERIOD) != 0;
        });
        return entries;
    }

    void changeFolder(std::span<const ShellWord> arguments) {
        const auto target = absolute(arguments.empty() ? "~" : arguments.back().Text);
        list(target);
        if (files::Exists(target)) folder = files::Clean(target);
    }

    std::string absolute(std::string_view path) const {
        if (std::string start, rest; cutFolder(path, start, rest))
            return (start.contains("PWD") ? folder : files::Home().value_or("/")) + rest;
        return path.starts_with('/') || folder.empty() ? std::string(path) : folder + "/" + std::string(path);
    }

    void list(const std::string& written) {
        if (written.empty()) return;
        // After a link, ".." is not the folder that stands before it in the text.
        auto path = written.contains("..") ? written : files::Clean(written);
        if (text::IsOneOf(path, streams)) return;
        // Of the process that will open it, not of this one.
        static const RE2 ownFolder(R"(/+proc/.*/(cwd|root|fd)(/.*)?|/+dev/fd/.*)", RE2::Latin1);
        if (RE2::FullMatch(path, ownFolder)) Found.Certain = false;
        if (whole) Found.Whole.push_back(path);
        if (listed.insert(path).second) Found.Paths.push_back(std::move(path));
    }

    bool afford(std::size_t count) {
        lookedAt += count;
        if (lookedAt > maxLookedAt) Found.Complete = false;
        return lookedAt <= maxLookedAt;
    }

    std::string folder;
    std::set<std::string> listed, followed;
    bool whole = false;  // the operand at hand is taken with all that lies in it
    std::size_t lookedAt = 0, walked = 0;
};

}  // namespace

NamedPaths FindNamedPaths(const std::vector<SimpleCommand>& commands, const std::string& shellFolder) {
    collector paths(shellFolder);
    for (const auto& command : commands) paths.Add(command);
    return std::move(paths.Found);
}

std::vector<std::string> FilesBehind(std::string_view line, const std::string& folder) {
    auto split = assistant::SplitShellCommands(line);
    std::ranges::move(assistant::FindStartedCommands(split).Inner, std::back_inserter(split.Commands));
    auto paths = FindNamedPaths(split.Commands, folder).Paths;
    for (const auto& command : split.Commands) {
        const std::string program = command.Words.empty() ? "" : command.Words[0].Text;
        if (program.contains('/'))
            paths.push_back(program.starts_with('/') ? program : files::Join(folder, program));
    }
    std::erase_if(paths, [](const std::string& path) { return files::IsFolder(path); });
    return paths;
}

bool NamesKnownPath(const ShellWord& word) {
    if (!word.Substituted && !word.Source.starts_with('~')) return true;
    std::string folder, rest;
    return cutFolder(word.Text, folder, rest) && !(word.Substituted && rest.contains('$'));
}

bool OpensNoFile(std::string_view program) { return text::IsOneOf(program, textOnly); }

std::string ProgramOf(const SimpleCommand& command) {
    return command.Words.empty() ? "" : text::Lower(files::Base(command.Words[0].Text));
}

}  // namespace tools

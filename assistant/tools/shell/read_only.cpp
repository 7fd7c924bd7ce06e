#include "assistant/tools/shell/read_only.h"

#include <re2/re2.h>

#include <algorithm>
#include <span>

#include "assistant/tools/shell/named_paths.h"
#include "assistant/tools/shell/safe_forms.h"
#include "base/files/files.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::ShellWord;
using assistant::SimpleCommand;
using wordSpan = std::span<const ShellWord>;

// No argument makes these write or start anything.
constexpr std::string_view onlyRead[] = {
    "ls",     "pwd",      "cat",     "head",     "tail",     "wc",    "stat",   "du",    "df",  "echo",
    "whoami", "uname",    "which",   "type",     "printenv", "grep",  "egrep",  "fgrep", "cut", "tr",
    "diff",   "basename", "dirname", "realpath", "readlink", "jq",    "column", "ps",    "top", "lscpu",
    "true",   "false",    "sleep",   "id",       "groups",   "lsblk", "uptime", "free",
};
constexpr std::string_view programFolders[] = {"/bin", "/sbin", "/usr/bin", "/usr/sbin", "/usr/local/bin"};

std::string_view nameOf(const ShellWord& assignment) {
    return std::string_view(assignment.Text).substr(0, assignment.Text.find_first_of("+="));
}

// It decides which program runs, what that loads, or what the shell makes of the words after it.
bool steersShell(const ShellWord& assignment) {
    static const RE2 steers(R"(\w*PATH|LD_\w*|DYLD_\w*|BASH\w*|GIT_\w*|\w*PAGER|ENV|SHELLOPTS|PS4|IFS|HOME)"
                            R"(|\w*PWD|\w*IGNORE|POSIXLY_CORRECT|GREP_OPTIONS)");
    // Some of the shell's own variables are arithmetic, and that runs what is put together for it.
    return assignment.Substituted || RE2::FullMatch(nameOf(assignment), steers);
}

// For programs that take options and settings files from the environment.
bool isHarmless(const ShellWord& assignment) {
    static const RE2 harmless(R"(LANG|LC_\w+|TZ|TERM|COLUMNS|LINES|NO_COLOR|CI|GOOS|GOARCH)");
    return RE2::FullMatch(nameOf(assignment), harmless);
}

// A folder can hold a file named "-delete", or have " -delete" in the name that $PWD stands for.
bool mayBecomeOption(const ShellWord& word) {
    return word.Splits || (word.Pattern && std::string_view("*?[-").contains(word.Text.front()));
}

// "-v name" and "%n" set a variable.
bool printfOnlyPrints(wordSpan arguments) {
    static const RE2 sets(R"(^-|%[^a-zA-Z%]*[hjlLtz]*n)", RE2::Latin1);
    return arguments.empty() || (arguments[0].IsLiteral() && !RE2::PartialMatch(arguments[0].Text, sets));
}

// The first word that is neither is the program to start.
bool envOnlyPrints(wordSpan arguments) {
    static constexpr std::string_view options[] = {"-", "-i", "-0", "--null", "--ignore-environment"};
    while (!arguments.empty() && text::IsOneOf(arguments[0].Text, options)) arguments = arguments.subspan(1);
    return std::ranges::all_of(arguments, [](const ShellWord& word) {
        return word.IsLiteral() && assistant::SetsVariable(word.Text);
    });
}

// "-v 'a[i]'" does arithmetic.
bool testOnlyTests(wordSpan arguments) {
    return std::ranges::none_of(arguments,
                                [](const ShellWord& word) { return word.Text == "-v" || word.Text == "-R"; });
}

// Their programs can open files that no word names: import "/x" as $x; load("/x").
bool mayImport(std::string_view program, wordSpan arguments) {
    if (program != "jq" && program != "yq") return false;
    static const RE2 imports(R"re((^|[\s;])(import|include)\s*["@#]|^-(\w*[fL]|-from-file|-library-path))re",
                             RE2::Latin1);
    static const RE2 loads(R"((?i)(^|[^.\w])load)", RE2::Latin1);
    return std::ranges::any_of(arguments, [&](const ShellWord& word) {
        return RE2::PartialMatch(word.Text, imports) ||
               (program == "yq" && RE2::PartialMatch(word.Text, loads));
    });
}

// `gh` sends its key to the host that it is given. In "x/y" x is an owner on github.com, whose name has no dot.
bool namesOtherHost(wordSpan arguments) {
    static const RE2 option(R"(-\w*R=?|--repo=?)"), address(R"((?:\w[\w+]*://(?:[^/@]*@)?|\w+@)([^/:\s]+))"),
        domain(R"(((?:[\w-]+\.)+[a-zA-Z][\w-]*)(?::\d+)?/)"), threeParts(R"(([^/]+)/[^/]+/)");
    bool isRepository = false;
    for (const auto& each : arguments) {
        re2::StringPiece word(each.Text);
        isRepository = RE2::Consume(&word, option) || isRepository || arguments[0].Text == "repo";
        std::string host;
        const bool named = RE2::Consume(&word, address, &host) || RE2::Consume(&word, domain, &host) ||
                           (isRepository && RE2::Consume(&word, threeParts, &host));
        if (named && !text::EqualFold(host, "github.com")) return true;
        isRepository = isRepository && word.empty();  // it is the next word
    }
    return false;
}

// `lsof -i @a.example`, `ss dst a.example`: whoever answers for that name is told it, and whatever it holds.
bool looksUpName(std::string_view program, wordSpan arguments) {
    static const RE2 afterAt("@.*[[:alpha:]]"), dotted(R"(\.[\w-]*[[:alpha:]])");
    if (program == "gh") return namesOtherHost(arguments);
    if (program != "lsof" && program != "ss") return false;
    return std::ranges::any_of(arguments, [&](const ShellWord& word) {
        return RE2::PartialMatch(word.Text, program == "ss" ? dotted : afterAt);
    });
}

bool isReadOnlyCommand(const SimpleCommand& command, bool ordinaryEnvironment) {
    if (command.WritesFile || !std::ranges::all_of(command.Files, NamesKnownPath)) return false;
    if (command.Words.empty()) return true;
    const auto& written = command.Words[0];
    if (!written.IsLiteral() ||
        (written.Text.contains('/') && !text::IsOneOf(files::Folder(written.Text), programFolders)))
        return false;

    const auto program = ProgramOf(command);
    auto arguments = wordSpan(command.Words).subspan(1);
    if (program == "git" && !arguments.empty() && arguments[0].Text == "--no-pager")
        arguments = arguments.subspan(1);
    if (program == "printf") return printfOnlyPrints(arguments);
    if (text::IsOneOf(program, onlyRead) && OpensNoFile(program)) return true;
    // The policy has to see what is read.
    if (!std::ranges::all_of(arguments, NamesKnownPath) || mayImport(program, arguments)) return false;
    if (text::IsOneOf(program, onlyRead)) return true;

    if (std::ranges::any_of(arguments, mayBecomeOption)) return false;
    if (program == "env") return envOnlyPrints(arguments);
    if (program == "test") return testOnlyTests(arguments);
    return ordinaryEnvironment && !looksUpName(program, arguments) && HasSafeForm(program, arguments);
}

// `cd web && npm test` is `npm test`, but `cd web && ./run a` is another program with another file.
bool countsFromFolder(SimpleCommand command, const std::string& shellFolder) {
    const auto program = command.Words[0].Text;
    // Their words are tasks, also where a folder "test" lies beside.
    static constexpr std::string_view runners[] = {"bun", "cargo", "go", "make", "npm", "pnpm", "yarn"};
    static const RE2 task(R"([\w:]+|\./\.\.\.)");
    if (text::IsOneOf(program, runners))
        for (auto last = command.Words.size(); last-- > 1;)
            if (RE2::FullMatch(command.Words[last].Source, task) &&
                !command.Words[last - 1].Text.starts_with('-'))
                command.Words.erase(command.Words.begin() + static_cast<std::ptrdiff_t>(last));
    return (program.contains('/') && !program.starts_with('/')) ||
           !FindNamedPaths({command}, shellFolder).Paths.empty();
}

bool isPlainMove(const SimpleCommand& command) {
    return command.Words.size() == 2 && command.Words[0].Text == "cd" && command.Words[1].IsLiteral() &&
           !command.Words[1].Text.starts_with('-') && !command.WritesFile;
}

}  // namespace

bool IsReadOnly(const assistant::ShellCommands& line) {
    if (!line.Complete || !line.Plain) return false;
    // Of the whole line: a variable that is set on its own holds for the commands after it.
    bool ordinaryEnvironment = true;
    for (const auto& command : line.Commands) {
        if (std::ranges::any_of(command.Assignments, steersShell)) return false;
        ordinaryEnvironment = ordinaryEnvironment && std::ranges::all_of(command.Assignments, isHarmless);
    }
    return std::ranges::all_of(line.Commands, [&](const SimpleCommand& command) {
        return isReadOnlyCommand(command, ordinaryEnvironment);
    });
}

std::vector<std::string> ReadingCommands(const assistant::ShellCommands& line, const std::string& shellFolder) {
    const auto harmless = [](const SimpleCommand& command) {
        return !command.Words.empty() && std::ranges::all_of(command.Assignments, isHarmless);
    };
    if (!line.Complete || !line.Plain || !std::ranges::all_of(line.Commands, harmless)) return {};

    std::vector<std::string> texts;
    auto folder = shellFolder;
    int moves = 0;
    bool stays = true;
    for (const auto& command : line.Commands) {
        if (isPlainMove(command)) {
            moves++;
            const auto& target = command.Words[1].Text;
            folder = target.starts_with('/') ? target : files::Join(folder, target);
        } else if (isReadOnlyCommand(command, false)) {
            texts.push_back(command.Text);
        } else if (command.ReadsPipe) {
            return {};  // `echo "rm -r ." | sh`
        } else if (moves > 0 && countsFromFolder(command, folder)) {
            stays = false;
        }
    }
    // After `cd a || cd b` the folder isn't known.
    if (stays && moves <= 1)
        for (const auto& command : line.Commands)
            if (isPlainMove(command)) texts.push_back(command.Text);
    return texts;
}

}  // namespace tools

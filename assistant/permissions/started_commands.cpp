#include "assistant/permissions/started_commands.h"

#include <re2/re2.h>

#include <algorithm>
#include <span>

#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr int maxNesting = 10;
// Bytes that all started commands of a line may have together. "eval $(eval $(…))" doubles with each level.
constexpr std::size_t budget = 256 << 10;

// Programs that start the command which stands after their options. An option that isn't listed may take the
// next word or not, so the command can't be told then.
struct starter {
    std::string_view Name;
    std::string_view Flags;
    std::string_view WithValue;
    std::size_t Operands = 0;  // words of its own before the command
};
constexpr starter starters[] = {
    {"arch", "", ""},          {"builtin", "", ""},
    {"busybox", "", ""},       {"caffeinate", "dimsu", "tw"},
    {"chroot", "", "", 1},     {"command", "p", "vV"},  // "command -v rm" only tells where rm is
    {"doas", "n", "Cu"},       {"env", "0iv", "CPu"},
    {"exec", "cl", "a"},       {"flock", "nosux", "Ew", 1},
    {"ionice", "t", "cnp"},    {"nice", "0123456789", "n"},
    {"nohup", "", ""},         {"setsid", "cfw", ""},
    {"stdbuf", "", "eio"},     {"sudo", "AEHPSbkn", "CDRTUgpru"},
    {"taskset", "ac", "", 1},  {"time", "ahlpqv", "fo"},
    {"timeout", "v", "ks", 1}, {"xargs", "0oprtx", "EIJLPRSadns"},
};
// These start commands in ways that aren't followed here.
constexpr std::string_view obscure[] = {
    "!",           "alias",   "case",         "chrt",   "compgen", "coproc",  "enable",   "fakeroot",
    "fish",        "for",     "hash",         "if",     "ltrace",  "nsenter", "parallel", "pkexec",
    "prlimit",     "runuser", "sandbox-exec", "script", "setarch", "setpriv", "strace",   "su",
    "systemd-run", "unshare", "until",        "watch",  "while",   "xcrun",   "{",
};
// These start one with what a project has installed. Their options are many, and each may take the next word.
constexpr std::pair<std::string_view, std::string_view> runners[] = {
    {"bundle", "exec"}, {"bunx", ""},    {"conda", "run"}, {"npm", "exec"},   {"npx", ""},
    {"pipenv", "run"},  {"pnpm", "dlx"}, {"pnpm", "exec"}, {"poetry", "run"}, {"uv", "run"},
    {"uvx", ""},        {"yarn", "dlx"}, {"yarn", "exec"},
};
// But not these: what follows is the command, and the rest its own.
constexpr std::string_view runnerFlags[] = {"--",    "--no", "--no-install", "--no-pager", "--quiet",
                                            "--yes", "-q",   "-u",           "-y"};
constexpr std::string_view shells[] = {"bash", "sh", "zsh", "dash", "ash", "ksh", "rbash", "csh", "tcsh"};
constexpr std::string_view findActions[] = {"-exec", "-execdir", "-ok", "-okdir"};

using wordSpan = std::span<const ShellWord>;

std::string join(wordSpan words) {
    std::string out;
    for (const auto& word : words) {
        if (word.Source.empty()) continue;  // stands for what xargs reads
        if (&word != words.data()) out += ' ';
        out += word.Text;
    }
    return out;
}

std::vector<std::string> textsOf(wordSpan words) {
    std::vector<std::string> out;
    for (const auto& word : words)
        if (!word.Source.empty()) out.push_back(word.Text);
    return out;
}

wordSpan after(wordSpan words, std::size_t count) { return words.subspan(std::min(count, words.size())); }

bool onlyTells(wordSpan arguments) {
    return arguments.size() == 1 && (arguments[0].Text == "--version" || arguments[0].Text == "--help");
}

// The words, of which xargs or find will replace those that hold the mark.
std::vector<ShellWord> withMark(wordSpan words, std::string_view mark) {
    std::vector<ShellWord> out(words.begin(), words.end());
    for (auto& word : out)
        if (!mark.empty() && word.Text.contains(mark)) word.Substituted = word.Hidden = true;
    return out;
}

class finder {
public:
    void All(const ShellCommands& line) {
        hideIf(!line.Complete);
        for (const auto& command : line.Commands) add(command.Words);
    }
    StartedCommands Found;

private:
    void hideIf(bool hidden) { Found.Hidden = Found.Hidden || hidden; }

    bool afford(std::size_t bytes) {
        constexpr std::size_t forEach = 16;
        spent += bytes + forEach;
        hideIf(spent > budget);
        return spent <= budget;
    }

    void add(wordSpan words) {
        if (words.empty()) return;
        hideIf(words[0].Hidden || nesting == maxNesting);
        const auto whole = join(words);
        if (nesting == maxNesting || (nesting > 0 && !afford(whole.size()))) return;

        const std::string_view written = words[0].Text;
        const std::string file(files::Base(written)), name = text::Lower(file);
        const auto rest = whole.substr(written.size());
        Found.Commands.push_back(textsOf(words));
        Found.Texts.push_back(whole);
        if (file != written) Found.Texts.push_back(file + rest);
        if (name != file) Found.Texts.push_back(name + rest);  // the same file for a Mac

        nesting++;
        if (!onlyTells(after(words, 1))) addStartedBy(name, after(words, 1));
        nesting--;
    }

    void addStartedBy(const std::string& name, wordSpan arguments) {
        if (const auto* found = std::ranges::find(starters, name, &starter::Name);
            found != std::end(starters)) {
            addAfterOptions(*found, arguments);
        } else if (text::IsOneOf(name, shells)) {
            addScript(arguments);
        } else if (name == "find") {
            addActions(arguments);
        } else if (name == "eval" || name == "trap") {
            if (!arguments.empty() && arguments[0].Text == "--") arguments = after(arguments, 1);
            addLine(name == "trap" && !arguments.empty() ? arguments.first(1) : arguments);
        } else if (name == "source" || name == ".") {
            hideIf(arguments.empty() || !isScriptFile(arguments[0]));
        } else if (name == "mapfile" || name == "readarray") {  // -C names a command to call back
            hideIf(std::ranges::any_of(arguments, [](const ShellWord& word) {
                return !word.IsLiteral() || (word.Text.starts_with('-') && word.Text.contains('C'));
            }));
        } else if (text::IsOneOf(name, obscure)) {
            Found.Hidden = true;
            const auto option = std::ranges::find(arguments, "-c", &ShellWord::Text);
            if (arguments.end() - option >= 2) addLine({option + 1, 1});
        } else if (isPython(name)) {
            const auto module = std::ranges::find(arguments, "-m", &ShellWord::Text) - arguments.begin();
            add(after(arguments, static_cast<std::size_t>(module) + 1));
        } else {
            for (const auto& [program, command] : runners)
                if (name == program &&
                    (command.empty() || (!arguments.empty() && arguments[0].Text == command)))
                    addAfterAnyOptions(after(arguments, command.empty() ? 0 : 1));
        }
    }

    static bool isPython(std::string_view name) {
        static const RE2 python(R"(python[\d.]*)", RE2::Latin1);
        return RE2::FullMatch(name, python);
    }

    void addAfterAnyOptions(wordSpan words) {
        bool valueMayCome = false;
        for (; !words.empty(); words = after(words, 1)) {
            const auto& option = words[0].Text;
            if (option.starts_with('-')) {
                valueMayCome = !text::IsOneOf(option, runnerFlags) && !option.contains('=');
                continue;
            }
            add(words);
            if (!std::exchange(valueMayCome, false)) return;
        }
    }

    void addAfterOptions(const starter& starter, wordSpan words) {
        auto operands = starter.Operands;
        std::string mark;
        for (; !words.empty(); words = after(words, 1)) {
            const auto& word = words[0];
            if (word.Text.starts_with('-')) {
                hideIf(!word.IsLiteral());
                const auto letter = word.Text.find_first_not_of(starter.Flags, 1);
                if (word.Text == "--" || letter == word.Text.npos) continue;
                const bool withValue = starter.WithValue.contains(word.Text[letter]);
                hideIf(!withValue);
                auto value = word.Text.substr(letter + 1);
                if (withValue && value.empty() && words.size() > 1) {
                    words = after(words, 1);
                    hideIf(words[0].Splits || words[0].Pattern);
                    value = words[0].Text;
                }
                if (word.Text[letter] == 'I' || word.Text[letter] == 'J') mark = value;
            } else if (operands > 0) {
                operands--;
                hideIf(!word.IsLiteral());
            } else if (word.Text.contains('=')) {
                hideIf(word.Splits || word.Pattern || (word.Substituted && !SetsVariable(word.Text)));
            } else {
                break;
            }
        }
        if (starter.Name != "xargs" || words.empty()) return add(words);
        auto command = withMark(words, mark);
        if (mark.empty()) command.push_back({.Substituted = true, .Splits = true, .Hidden = true});
        add(command);
    }

    void addActions(wordSpan words) {
        const auto ends = [](const ShellWord& before, const ShellWord& word) {
            return word.Text == ";" || (word.Text == "+" && before.Text == "{}");
        };
        bool mayBeAction = false;
        while (!words.empty()) {
            const auto& word = words[0];
            words = after(words, 1);
            if (!text::IsOneOf(word.Text, findActions)) {
                // An end without its action: that was in a variable.
                hideIf((word.Splits && word.Hidden) || (mayBeAction && (word.Text == ";" || word.Text == "+")));
                mayBeAction = mayBeAction || word.Substituted;
                continue;
            }
            const auto last = static_cast<std::size_t>(std::ranges::adjacent_find(words, ends) - words.begin());
            add(withMark(words.first(std::min(last + 1, words.size())), "{}"));
            words = after(words, last + 2);
        }
    }

    static bool isScriptFile(const ShellWord& word) {
        static const RE2 stream(R"(^-|^<\(|(^|/)(dev|proc)/+(\./+)*(std|fd/|tty|self|\d))", RE2::Latin1);
        return !word.Hidden && !RE2::PartialMatch(word.Text, stream);
    }

    // A shell runs the text after "-c", a script's file, or whatever it is sent.
    void addScript(wordSpan words) {
        static constexpr std::string_view harmless[] = {"--",          "-",      "--login",
                                                        "--noprofile", "--norc", "--posix"};
        std::string letters;
        while (!words.empty() && (words[0].Text.starts_with('-') || words[0].Text.starts_with('+'))) {
            const auto& option = words[0].Text;
            std::size_t values = 0;
            if (option.starts_with("--") || option == "-") {
                hideIf(!text::IsOneOf(option, harmless));
            } else {
                letters += option;
                values =
                    static_cast<std::size_t>(std::ranges::count(option, 'o') + std::ranges::count(option, 'O'));
            }
            hideIf(
                !std::ranges::all_of(words.first(std::min(1 + values, words.size())), &ShellWord::IsLiteral));
            words = after(words, 1 + values);
        }
        if (letters.contains('c') && !words.empty()) return addLine(words.first(1));
        hideIf(words.empty() || letters.contains('s') || !isScriptFile(words[0]));
    }

    void addLine(wordSpan words) {
        hideIf(!std::ranges::all_of(words, &ShellWord::IsLiteral));
        const auto text = join(words);
        if (!afford(text.size())) return;
        auto line = SplitShellCommands(text);
        All(line);
        std::ranges::move(line.Commands, std::back_inserter(Found.Inner));
    }

    int nesting = 0;
    std::size_t spent = 0;
};

}  // namespace

StartedCommands FindStartedCommands(const ShellCommands& line) {
    finder finder;
    finder.All(line);
    return std::move(finder.Found);
}

std::string CommandBeginning(std::string_view text) {
    // What follows their options decides what they do: a script, or a command of their own.
    static const RE2 leads(
        R"(python[\d.]*|[gmn]?awk|bun|cargo|deno|docker|git|go|julia|kubectl|lua|make|node|npm)"
        R"(|osascript|perl|php|pip3?|pnpm|rscript|ruby|sed|terraform|yarn)");
    static const RE2 hasValue(R"(--?[\w-]+=.*|-[A-Za-z]\d+)");
    const auto line = SplitShellCommands(text);
    if (line.Commands.size() != 1) return "";
    const auto& command = line.Commands[0];
    const auto& words = command.Words;

    // `time make a` is `make a`.
    std::size_t program = 0;
    for (const auto& started : FindStartedCommands(line).Commands)
        if (started.size() < words.size() - program &&
            std::ranges::equal(started, after(words, words.size() - started.size()), {}, {}, &ShellWord::Text))
            program = words.size() - started.size();
    if (program >= words.size()) return "";

    auto count = program + 1;
    if (RE2::FullMatch(text::Lower(files::Base(words[program].Text)), leads)) {
        bool valueMayCome = false;
        for (; count < words.size(); count++) {
            const auto& word = words[count].Text;
            if (word.starts_with('-'))
                valueMayCome = !text::IsOneOf(word, runnerFlags) && !RE2::FullMatch(word, hasValue);
            else if (!std::exchange(valueMayCome, false))
                break;
        }
    }
    if (++count > words.size()) return "";

    std::string beginning;
    for (const auto& word : command.Assignments) beginning += word.Source + " ";
    for (const auto& word : wordSpan(words).first(count)) beginning += word.Source + " ";
    // "timeout 60", "bash -c"; and with a ">" it would be a rule for writing to any file
    if (beginning.find_first_of("<>") != beginning.npos ||
        FindStartedCommands(SplitShellCommands(beginning + "$more $more")).Hidden)
        return "";
    beginning.pop_back();
    return beginning;
}

}  // namespace assistant

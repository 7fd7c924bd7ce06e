#include "assistant/permissions/started_commands.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <span>

#include "base/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr int maxNesting = 10;

// Programs that start the command which stands after their options.
struct starter {
    std::string_view Name;
    std::string_view WithValue;  // its options that take the next word along
    std::size_t Operands = 0;    // words of its own before the command
};
constexpr starter starters[] = {
    {"arch", ""},      {"builtin", ""},      {"caffeinate", "tw"},
    {"command", "vV"},  // "command -v rm" only tells where rm is
    {"doas", "Cu"},    {"env", "CPSu"},      {"exec", "a"},
    {"ionice", "cnp"}, {"nice", "n"},        {"nohup", ""},
    {"setsid", ""},    {"stdbuf", "eio"},    {"sudo", "CDRTUghpru"},
    {"time", "fo"},    {"timeout", "ks", 1}, {"xargs", "EIJLPRSadns"},
};
constexpr std::array<std::string_view, 7> shells{"bash", "sh", "zsh", "dash", "ksh", "fish", "su"};
constexpr std::array<std::string_view, 4> findActions{"-exec", "-execdir", "-ok", "-okdir"};

using wordSpan = std::span<const std::string>;

std::string join(wordSpan words) { return text::Join({words.begin(), words.end()}, " "); }

class finder {
public:
    void All(const std::vector<SimpleCommand>& commands) {
        for (const auto& command : commands) {
            found.Hidden = found.Hidden || command.Hidden;
            add(command.Words);
        }
    }
    StartedCommands found;

private:
    void add(wordSpan words) {
        if (words.empty()) return;
        if (nesting == maxNesting) {
            found.Hidden = true;
            return;
        }
        nesting++;
        const std::string_view written = words[0];
        const std::string file(files::Base(written)), name = text::Lower(file);
        const auto rest = join(words).substr(written.size());
        found.Texts.push_back(std::string(written) + rest);
        if (file != written) found.Texts.push_back(file + rest);
        if (name != file) found.Texts.push_back(name + rest);  // the same file for a Mac

        const auto* starter = std::ranges::find(starters, name, &starter::Name);
        if (starter != std::end(starters)) add(afterOptions(*starter, words.subspan(1)));
        if (name == "find") addActions(words);
        if (name == "eval") addLine(join(words.subspan(1)));
        if (text::IsOneOf(name, shells)) addScript(words.subspan(1));
        nesting--;
    }

    static wordSpan afterOptions(const starter& starter, wordSpan words) {
        static const RE2 variable(R"((?s)\w+=.*)", RE2::Latin1);
        auto operands = starter.Operands;
        while (!words.empty()) {
            const std::string_view word = words[0];
            const bool option = word.starts_with('-');
            if (!option && !RE2::FullMatch(word, variable) && operands-- == 0) break;
            const bool withValue = word.size() == 2 && option && starter.WithValue.contains(word[1]);
            words = words.subspan(std::min<std::size_t>(withValue ? 2 : 1, words.size()));
        }
        return words;
    }

    void addActions(wordSpan words) {
        while (!words.empty()) {
            const bool starts = text::IsOneOf(words[0], findActions);
            words = words.subspan(1);
            if (!starts) continue;
            const auto end = static_cast<std::size_t>(std::ranges::find(words, ";") - words.begin());
            add(words.first(end));
            words = words.subspan(end);
        }
    }

    // A shell runs the text after "-c", a script's file, or whatever it is sent.
    void addScript(wordSpan words) {
        static const RE2 takesText("-[a-z]*c[a-z]*");
        const auto isOption = [](const std::string& word) { return word.starts_with('-'); };
        const auto option = std::ranges::find_if(
            words, [](const std::string& word) { return RE2::FullMatch(word, takesText); });
        const auto script = std::find_if_not(option, words.end(), isOption);
        if (script != words.end()) addLine(*script);
        if (std::ranges::all_of(words, isOption)) found.Hidden = true;
    }

    void addLine(const std::string& line) { All(SplitShellCommands(line).Commands); }

    int nesting = 0;
};

}  // namespace

StartedCommands FindStartedCommands(const std::vector<SimpleCommand>& commands) {
    finder finder;
    finder.All(commands);
    return std::move(finder.found);
}

}  // namespace assistant

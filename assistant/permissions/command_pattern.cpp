#include "assistant/permissions/command_pattern.h"

#include <algorithm>

#include "assistant/permissions/rule.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr int mostValues = 8;              // of options before an operand
constexpr std::size_t longestCluster = 4;  // "-xdf" is three options, "-delete" is one

// Two spellings of one option, for what people forbid.
constexpr struct {
    std::string_view Program, One, Other;
} synonyms[] = {
    {"git", "-d", "--delete"}, {"git", "-f", "--force"},    {"git", "-n", "--no-verify"},
    {"rm", "-f", "--force"},   {"rm", "-r", "--recursive"}, {"rm", "-r", "-R"},
};

bool isOption(std::string_view word) { return word.size() > 1 && (word[0] == '-' || word[0] == '+'); }

bool isCluster(std::string_view word) {
    return word.size() > 1 && word.size() <= longestCluster && word[0] == '-' && word[1] != '-';
}

bool isProgram(std::string_view written, std::string_view name) {
    return written == name || text::Lower(files::Base(written)) == name;
}

// Which options take the next word is each program's own affair. Of those before git's command it is known: the
// next word may be that command, and the message after it may be "push".
bool mayTakeValue(std::string_view program, std::string_view option, bool beforeCommand) {
    static constexpr std::string_view ofGit[] = {
        "-C", "-c", "--config-env", "--git-dir", "--namespace", "--super-prefix", "--work-tree"};
    if (option == "--" || option.contains('=')) return false;
    return program != "git" || !beforeCommand || text::IsOneOf(option, ofGit);
}

}  // namespace

CommandPattern::CommandPattern(std::string_view content) {
    content = text::Trim(content);
    if (content.ends_with(":*")) {
        open = true;
        content.remove_suffix(2);
    } else if (const auto star = content.find('*'); star != content.npos) {
        const auto word = content.rfind(' ', star) + 1;
        rest = content.substr(word);
        open = rest == "*";
        content = content.substr(0, word);
    }
    for (const auto word : text::Words(content)) (isOption(word) ? options : operands).push_back(word);
}

bool CommandPattern::Matches(wordSpan command) const {
    if (operands.empty() || command.empty() || !isProgram(command[0], operands[0])) return false;
    std::set<std::size_t> rests{1};
    for (std::size_t operand = 1; operand < operands.size(); operand++) rests = after(operand, command, rests);
    return std::ranges::any_of(rests, [&](std::size_t at) { return ends(command.subspan(at)); }) &&
           std::ranges::all_of(options, [&](std::string_view option) { return hasOption(command, option); });
}

// Where the words after this operand may begin: several places, since the value of an option can look like it.
std::set<std::size_t> CommandPattern::after(std::size_t operand, wordSpan command,
                                            const std::set<std::size_t>& starts) const {
    std::set<std::size_t> out;
    for (auto at : starts) {
        bool valueMayCome = false;
        for (int values = 0; at < command.size() && values < mostValues; at++) {
            const auto& word = command[at];
            if (isOption(word)) {
                valueMayCome = mayTakeValue(operands[0], word, operand == 1);
                continue;
            }
            if (word == operands[operand]) out.insert(at + 1);
            if (!std::exchange(valueMayCome, false)) break;
            values++;
        }
    }
    return out;
}

bool CommandPattern::ends(wordSpan arguments) const {
    if (open) return true;
    if (!rest.empty()) return MatchesContent(rest, text::Join({arguments.begin(), arguments.end()}, " "));
    return std::ranges::all_of(arguments, isOption);
}

bool CommandPattern::hasOption(wordSpan command, std::string_view option) const {
    const auto isGiven = [&](std::string_view wanted) {
        return std::ranges::any_of(command, [&](const std::string& word) {
            return word == wanted || (isCluster(wanted) && isCluster(word) && word.contains(wanted[1])) ||
                   (wanted.starts_with("--") && word.starts_with(wanted) && word[wanted.size()] == '=');
        });
    };
    const auto isMeant = [&](const std::string& wanted) {
        return isGiven(wanted) || std::ranges::any_of(synonyms, [&](const auto& pair) {
                   return pair.Program == operands[0] && ((pair.One == wanted && isGiven(pair.Other)) ||
                                                          (pair.Other == wanted && isGiven(pair.One)));
               });
    };
    if (!isCluster(option)) return isMeant(std::string(option));
    return std::ranges::all_of(option.substr(1), [&](char letter) { return isMeant({'-', letter}); });
}

}  // namespace assistant

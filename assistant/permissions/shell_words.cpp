#include "assistant/permissions/shell_words.h"

#include <re2/re2.h>

#include <algorithm>

namespace assistant {
namespace {

// A variable that the person's environment has set, and that the line does no more than use.
bool comesFromOutside(std::string_view name, std::string_view line) {
    static const RE2 exported("[A-Z][A-Z0-9_]+"), setByShell("BASH.*|REPLY|OPTARG|MAPFILE");
    if (!RE2::FullMatch(name, exported) || RE2::FullMatch(name, setByShell)) return false;
    constexpr std::size_t longestLine = 4096;  // each such word searches all of it
    if (line.size() > longestLine) return false;
    for (auto at = line.find(name); at != line.npos; at = line.find(name, at + 1))
        if (const auto before = line.substr(0, at); !before.ends_with('$') && !before.ends_with("${"))
            return false;
    return true;
}

}  // namespace

// Control characters; lines joined within a word, where "$" and "(" may meet; and "#" after a letter that ends
// in a byte which is a blank for the shell of a Mac.
bool IsOdd(std::string_view line) {
    static const RE2 odd(R"([\x00-\x08\x0B-\x1F\x7F]|(^|[^ \t])\\\n|[\x80-\xFF]#)", RE2::Latin1);
    return RE2::PartialMatch(line, odd);
}

// "${name}", "${name:-words}", "${name##*/}". Others may run commands that stand in the variable.
bool IsPlainExpansion(std::string_view inner) {
    static const RE2 plain(R"(#?\w+((:?[-+?]|##?|%%?|//?)[\w ./:@%+,*?~-]*)?)");
    return RE2::FullMatch(inner, plain);
}

// Older shells look for the end of "$(" without knowing of here-documents. They find the same one when each of
// the document's lines closes its own quotes and brackets.
bool IsBalanced(std::string_view line) {
    static const RE2 balanced(R"([^()'"`\\]*|([^()'"`\\#]|\([^()'"`\\#]*\)|"[^()'"`\\#$]*"|'[^()'"`\\#]*')"
                              R"(|`[^()'"`\\#]*`)*)",
                              RE2::Latin1);
    return RE2::FullMatch(line, balanced);
}

bool SetsVariable(std::string_view source) {
    static const RE2 assignment(R"((?s)[A-Za-z_]\w*\+?=.*)", RE2::Latin1);
    return RE2::FullMatch(source, assignment);
}

bool HidesName(std::string_view source, std::string_view line) {
    static const RE2 known(R"-(("?)(?:\$\{?(\w+)\}?"?/)?[^$`*?{\]]*)-", RE2::Latin1);
    std::string quote, folder;
    if (!RE2::FullMatch(source, known, &quote, &folder)) return true;
    // Without quotes, "$X/y" is `rm /y` when X ends in a blank.
    return !folder.empty() && quote.empty() && !comesFromOutside(folder, line);
}

bool MayNameSocket(const ShellWord& word) {
    if (word.Source.starts_with("<(")) return false;
    const bool open = word.Substituted || word.Splits;
    const auto certain =
        std::string_view(word.Text).substr(0, open ? word.Text.find_first_of("$`{") : word.Text.npos);
    const std::string_view sockets[] = {"/dev/tcp/", "/dev/udp/"};
    return std::ranges::any_of(sockets, [&](std::string_view socket) {
        return certain.starts_with(socket) || (open && socket.starts_with(certain));
    });
}

std::optional<std::string> Unescape(char letter) {
    constexpr std::string_view letters = "abeEfnrtv\\'\"?", meanings = "\a\b\033\033\f\n\r\t\v\\'\"?";
    if (const auto at = letters.find(letter); at != letters.npos) return std::string(1, meanings[at]);
    if (std::string_view("01234567xuUc").contains(letter)) return std::nullopt;
    return std::string{'\\', letter};
}

}  // namespace assistant

// One word of a shell's command line, and what the shell will still make of it.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace assistant {

struct ShellWord {
    std::string Text;          // without its quotes
    std::string Source;        // as written
    bool Substituted = false;  // a variable or a command's output stands in it
    bool Splits = false;       // by that, or by "{a,b}", it may become any number of words
    bool Pattern = false;      // "*.txt": it becomes the names of files
    // Only the shell will know which file it names: "$X", "{rm,x}", "r?". Not so "$HOME/bin/x".
    bool Hidden = false;

    bool IsLiteral() const { return !Substituted && !Splits && !Pattern; }
};

// What the splitter asks about a piece of text. `source`: a word as it was written.
bool IsOdd(std::string_view line);              // shells read it in different ways
bool IsPlainExpansion(std::string_view inner);  // of "${…}"
bool IsBalanced(std::string_view line);         // of a here-document in brackets
bool SetsVariable(std::string_view source);
bool HidesName(std::string_view source, std::string_view line);
bool MayNameSocket(const ShellWord& word);  // "/dev/tcp/HOST/PORT", for which bash opens a connection
// What a backslash and this letter stand for between $' and '. None: a character by its number.
std::optional<std::string> Unescape(char letter);

}  // namespace assistant

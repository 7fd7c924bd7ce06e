// Which commands of a shell a deny or an ask rule is about. People write "git push:*" and "rm -rf:*", and mean
// `git -C web push` and `rm out -fr` too. An allow rule covers no more than its text says.
#pragma once
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

class CommandPattern {
public:
    explicit CommandPattern(std::string_view content);  // of a rule; must outlive the pattern

    // `command`: the program and its arguments.
    bool Matches(std::span<const std::string> command) const;

private:
    using wordSpan = std::span<const std::string>;
    bool hasOption(wordSpan command, std::string_view option) const;
    std::set<std::size_t> after(std::size_t operand, wordSpan command,
                                const std::set<std::size_t>& starts) const;
    bool ends(wordSpan arguments) const;

    std::vector<std::string_view> options;   // wherever they stand in the command
    std::vector<std::string_view> operands;  // in this order, the program first
    std::string_view rest;                   // a pattern for what follows
    bool open = false;                       // anything may follow
};

}  // namespace assistant

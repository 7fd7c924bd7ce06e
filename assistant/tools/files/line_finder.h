// Finds the lines of a text that match a regular expression, without trying each line by itself.
#pragma once
#include <re2/re2.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace tools {

class LineFinder {
public:
    explicit LineFinder(const std::string& pattern);
    base::Result<> Check() const;  // whether the pattern is a valid one

    // Calls found(number, line) for each matching line, without its end, until that answers false.
    void Find(std::string_view text, const std::function<bool(std::size_t, std::string_view)>& found) const;
    // False when that is certain at a glance, in whatever letters: all sets have the plain ones in common, but
    // UTF-16.
    bool MayMatch(std::string_view text) const;

private:
    const RE2 inLine;
    const RE2 inText;  // matches wherever inLine matches one of the lines
    // In lower case; a text with a match holds one of them. Empty: unknown.
    const std::vector<std::string> clues;
};

}  // namespace tools

// Most events of a streamed answer differ only in the word they bring. Once one has been read, the others are
// known by what stands around the word, and need no parser.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace orchestrator {

class textEventShape {
public:
    // `event` brought `text` and nothing else.
    void Learn(std::string_view event, std::string_view text);
    // The word of an event that looks the same and whose word needs no escapes, neither there nor in a frame.
    std::optional<std::string_view> Match(std::string_view event) const;

private:
    std::string before, after;
};

}  // namespace orchestrator

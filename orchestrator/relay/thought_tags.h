// Many open models write their thoughts into the answer's text, before everything else: "<think>…</think>".
#pragma once
#include <string>
#include <string_view>

namespace orchestrator {

// Takes the text of one answer apart as it arrives.
class thoughtTags {
public:
    struct parts {
        std::string thinking, text;
    };
    // What may be the beginning of a tag waits for the next piece.
    parts Take(std::string_view piece);
    parts Finish();

    bool Found() const { return found; }
    bool Over() const { return now == state::answer; }  // what comes now is text, as it stands

private:
    enum class state { begin, thoughts, gap, answer };
    state now = state::begin;
    bool found = false;
    std::string held;
};

// The text as the model wrote it, which it wants to see again.
std::string withThoughts(std::string_view thinking, std::string_view text);

}  // namespace orchestrator

// Lines out of the pieces in which a text arrives.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace base {

// An unfinished line waits for the next piece; only then is anything copied.
class Lines {
public:
    explicit Lines(std::size_t longest) : longest(longest) {}  // in bytes, the line feed not counted

    // Calls line(text) for each line that has ended, without its line feed, until it answers false. The text
    // is valid during the call. False when a line is too long.
    template <typename Line>
    bool Take(std::string_view piece, Line line) {
        for (auto end = piece.find('\n'); end != piece.npos; end = piece.find('\n')) {
            auto text = piece.substr(0, end);
            piece.remove_prefix(end + 1);
            if (!unfinished.empty()) text = unfinished.append(text);
            if (text.size() > longest) return false;
            bool more = line(text);
            unfinished.clear();
            if (!more) return true;
        }
        unfinished.append(piece);
        return unfinished.size() <= longest;
    }

    // Nothing more comes: the last line may lack its line feed.
    template <typename Line>
    void Finish(Line line) {
        if (!unfinished.empty()) line(std::string_view(unfinished));
        unfinished.clear();
    }

private:
    const std::size_t longest;
    std::string unfinished;
};

}  // namespace base

// Server-sent events out of the pieces in which they arrive.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace orchestrator {

// Finds whole lines; an unfinished one waits for the next piece. Only then is anything copied.
class eventLines {
public:
    static constexpr std::size_t longest = 8u << 20;

    // Calls event(payload) for each "data:" line, until it answers false. False when a line was too long.
    template <typename Event>
    bool Take(std::string_view piece, Event event) {
        for (;;) {
            auto end = piece.find('\n');
            if (end == piece.npos) break;
            auto line = piece.substr(0, end);
            piece.remove_prefix(end + 1);
            if (!unfinished.empty()) line = unfinished.append(line);
            if (line.size() > longest) return false;
            bool more = !isData(line) || event(line);
            unfinished.clear();
            if (!more) return true;
        }
        unfinished.append(piece);
        return unfinished.size() <= longest;
    }
    // The last line may lack its end.
    template <typename Event>
    void Finish(Event event) {
        if (std::string_view line = unfinished; isData(line)) event(line);
    }

private:
    static bool isData(std::string_view& line);  // leaves the payload

    std::string unfinished;
};

}  // namespace orchestrator

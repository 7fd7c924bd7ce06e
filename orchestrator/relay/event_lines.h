// Server-sent events out of the pieces in which they arrive.
#pragma once
#include <cstddef>
#include <string_view>

#include "base/lines.h"

namespace orchestrator {

class eventLines {
public:
    static constexpr std::size_t longest = 8u << 20;

    // Calls event(payload) for each "data:" line, until it answers false. False when a line was too long.
    template <typename Event>
    bool Take(std::string_view piece, Event event) {
        return lines.Take(piece, [&](std::string_view line) { return !isData(line) || event(line); });
    }
    // The last line may lack its end.
    template <typename Event>
    void Finish(Event event) {
        lines.Finish([&](std::string_view line) {
            if (isData(line)) event(line);
        });
    }

private:
    static bool isData(std::string_view& line);  // leaves the payload

    base::Lines lines{longest};
};

}  // namespace orchestrator

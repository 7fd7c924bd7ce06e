// Server-sent events out of the pieces in which they arrive.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

#include "base/lines.h"

namespace net {

// Valid during the call that gets it.
struct Event {
    std::string_view Name;  // empty when it names none
    std::string_view Data;  // its lines, joined by line feeds
};

class EventStream {
public:
    enum class Ends {
        AtBlankLine,  // as the standard has it
        // Each "data:" line is an event, without a name and without the blanks around it. For model providers:
        // none of them splits an event, and some leave the blank line out. Some break off with a line "error:",
        // which becomes an event of that name.
        WithEachLine,
    };

    // `longest` is the size of one event, in bytes.
    explicit EventStream(std::size_t longest, Ends ends = Ends::AtBlankLine)
        : longest(longest), ends(ends), lines(longest) {}

    // Calls take(event) for each event that has ended, until it answers false. False when one is too long.
    template <typename Taker>
    bool Take(std::string_view piece, Taker take) {
        const bool fits = lines.Take(piece, [&](std::string_view line) {
            Event event;
            return takeLine(line, event) ? take(event) : data.size() <= longest;
        });
        return fits && data.size() <= longest;
    }
    // Nothing more comes: the last event may lack its end.
    template <typename Taker>
    void Finish(Taker take) {
        Event event;
        lines.Finish([&](std::string_view line) {
            if (takeLine(line, event)) take(event);
        });
        if (takeLine("", event)) take(event);
    }

private:
    bool takeLine(std::string_view line, Event& event);  // true when it ends an event

    const std::size_t longest;
    const Ends ends;
    base::Lines lines;
    std::string name, data;  // of the event that is being gathered; each line of data ends in a line feed
    bool ended = false;      // they are those of the last event
};

}  // namespace net

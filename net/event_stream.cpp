/*
 * Parses one line at a time, either as an event by itself or as a field that is gathered until a
 * blank line ends the event.
 */
#include "net/event_stream.h"

#include <utility>

#include "base/text.h"

namespace net {
namespace {

constexpr std::string_view blanks = " \t\r\n\v\f";

bool cutPrefix(std::string_view& line, std::string_view prefix) {
    if (!line.starts_with(prefix)) return false;
    line.remove_prefix(prefix.size());
    return true;
}

}  // namespace

bool EventStream::takeLine(std::string_view line, Event& event) {
    if (ends == Ends::WithEachLine) {
        line = text::TrimAny(line, blanks);
        if (cutPrefix(line, "error:"))
            event.Name = "error";
        else if (!cutPrefix(line, "data:"))
            return false;
        event.Data = text::TrimAny(line, blanks);
        return true;
    }

    // The last event's views point into these strings, so they are emptied only when the next line
    // comes.
    if (std::exchange(ended, false)) {
        name.clear();
        data.clear();
    }
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty()) {
        // Asked before the last line feed goes: a lone "data:" leaves "\n" and so still ends an
        // event, with empty data.
        ended = !name.empty() || !data.empty();
        if (!data.empty()) data.pop_back();
        event = {name, data};
    } else if (cutPrefix(line, "event:")) {
        name = text::Trim(line);
    } else if (cutPrefix(line, "data:")) {
        cutPrefix(line, " ");
        data.append(line).push_back('\n');
    }
    return ended;
}

}  // namespace net

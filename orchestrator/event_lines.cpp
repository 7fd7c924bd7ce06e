/*
 * Tells data lines from others and cuts them to their payload: " data: x " becomes "x".
 */
#include "orchestrator/event_lines.h"

#include "base/text.h"

namespace orchestrator {

bool eventLines::isData(std::string_view& line) {
    line = text::Trim(line);
    if (!line.starts_with("data:")) return false;
    line = text::Trim(line.substr(5));
    return true;
}

}  // namespace orchestrator

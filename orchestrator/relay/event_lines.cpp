#include "orchestrator/relay/event_lines.h"

#include "base/text.h"

namespace orchestrator {

bool eventLines::isData(std::string_view& line) {
    constexpr auto blanks = " \t\r\n\v\f";
    line = text::TrimAny(line, blanks);
    if (!line.starts_with("data:")) return false;
    line = text::TrimAny(line.substr(5), blanks);
    return true;
}

}  // namespace orchestrator

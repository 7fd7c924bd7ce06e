/*
 * Turns the pieces of a response into single events: pieces go through the stream parser, complete
 * events queue in `ready`, and `end` keeps the final error until that queue is empty.
 */
#include "mcp/wire/events.h"

#include "base/text.h"

namespace mcp {

base::Result<Events::Event> Events::Next(base::Context& ctx) {
    auto keep = [&](const net::Event& event) {
        if (!text::Trim(event.Data).empty())
            ready.push_back({std::string(event.Name), std::string(event.Data)});
        return true;
    };
    while (ready.empty()) {
        if (end) return *end;
        const auto piece = response->Read(ctx).value_or("");
        // Must precede the test for an empty piece: a cancelled read also looks empty, and would
        // otherwise be remembered as the end of the stream.
        TRY(ctx.Check());
        if (piece.empty()) {
            stream.Finish(keep);
            end = ErrEndOfInput;
        } else if (!stream.Take(piece, keep)) {
            end = MessageTooLong();
        }
    }
    auto event = std::move(ready.front());
    ready.pop_front();
    return event;
}

}  // namespace mcp

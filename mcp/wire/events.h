// The events of an answer that is a stream, one at a time.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "mcp/wire/transport.h"
#include "net/client.h"
#include "net/event_stream.h"

namespace mcp {

// Belongs to one thread at a time.
class Events {
public:
    struct Event {
        std::string Name, Data;
    };

    explicit Events(std::unique_ptr<net::Response> response) : response(std::move(response)) {}

    // The next one whose data is not blank. ErrEndOfInput when the stream has ended or broken off.
    base::Result<Event> Next(base::Context& ctx);

private:
    const std::unique_ptr<net::Response> response;
    net::EventStream stream{LongestMessage};
    std::deque<Event> ready;
    std::optional<base::Error> end;
};

}  // namespace mcp

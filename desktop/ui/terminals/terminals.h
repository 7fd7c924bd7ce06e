// The terminal page's shells. On its socket, binary messages are keys and output; a text is a TerminalResize.
#pragma once
#include "desktop/ui/http/call.h"
#include "desktop/ui/terminals/session.h"

namespace ui {

struct TerminalSessionsResponse {
    std::vector<TerminalSessionView> Sessions;  // the oldest first
    std::size_t Max = 0;
};
constexpr auto JsonFields(const TerminalSessionsResponse&) {
    return json::Fields{
        json::Field("sessions", &TerminalSessionsResponse::Sessions),
        json::Field("max", &TerminalSessionsResponse::Max),
    };
}

struct TerminalRequest {
    std::string Title;
    std::string Dir;
};
constexpr auto JsonFields(const TerminalRequest&) {
    return json::Fields{
        json::Field("title", &TerminalRequest::Title, json::WhenSet),
        json::Field("dir", &TerminalRequest::Dir, json::WhenSet),
    };
}

struct TerminalClosedResponse {
    bool Closed = false;
};
constexpr auto JsonFields(const TerminalClosedResponse&) {
    return json::Fields{json::Field("closed", &TerminalClosedResponse::Closed)};
}

struct TerminalContextResponse {
    std::string ID;
    std::string Dir;  // where the shell is now
    std::string Output;
    std::size_t Lines = 0;
};
constexpr auto JsonFields(const TerminalContextResponse&) {
    return json::Fields{
        json::Field("id", &TerminalContextResponse::ID),
        json::Field("dir", &TerminalContextResponse::Dir),
        json::Field("output", &TerminalContextResponse::Output),
        json::Field("lines", &TerminalContextResponse::Lines),
    };
}

struct TerminalResize {
    std::string Type;  // "resize"
    std::uint16_t Cols = 0, Rows = 0;
};
constexpr auto JsonFields(const TerminalResize&) {
    return json::Fields{
        json::Field("type", &TerminalResize::Type),
        json::Field("cols", &TerminalResize::Cols),
        json::Field("rows", &TerminalResize::Rows),
    };
}

class Terminals {
public:
    explicit Terminals(bool dev) : dev(dev) {}
    ~Terminals();  // ends every shell

    base::Result<> HandleTerminal(Call& call);  // the socket
    base::Result<> TerminalSessionsRoute(Call& call);
    base::Result<> TerminalCreateRoute(Call& call);
    base::Result<> TerminalCloseRoute(Call& call);
    base::Result<> TerminalContextRoute(Call& call);

private:
    using session = std::shared_ptr<TerminalSession>;
    base::Result<session> get(const std::string& id);
    base::Result<session> createOrAdopt();
    base::Result<session> createLocked(std::string_view title, std::string_view dir);
    std::vector<session>::iterator findLocked(const std::string& id);

    const bool dev;

    // Guarded by mutex, which is held while a shell starts: two pages that come at once share one.
    std::mutex mutex;
    std::vector<session> sessions;  // the oldest first; one that has ended stays until it is closed
    std::int64_t created = 0;
};

}  // namespace ui

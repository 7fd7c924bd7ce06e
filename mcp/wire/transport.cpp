/*
 * Builds the errors that transports share, giving those for a lost connection both a code and a
 * kind that callers can test.
 */
#include "mcp/wire/transport.h"

#include <fmt/format.h>

#include "mcp/wire/message.h"

namespace mcp {

base::Error SessionExpired() {
    return Refusal(CodeSessionExpired, std::string(ErrSessionExpired.Text)).WithKind(ErrSessionExpired);
}

// The text is that of ErrConnectionClosed, but the kind is ErrDropped: the call may have run.
base::Error Dropped() {
    return Refusal(CodeDropped, std::string(ErrConnectionClosed.Text)).WithKind(ErrDropped);
}

base::Error MessageTooLong() {
    return base::Error(fmt::format("mcp: message exceeded {} bytes", LongestMessage));
}

}  // namespace mcp

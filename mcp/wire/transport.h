// How whole messages get to the other side and back.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

#include "base/context.h"

namespace mcp {

inline constexpr std::size_t LongestMessage = 32u << 20;

inline constexpr base::ErrorKind ErrTransportClosed{"mcp: transport is closed"};
inline constexpr base::ErrorKind ErrEndOfInput{"EOF"};

// A lost connection, and what became of the call. Only our own side gives these kinds: a server may send the
// same codes for reasons of its own, and must not get a call twice for it.
inline constexpr base::ErrorKind ErrConnectionClosed{"mcp: the server connection closed"};  // it was not sent
inline constexpr base::ErrorKind ErrSessionExpired{"the server session expired"};           // it did not run
inline constexpr base::ErrorKind ErrDropped{"the connection dropped"};                      // it may have run

base::Error SessionExpired();
base::Error Dropped();
base::Error MessageTooLong();

class Transport {
public:
    virtual ~Transport() = default;
    // From any number of threads. The message is JSON on one line.
    virtual base::Result<> Send(base::Context& ctx, std::string_view message) = 0;
    // From one thread. After a failure nothing more comes.
    virtual base::Result<std::string> Receive(base::Context& ctx) = 0;
    // From any thread, also twice. Whoever sends or receives gets ErrTransportClosed.
    virtual void Close() = 0;
    // The answer to the handshake has come, with this version of the protocol.
    virtual void AgreeOn(std::string_view /*version*/) {}
    // The handshake is over: from now on the other side may speak by itself.
    virtual void Listen() {}
    // What the other side has complained of last, for a failure's text. Complete after Close.
    virtual std::string LastWords() const { return ""; }
};

}  // namespace mcp

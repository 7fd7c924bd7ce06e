// How a client and a server introduce themselves.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace mcp {

// Newest first, because NewestVersion takes the first entry.
inline constexpr std::string_view ProtocolVersions[] = {"2025-06-18", "2025-03-26", "2024-11-05"};
inline constexpr std::string_view NewestVersion = ProtocolVersions[0];
inline constexpr std::string_view OwnName = "kovo-wenlo";

// An object without members.
struct Empty {};
// Accepts whatever value stands there and drops it, so members added by a newer peer do no harm.
inline bool ReadJson(json::Reader& in, Empty&) { return in.Skip(); }
inline void WriteJson(json::Writer& out, const Empty&) { out.Write(json::Raw{"{}"}); }

// Of a client or a server.
struct PeerInfo {
    std::string Name;
    std::string Version;
};
// Ties member names to JSON names for reading and writing; the argument only selects the overload
// for the type. A new member stays out of the JSON until it is listed here.
constexpr auto JsonFields(const PeerInfo&) {
    return json::Fields{
        json::Field("name", &PeerInfo::Name),
        json::Field("version", &PeerInfo::Version),
    };
}

// Being set is the whole statement, as the objects have no content: with only Roots set, this is
// written as {"roots":{}}.
struct ClientCapabilities {
    std::optional<Empty> Roots;
    std::optional<Empty> Sampling;
    std::optional<Empty> Elicitation;
};
constexpr auto JsonFields(const ClientCapabilities&) {
    // Without WhenSet, a capability that is not offered would still appear under its name, and a
    // peer that goes by presence could take it for an offer.
    return json::Fields{
        json::Field("roots", &ClientCapabilities::Roots, json::WhenSet),
        json::Field("sampling", &ClientCapabilities::Sampling, json::WhenSet),
        json::Field("elicitation", &ClientCapabilities::Elicitation, json::WhenSet),
    };
}

struct InitializeParams {
    std::string ProtocolVersion;
    ClientCapabilities Capabilities;
    PeerInfo ClientInfo;
};
constexpr auto JsonFields(const InitializeParams&) {
    // All three are written even when empty, unlike the optional members elsewhere in these types.
    return json::Fields{
        json::Field("protocolVersion", &InitializeParams::ProtocolVersion),
        json::Field("capabilities", &InitializeParams::Capabilities),
        json::Field("clientInfo", &InitializeParams::ClientInfo),
    };
}

// False and absent mean the same here, so an empty object still says that the list itself is
// offered.
struct ListCapability {
    bool Subscribe = false;  // of resources only
    bool ListChanged = false;
};
constexpr auto JsonFields(const ListCapability&) {
    return json::Fields{
        json::Field("subscribe", &ListCapability::Subscribe, json::WhenSet),
        json::Field("listChanged", &ListCapability::ListChanged, json::WhenSet),
    };
}

// What is absent is not offered.
struct ServerCapabilities {
    std::optional<ListCapability> Tools;
    std::optional<ListCapability> Resources;
    std::optional<ListCapability> Prompts;
    std::optional<Empty> Logging;
};
constexpr auto JsonFields(const ServerCapabilities&) {
    return json::Fields{
        json::Field("tools", &ServerCapabilities::Tools, json::WhenSet),
        json::Field("resources", &ServerCapabilities::Resources, json::WhenSet),
        json::Field("prompts", &ServerCapabilities::Prompts, json::WhenSet),
        json::Field("logging", &ServerCapabilities::Logging, json::WhenSet),
    };
}

// A server may leave out most of this; a reply with nothing but protocolVersion is enough to
// complete the handshake.
struct InitializeResult {
    std::string ProtocolVersion;
    ServerCapabilities Capabilities;
    PeerInfo ServerInfo;
    // Empty when the server gave none, and then left out in writing.
    std::string Instructions;
};
constexpr auto JsonFields(const InitializeResult&) {
    return json::Fields{
        json::Field("protocolVersion", &InitializeResult::ProtocolVersion),
        json::Field("capabilities", &InitializeResult::Capabilities),
        json::Field("serverInfo", &InitializeResult::ServerInfo),
        json::Field("instructions", &InitializeResult::Instructions, json::WhenSet),
    };
}

}  // namespace mcp

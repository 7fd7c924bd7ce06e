// What the environment asks of both programs, and the engine's address. Begin with Host and the switches.
#pragma once
#include <string>

#include "net/url.h"

namespace config {

// The variable's value without the white space and then the quotes around it; empty when it is unset.
// Everything here reads the environment at each call, so a change takes effect at once.
std::string Var(const char* name);
std::string QuotedVar(const char* name);  // the same, where quotes are part of the value: paths, addresses

// Accessors: each stands for one variable and is called like a function.
class BoolWithDefault {
public:
    constexpr explicit BoolWithDefault(const char* name) : name(name) {}
    // Any text that is no word for "off" means on.
    bool operator()(bool whenUnset) const;

private:
    const char* name;
};

class Bool {
public:
    constexpr explicit Bool(const char* name) : flag(name) {}
    bool operator()() const { return flag(false); }

private:
    BoolWithDefault flag;
};

class String {
public:
    constexpr explicit String(const char* name) : name(name) {}
    std::string operator()() const { return Var(name); }

private:
    const char* name;
};

inline constexpr Bool DebugLogRequests{"KOVOWENLO_DEBUG_LOG_REQUESTS"};
inline constexpr Bool NoHistory{"KOVOWENLO_NOHISTORY"};
inline constexpr Bool UseAuth{"KOVOWENLO_AUTH"};  // sign every request, not only those to the maker
inline constexpr Bool NoCloud{"KOVOWENLO_NO_CLOUD"};
inline constexpr BoolWithDefault Telemetry{"KOVOWENLO_TELEMETRY"};
inline constexpr Bool DisableTelemetry{"KOVOWENLO_DISABLE_TELEMETRY"};
inline constexpr String APIKey{"KOVOWENLO_API_KEY"};  // sent to the cloud instead of the device's signature
inline constexpr String CloudBaseURL{"KOVOWENLO_CLOUD_BASE_URL"};      // in place of the maker's cloud
inline constexpr String GivenGatewayToken{"KOVOWENLO_GATEWAY_TOKEN"};  // see config/gateway_token.h
inline constexpr String Lifeline{"KOVOWENLO_LIFELINE"};  // an open file: the engine ends when that does
inline constexpr String TerminalType{"TERM"};
inline constexpr String Editor{"KOVOWENLO_EDITOR"};

bool DoNotTrack();          // DO_NOT_TRACK or KOVOWENLO_DISABLE_TELEMETRY: anything but "0" and "false"
std::string WorkspaceID();  // KOVOWENLO_WORKSPACE_ID

// The person has brought a cloud of their own: an address that is not the maker's. Some want no key.
bool OwnCloud();
// An own cloud and no KOVOWENLO_ACCOUNT_HOST. Then there is no account: nobody signs in, nothing is sent to the
// maker's account service, and the cloud is asked for models only.
bool NoAccount();

// Where the engine listens: KOVOWENLO_HOST, else http://127.0.0.1:11434. Only Scheme, Host (always with a
// port) and Path are set.
net::Url Host();
// The same for clients, who without that variable go where the running engine says that it listens
// (config/engine_address.h). One that listens on all interfaces is reached through the loopback address.
net::Url ConnectableHost();

}  // namespace config

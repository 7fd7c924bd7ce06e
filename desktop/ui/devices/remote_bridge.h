// Other devices that may open the server's sockets without the window's cookie. The window shows a code; the
// device sends it once, and gets a token that holds until it is revoked.
#pragma once
#include <map>
#include <mutex>
#include <optional>

#include "base/hold.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct RemoteDevice {
    std::string ID;
    std::string Name;
    std::string Token;  // its SHA-256 digest; empty for the page
    base::Time Paired;
    base::Time LastSeen;
};
constexpr auto JsonFields(const RemoteDevice&) {
    return json::Fields{
        json::Field("id", &RemoteDevice::ID),
        json::Field("name", &RemoteDevice::Name),
        json::Field("token", &RemoteDevice::Token),
        json::Field("paired", &RemoteDevice::Paired),
        json::Field("lastSeen", &RemoteDevice::LastSeen),
    };
}

struct PairingResponse {
    std::string Code;
    base::Time ExpiresAt;
    std::chrono::seconds TTL{};
};
constexpr auto JsonFields(const PairingResponse&) {
    return json::Fields{
        json::Field("code", &PairingResponse::Code),
        json::Field("expiresAt", &PairingResponse::ExpiresAt),
        json::Field("ttlSeconds", &PairingResponse::TTL),
    };
}

struct RedeemRequest {
    std::string Code;
    std::string Device;
};
constexpr auto JsonFields(const RedeemRequest&) {
    return json::Fields{json::Field("code", &RedeemRequest::Code),
                        json::Field("device", &RedeemRequest::Device)};
}

struct RedeemResponse {
    std::string DeviceID;
    std::string DeviceName;
    std::string Token;
};
constexpr auto JsonFields(const RedeemResponse&) {
    return json::Fields{
        json::Field("deviceId", &RedeemResponse::DeviceID),
        json::Field("deviceName", &RedeemResponse::DeviceName),
        json::Field("token", &RedeemResponse::Token),
    };
}

struct DevicesResponse {
    std::vector<RemoteDevice> Devices;  // the newest first
};
constexpr auto JsonFields(const DevicesResponse&) {
    return json::Fields{json::Field("devices", &DevicesResponse::Devices)};
}

struct RevokedResponse {
    std::size_t Revoked = 0;
};
constexpr auto JsonFields(const RevokedResponse&) {
    return json::Fields{json::Field("revoked", &RevokedResponse::Revoked)};
}

// A pairing or a revocation that can't be saved fails, and changes nothing. Safe to use from several threads.
class RemoteBridge {
public:
    explicit RemoteBridge(std::string path, std::function<base::Time()> now = base::Time::Now);

    // None unless the request carries a paired device's token. While it is held, revoking that device ends the
    // request's Context.
    std::optional<base::Hold> Authorize(net::Request& request);

    base::Result<> StartPairing(Call& call);
    base::Result<> CancelPairing(Call& call);
    base::Result<> Redeem(Call& call);
    base::Result<> Devices(Call& call);
    base::Result<> Revoke(Call& call);

private:
    using deviceTable = std::map<std::string, RemoteDevice>;  // by id
    struct pairingCode {
        std::string Code;
        base::Time Expires;
        int Attempts = 0;
    };
    base::Result<> checkCodeLocked(std::string_view code);
    base::Result<> replaceLocked(deviceTable next);

    const std::string path;
    const std::function<base::Time()> now;

    // Guarded by mutex, which is held while the file is written.
    std::mutex mutex;
    deviceTable devices;
    std::optional<pairingCode> pending;
    std::multimap<std::string, base::Context*> connected;  // by the device's id
};

}  // namespace ui

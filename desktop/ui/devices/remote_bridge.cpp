#include "desktop/ui/devices/remote_bridge.h"

#include <algorithm>

#include "base/files/files.h"
#include "base/random_text.h"
#include "base/text.h"
#include "desktop/ui/http/whole_seconds.h"
#include "net/url.h"

namespace ui {
namespace {

constexpr std::chrono::seconds codeLife{300};
constexpr int maxAttempts = 5;
constexpr std::size_t maxName = 60, maxRequest = 4096;
constexpr std::string_view codeAlphabet = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";  // nothing that is misread
constexpr std::string_view deviceAlphabet = "abcdefghijklmnopqrstuvwxyz0123456789";

std::string digestOf(std::string_view token) { return base::Hex(base::Sha256(token)); }

std::string tokenIn(const net::Request& request) {
    const auto query = net::Query::Parse(request.Query);
    if (const auto token = text::Trim(query.Get("device_token")); !token.empty()) return std::string(token);
    constexpr std::string_view scheme = "Bearer ";
    const auto header = request.Headers.Get("Authorization");
    return std::string(header.starts_with(scheme) ? text::Trim(header.substr(scheme.size())) : "");
}

}  // namespace

RemoteBridge::RemoteBridge(std::string file, std::function<base::Time()> clock)
    : path(std::move(file)), now(std::move(clock)) {
    // A file that can't be read pairs nobody.
    auto saved = json::Read<std::vector<RemoteDevice>>(files::ReadRegular(path).value_or(""));
    if (!saved) return;
    for (auto& device : *saved) {
        if (device.ID.empty() || device.Token.empty()) continue;
        // Older files hold the token itself.
        const bool digest = device.Token.size() == 64 && base::FromHex(device.Token);
        device.Token = digest ? text::Lower(device.Token) : digestOf(device.Token);
        devices[device.ID] = device;
    }
}

base::Result<> RemoteBridge::replaceLocked(deviceTable next) {
    std::vector<RemoteDevice> list;
    for (const auto& [id, device] : next) list.push_back(device);
    TRY(files::WriteAtomic(path, json::Write(list, {.Indent = 2}), {.Mode = 0600, .FolderMode = 0700}),
        "save the paired devices");
    devices = std::move(next);
    for (const auto& [id, request] : connected)
        if (!devices.contains(id)) request->Cancel(base::Error("the device was revoked"));
    return {};
}

std::optional<base::Hold> RemoteBridge::Authorize(net::Request& request) {
    const auto token = tokenIn(request);
    if (token.empty()) return std::nullopt;
    const auto digest = digestOf(token);

    std::lock_guard lock(mutex);
    RemoteDevice* found = nullptr;
    for (auto& [id, device] : devices)
        if (base::ConstantTimeEqual(device.Token, digest)) found = &device;
    if (!found) return std::nullopt;
    found->LastSeen = now().Local();
    const auto entry = connected.emplace(found->ID, &request.Ctx);
    (void)replaceLocked(devices);  // only the time is lost
    return base::Hold([this, entry] {
        std::lock_guard lock(mutex);
        connected.erase(entry);
    });
}

base::Result<> RemoteBridge::StartPairing(Call& call) {
    std::lock_guard lock(mutex);
    pending = pairingCode{base::RandomText(codeAlphabet, 8), now() + codeLife};
    const auto shown = WholeSeconds(pending->Expires).Local();
    return call.Answer(PairingResponse{pending->Code, shown, codeLife});
}

base::Result<> RemoteBridge::CancelPairing(Call& call) {
    std::lock_guard lock(mutex);
    pending.reset();
    return call.AnswerEmpty();
}

base::Result<> RemoteBridge::checkCodeLocked(std::string_view code) {
    if (!pending)
        return PlainRefusal(401, "no pairing is in progress; start one on the machine running Kovo Wenlo");
    if (now() > pending->Expires) {
        pending.reset();
        return PlainRefusal(401, "the pairing code expired; start a new one");
    }
    if (base::ConstantTimeEqual(text::Upper(text::Trim(code)), pending->Code)) return {};
    if (++pending->Attempts < maxAttempts) return PlainRefusal(401, "that code is not correct");
    pending.reset();
    return PlainRefusal(401, "too many incorrect codes; the pairing was cancelled");
}

base::Result<> RemoteBridge::Redeem(Call& call) {
    const auto asked = call.Body<RedeemRequest>({.Limit = maxRequest});
    if (!asked || call.Request.Body.size() > maxRequest) return PlainRefusal(400, "invalid request body");
    std::string name(text::CutBytes(text::Trim(asked->Device), maxName));
    if (name.empty()) name = "a paired device";

    std::lock_guard lock(mutex);
    TRY(checkCodeLocked(asked->Code));
    const auto token = base::RandomText(deviceAlphabet, 32), id = base::RandomText(deviceAlphabet, 8);
    auto next = devices;
    next[id] = {.ID = id, .Name = name, .Token = digestOf(token), .Paired = now().Local()};
    TRY(replaceLocked(std::move(next)));
    pending.reset();
    return call.Answer(RedeemResponse{id, name, token});
}

base::Result<> RemoteBridge::Devices(Call& call) {
    DevicesResponse listed;
    std::lock_guard lock(mutex);
    for (const auto& [id, device] : devices) listed.Devices.emplace_back(device).Token.clear();
    std::ranges::stable_sort(listed.Devices, std::greater(), &RemoteDevice::Paired);
    return call.Answer(listed);
}

base::Result<> RemoteBridge::Revoke(Call& call) {
    const auto id = call.TrimmedQuery("id");
    std::lock_guard lock(mutex);
    auto next = devices;
    if (id.empty() || id == "all") {
        next.clear();
        pending.reset();
    } else if (next.erase(id) == 0) {
        return PlainRefusal(404, "no paired device " + text::Quote(id));
    }
    const auto revoked = devices.size() - next.size();
    TRY(replaceLocked(std::move(next)));
    return call.Answer(RevokedResponse{revoked});
}

}  // namespace ui

#include "config/gateway_token.h"

#include <sys/stat.h>

#include <cerrno>

#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/random.h"
#include "base/text.h"
#include "config/engine_address.h"
#include "config/environment.h"
#include "config/home.h"

namespace config {
namespace {

constexpr mode_t ownerOnly = GatewayTokenFile.Mode;

bool isToken(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

base::Result<> restrictToOwner(const std::string& path) {
    if (TRY(files::Stat(path)).Mode == ownerOnly) return {};
    if (::chmod(path.c_str(), ownerOnly) != 0) return base::Error::System("chmod " + path, errno);
    return {};
}

std::string portOf(const net::Url& url) {
    const auto port = url.Port();
    return !port.empty() ? port : url.Scheme == "https" ? "443" : "80";
}

bool leadsTo(const net::Url& url, const net::Url& engine) {
    if (portOf(url) != portOf(engine)) return false;
    return text::EqualFold(url.HostName(), engine.HostName()) ||
           (IsLocalHost(url.HostName()) && IsLocalHost(engine.HostName()));
}

}  // namespace

base::Result<std::string> GatewayTokenPath() { return GatewayTokenFile.Path(); }

std::string GatewayToken() {
    if (auto token = GivenGatewayToken(); !token.empty()) return token;
    return std::string(text::Trim(GatewayTokenFile.Read().value_or("")));
}

base::Result<std::string> EnsureGatewayToken() {
    if (auto token = GivenGatewayToken(); !token.empty()) return token;
    auto path = TRY(GatewayTokenPath());
    const auto held = TRY(base::FolderLock::TakeFor(path, HomeFolderMode));  // or two programs make one each

    if (auto content = files::Read(path)) {
        auto token = text::Trim(*content);
        if (isToken(token)) {
            TRY(restrictToOwner(path));
            return std::string(token);
        }
    } else if (!content.error().Is(base::ErrNotExist)) {
        return content.error();  // there may be a good token in it
    }

    auto token = base::Hex(base::RandomBytes(32));
    TRY(GatewayTokenFile.Write(token + "\n"));
    return token;
}

bool IsLocalHost(std::string_view host) {
    auto name = text::Lower(host);
    if (name.ends_with('.')) name.pop_back();
    if (name == "localhost") return true;
    auto address = net::IpAddress::Parse(text::TrimAny(name, "[]"));
    return address && (address->IsLoopback() || address->IsUnspecified());
}

void AddGatewayToken(net::ClientRequest& request) {
    const auto url = net::Url::Parse(request.Url);
    const auto engine = KnownEngine();
    if (!url || !engine || !leadsTo(*url, *engine)) return;
    auto token = GivenGatewayToken();
    if (token.empty() && IsLocalHost(url->HostName())) token = GatewayToken();
    if (!token.empty()) request.Headers.Set(GatewayTokenHeader, token);
}

}  // namespace config

#include "desktop/cmd/app/addresses.h"

#include <fmt/format.h>

#include "base/json/json.h"
#include "base/log.h"
#include "config/services.h"
#include "desktop/auth/connect.h"
#include "internal/browser/browser.h"
#include "net/client.h"

namespace app {
namespace {

struct user {
    std::string ID, Name;
};
constexpr auto JsonFields(const user&) {
    return json::Fields{json::Field("id", &user::ID), json::Field("name", &user::Name)};
}

base::Result<user> askWho(base::Context& ctx, std::uint16_t port, const std::string& token) {
    const net::Client client{.Timeout = std::chrono::seconds(30)};
    const net::ClientRequest request{
        .Method = "POST",
        .Url = fmt::format("http://127.0.0.1:{}/api/me", port),
        .Headers = {{"Content-Type", "application/json"}, {"Cookie", "token=" + token}},
    };
    const auto response = TRY(client.Do(ctx, request), "failed to call local auth endpoint");
    if (response->Status != 200)
        return base::Error(fmt::format("auth endpoint returned non-OK status {}", response->Status));
    const auto body = TRY(net::ReadAll(ctx, *response, 1u << 20));
    auto who = TRY(json::Read<user>(body), "failed to parse user response");
    if (who.ID.empty()) return base::Error("user response missing required fields");
    return who;
}

}  // namespace

base::Result<AddressAction> ActionOf(const std::string& address) {
    const auto url = TRY(net::Url::Parse(address), "invalid URL");
    const auto word = std::string_view(url.Path).substr(url.Path.starts_with('/') ? 1 : 0);
    if (url.Host == "connect" || word == "connect") return AddressAction::Connect;
    if (url.Host == "update" || word == "update") return AddressAction::Update;
    if ((url.Host.empty() && url.Path.empty()) || url.Path == "/") return AddressAction::Open;
    return base::Error("unsupported kovowenlo:// URL path: " + address);
}

bool IsSignedIn(base::Context& ctx, std::uint16_t port, const std::string& token) {
    const auto who = askWho(ctx, port, token);
    if (who)
        base::log::Debug("user is logged in", {{"user_id", who->ID}, {"user_name", who->Name}});
    else
        base::log::Debug(who.error().Text());
    return who.has_value();
}

void OpenConnectPage() {
    const auto link = auth::BuildConnectURL(config::ConsoleHost());
    if (!link) base::log::Error("failed to build connect URL", {{"error", link.error()}});
    const auto address = link.value_or(config::ConsoleHost() + "/connect");
    base::log::Info("executing browser command", {{"args", address}});
    if (auto opened = browser::Open(address); !opened)
        base::log::Error("failed to open URL in browser", {{"url", address}, {"error", opened.error()}});
}

}  // namespace app

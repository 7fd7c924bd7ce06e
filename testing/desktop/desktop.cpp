/*
 * Runs a real ui::Server on a loopback port and sends it requests as the window does, with the
 * token in a cookie. The constructor completes the options and scripts the engine's version before
 * Restart() starts the first server. A request that fails comes back as a Reply with the error as
 * its Body, so tests need no second path for errors.
 */
#include "testing/desktop/desktop.h"

#include <fmt/format.h>

#include "base/text.h"
#include "net/client.h"

namespace test {

// Trimming also removes the blank that an empty body leaves: 204 without a body is "204".
std::string Reply::Text() const { return std::string(text::Trim(fmt::format("{} {}", Status, Body))); }

Desktop::Desktop(ui::ServerOptions given) : options(std::move(given)) {
    if (options.Token.empty()) options.Token = Token;
    options.Screen = Screen.Ports();
    options.BrowserFlags = {"--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1", "--no-proxy-server"};
    Engine.Server.Answer("GET", "/api/version", 200, R"({"version":"1.2.3"})");
    Restart();
}

Desktop::~Desktop() = default;

void Desktop::Restart() {
    // The old server goes first, so that two never use the same Store at once.
    server.reset();
    server = std::make_unique<ui::Server>(Store, options);
    auto listener = net::Listener::Open("127.0.0.1:0").value();
    // Port 0 lets the system choose, so the address is known only from the open listener, and is
    // read before that is moved away.
    address = listener.Address();
    if (const auto serving = server->Serve(std::move(listener)); !serving)
        throw std::runtime_error(serving.error().Text());
}

net::Headers Desktop::Cookie() { return {{"Cookie", fmt::format("token={}", Token)}}; }

Reply Desktop::Ask(std::string method, std::string_view path, std::string body) const {
    return AskWith(Cookie(), std::move(method), path, std::move(body));
}

Reply Desktop::AskWith(net::Headers headers, std::string method, std::string_view path,
                       std::string body) const {
    base::Context ctx;
    const net::Client client{.Timeout = 3 * Limit, .Redirects = net::Redirects::Refuse};
    const auto answer = client.Do(ctx, {.Method = std::move(method),
                                        .Url = Url() + std::string(path),
                                        .Headers = std::move(headers),
                                        .Body = std::move(body)});
    if (!answer) return {.Body = answer.error().Text()};
    auto whole = net::ReadAll(ctx, **answer);
    if (!whole) return {.Body = whole.error().Text()};
    return {(*answer)->Status, (*answer)->Headers, *std::move(whole)};
}

base::Result<std::unique_ptr<net::WebSocket>> Desktop::Connect(std::string_view path,
                                                               net::Headers headers) const {
    base::Context whole, ctx(whole, Limit);
    return net::Connect(ctx, fmt::format("ws://{}{}", address, path), std::move(headers));
}

}  // namespace test

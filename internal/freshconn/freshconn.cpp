#include "internal/freshconn/freshconn.h"

#include "base/log.h"
#include "internal/freshconn/lookup.h"

namespace freshconn {
namespace {

using namespace std::chrono_literals;

// Whether the caller ended the request himself; one that ran out of time did not.
bool callerCanceled(const base::Context& ctx, const base::Error& error) {
    const auto cause = ctx.Cause();
    return error.Is(base::ErrCancelled) && cause && cause->Is(base::ErrCancelled);
}

void afterFailure(Pool& pool, const base::Context& ctx, const std::string& host, const base::Error& error) {
    if (callerCanceled(ctx, error)) return;
    base::log::Debug("dropping pooled connections after a network failure", {{"host", host}, {"error", error}});
    pool.CloseIdleConnections();
}

std::string hostOf(const net::ClientRequest& request) {
    auto url = net::Url::Parse(request.Url);
    return url ? url->Host : "";
}

// An answer whose reading may fail after its headers have come.
class watchedBody : public net::Response {
public:
    watchedBody(std::unique_ptr<net::Response> body, std::shared_ptr<Pool> pool, std::string host)
        : body(std::move(body)), pool(std::move(pool)), host(std::move(host)) {
        Status = this->body->Status;
        Headers = std::move(this->body->Headers);
    }

    base::Result<std::string_view> Read(base::Context& ctx) override {
        auto piece = body->Read(ctx);
        if (!piece && !reported) {
            reported = true;
            afterFailure(*pool, ctx, host, piece.error());
        }
        return piece;
    }

private:
    const std::unique_ptr<net::Response> body;
    const std::shared_ptr<Pool> pool;
    const std::string host;
    bool reported = false;
};

}  // namespace

std::shared_ptr<Pool> NewTransport(std::chrono::milliseconds headerTimeout) {
    return net::NewTransport(withDNSFallback({.ConnectTimeout = 10s,
                                              .HandshakeTimeout = 10s,
                                              .KeepAlive = 15s,
                                              .DeadAfter = 30s,
                                              .IdleTimeout = 30s,
                                              .HeaderTimeout = headerTimeout},
                                             systemAndPublicResolvers()));
}

base::Result<std::unique_ptr<net::Response>> RecoveringTransport::RoundTrip(base::Context& ctx,
                                                                            const net::ClientRequest& request) {
    auto response = pool->RoundTrip(ctx, request);
    if (!response) {
        afterFailure(*pool, ctx, hostOf(request), response.error());
        return response;
    }
    constexpr int switchingProtocols = 101;
    if ((*response)->Status == switchingProtocols) return response;
    return std::make_unique<watchedBody>(*std::move(response), pool, hostOf(request));
}

std::shared_ptr<RecoveringTransport> Wrap(std::shared_ptr<Pool> pool) {
    return std::make_shared<RecoveringTransport>(std::move(pool));
}

void InstallDNSFallback() {
    net::SetDefaultTransportOptions(
        withDNSFallback({.ConnectTimeout = 30s, .KeepAlive = 30s}, systemAndPublicResolvers()));
}

}  // namespace freshconn

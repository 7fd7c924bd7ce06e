#include "desktop/ui/engine/engine.h"

#include <stdexcept>

#include "base/log.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/gateway_token.h"
#include "net/conventions.h"
#include "sdk/client.h"

namespace ui {
namespace {

namespace log = base::log;
using namespace std::chrono_literals;

net::ClientRequest requestTo(const net::Url& target, const net::Request& request) {
    auto url = target.Join(request.Path);
    url.Query = request.Query;
    net::ClientRequest passed{request.Method, url.Text(), net::WithoutHopByHop(request.Headers), request.Body};
    for (const auto* name : {"Host", "Content-Length", "Origin", "Cookie"}) passed.Headers.Remove(name);
    if (const auto client = net::SplitHostPort(request.Client)) {
        const std::string before(request.Headers.Get("X-Forwarded-For"));
        passed.Headers.Set("X-Forwarded-For", before.empty() ? client->Host : before + ", " + client->Host);
    }
    config::AddGatewayToken(passed);
    return passed;
}

base::Result<> pass(const net::Url& target, Call& call) {
    const net::Client http{.Redirects = net::Redirects::Refuse};
    const auto answer = TRY(http.Do(call.Ctx, requestTo(target, call.Request)));
    auto piece = TRY(answer->Read(call.Ctx));
    call.Writer.Headers() = net::WithoutHopByHop(answer->Headers);
    call.Writer.Status(answer->Status);
    while (!piece.empty()) {
        call.Writer.Write(piece);
        TRY(call.Writer.Flush());
        piece = TRY(answer->Read(call.Ctx));
    }
    return {};
}

}  // namespace

base::Result<> WaitForServer(base::Context& ctx, std::chrono::milliseconds limit) {
    base::Context limited(ctx, limit);
    while (!limited.Cancelled()) {
        if (sdk::Client{.Base = config::ConnectableHost()}.Version(limited)) {
            log::Debug("kovowenlo server is ready");
            return {};
        }
        (void)limited.Sleep(10ms);  // the loop sees its end
    }
    TRY(ctx.Check());
    return ErrEngineNotReady;
}

base::Result<net::Url> EngineProxy::findTarget(base::Context& ctx) {
    if (std::lock_guard lock(mutex); target) return *target;
    if (!WaitForServer(ctx, options.Wait)) {
        TRY(ctx.Check());
        log::Warn("kovowenlo server not ready, retrying", {{"attempt", 2}});
        TRY(ctx.Sleep(options.Pause));
        TRY(WaitForServer(ctx, options.Wait));
    }
    std::lock_guard lock(mutex);
    if (!target) {
        target = config::ConnectableHost();
        log::Info("configuring kovowenlo proxy", {{"target", target->Text()}});
    }
    return *target;
}

base::Result<> EngineProxy::Forward(Call& call) {
    const auto engine = findTarget(call.Ctx);
    if (!engine) {
        TRY(call.Ctx.Check());
        log::Error("kovowenlo server not ready after retries", {{"error", engine.error()}});
        return PlainRefusal(503, "Kovo Wenlo server is not ready");
    }
    const auto& request = call.Request;
    log::Debug("proxying request",
               {{"method", request.Method}, {"path", request.Path}, {"target", engine->Host}});
    const auto passed = pass(*engine, call);
    if (passed || call.Ctx.Cancelled()) return passed;
    log::Error("proxy error", {{"error", passed.error()}, {"path", request.Path}, {"target", engine->Text()}});
    // The server then breaks the connection: half an answer must not end like a whole one.
    if (call.Writer.Flushed()) throw std::runtime_error(passed.error().Text());
    return PlainRefusal(502, "proxy error: " + passed.error().Text());
}

}  // namespace ui

/*
 * Passes a request to the cloud and streams the answer back. The refusal for a disabled cloud
 * comes first; then address, headers and body are put together, signed and sent, and the answer's
 * pieces are written as they are read. One filter serves both directions and differs only in the
 * headers it leaves out. Failures before the answer begins become 403, 401 or 502; later ones can
 * only be logged.
 */
#include "orchestrator/cloud/proxy.h"

#include <fmt/format.h>

#include <set>

#include "base/log.h"
#include "base/text.h"
#include "config/gateway_token.h"
#include "config/version.h"
#include "internal/cloudgate/cloudgate.h"
#include "net/conventions.h"
#include "net/url.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/signin.h"

namespace orchestrator {
namespace {

template <typename Skipped>
void copyHeaders(net::Headers& to, const net::Headers& from, Skipped skipped) {
    // Names already copied, in lower case. The first header of a name replaces what `to` held and
    // later ones are added, so two `Set-Cookie` headers both arrive.
    std::set<std::string> copied;
    for (auto& [name, value] : net::WithoutHopByHop(from)) {
        auto lower = text::Lower(name);
        // The length is left to the sender, since the body handed on need not be the one that came
        // in.
        if (lower == "content-length" || skipped(lower)) continue;
        if (copied.insert(lower).second) to.Remove(name);
        to.Add(name, value);
    }
}

}  // namespace

void copyProxyRequestHeaders(net::Headers& to, const net::Headers& from) {
    copyHeaders(to, from, [](const std::string& name) {
        // Without Accept-Encoding the client asks for what it can decode by itself. What Expect asked for has
        // happened: handed on, it would hold a large body back for a second.
        return name == "host" || name == "accept-encoding" || name == "expect" ||
               text::EqualFold(name, config::GatewayTokenHeader);
    });
}
void copyProxyResponseHeaders(net::Headers& to, const net::Headers& from) {
    copyHeaders(to, from, [](const std::string&) { return false; });
}

void writeCloudUnauthorized(net::ResponseWriter& writer) {
    std::map<std::string, std::string> answer{{"error", "unauthorized"}};
    // Without a key there is no address, and the 401 goes out with the error alone.
    if (auto address = signinURL()) answer["signin_url"] = *address;
    answerJson(writer, 401, answer);
}

void proxyCloudRequestWithPath(const cloudAccess& cloud, net::Request& request, net::ResponseWriter& writer,
                               std::string_view body, std::string_view path, std::string_view reason) {
    if (cloudgate::Status().Blocked)
        return answerError(writer, 403,
                           fmt::format("Kovo Wenlo cloud is disabled{}{}", reason.empty() ? "" : ": ", reason));

    net::ClientRequest outgoing{.Method = request.Method, .Url = cloud.baseURL, .Body = std::string(body)};
    outgoing.Url.append(path);
    if (!request.Query.empty()) outgoing.Url.append("?").append(request.Query);
    copyProxyRequestHeaders(outgoing.Headers, request.Headers);
    if (auto version = text::Trim(config::Version()); !version.empty())
        outgoing.Headers.Set("X-KovoWenlo-Client-Version", version);
    if (!body.empty() && !outgoing.Headers.Has("Content-Type"))
        outgoing.Headers.Set("Content-Type", "application/json");
    // Signing comes last because it may rewrite the URL, and its signature covers the path and
    // query; a later change would no longer match.
    if (auto signing = signCloudProxyRequest(request.Ctx, cloud, outgoing); !signing) {
        base::log::Warn("cloud proxy signing failed", {{"error", signing.error()}});
        return writeCloudUnauthorized(writer);
    }
    auto answer = cloud.client.Do(request.Ctx, std::move(outgoing));
    if (!answer) return answerError(writer, 502, answer.error().Text());

    copyProxyResponseHeaders(writer.Headers(), (*answer)->Headers);
    writer.Status((*answer)->Status);
    auto copy = [&]() -> base::Result<> {
        for (;;) {
            auto piece = TRY((*answer)->Read(request.Ctx));
            if (piece.empty()) return {};
            writer.Write(piece);
            // Each piece is flushed at once, so that a streamed answer is not held back until it
            // ends.
            TRY(writer.Flush());
        }
    };
    auto copied = copy();
    if (copied) return;
    // Both must hold: a client that went away is ordinary and logged at debug level, while an
    // error of another kind stays a warning even if the context has been cancelled as well.
    if (request.Ctx.Cancelled() && copied.error().Is(base::ErrCancelled))
        return base::log::Debug("cloud proxy response stream closed by client",
                                {{"path", request.Path}, {"status", (*answer)->Status}});
    auto cause = request.Ctx.Cause();
    base::log::Warn("cloud proxy response copy failed", {{"path", request.Path},
                                                         {"upstream_path", path},
                                                         {"status", (*answer)->Status},
                                                         {"request_context_canceled", cause.has_value()},
                                                         {"request_context_err", cause ? cause->Text() : ""},
                                                         {"error", copied.error()}});
}

}  // namespace orchestrator

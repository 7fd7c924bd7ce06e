/*
 * Builds layers around a request handler: each takes the next handler and returns one that answers
 * by itself or passes the request on, and some look at the result afterwards. Between them they
 * check the gateway token, the host and the required version, and record the access log, API usage
 * and failed model calls. They act on the same request and writer, so a header that one removes is
 * gone for those further in.
 */
#include "orchestrator/gateway.h"

#include <fmt/format.h>
#include <ifaddrs.h>
#include <netdb.h>
#include <unistd.h>

#include <chrono>

#include "base/process/console.h"
#include "base/random.h"
#include "base/text.h"
#include "base/time.h"
#include "config/gateway_token.h"
#include "config/services.h"
#include "config/version.h"
#include "internal/wenloconfig/wenloconfig.h"
#include "net/url.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/live_stats.h"
#include "orchestrator/relay/attempt.h"
#include "orchestrator/server.h"
#include "platform/system.h"
#include "telemetry/reporter.h"

namespace orchestrator {
namespace {

// What a person sees who only wants to know whether the engine runs.
bool gatewayTokenExempt(const net::Request& request) {
    return (request.Method == "GET" || request.Method == "HEAD") &&
           (request.Path == "/" || request.Path == "/api/version");
}

// One of this machine's own addresses.
bool isLocalIP(const net::IpAddress& address) {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return false;
    // Frees the list on every way out of the loop.
    std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
    for (auto* at = list; at; at = at->ifa_next) {
        if (!at->ifa_addr) continue;
        auto family = at->ifa_addr->sa_family;
        if (family != AF_INET && family != AF_INET6) continue;
        char text[NI_MAXHOST];
        auto size = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
        if (getnameinfo(at->ifa_addr, static_cast<socklen_t>(size), text, sizeof text, nullptr, 0,
                        NI_NUMERICHOST))
            continue;
        // A link-local address may be printed with its zone, as in `fe80::1%eth0`, which has to go
        // before parsing.
        auto own = net::IpAddress::Parse(text::Split(text, "%").front());
        if (own && own->Text() == address.Text()) return true;
    }
    return false;
}

std::string withoutPort(std::string_view host) {
    // `localhost:8080` gives `localhost`; `[::1]` has no port to split off and only loses its
    // brackets.
    if (auto parts = net::SplitHostPort(host)) return parts->Host;
    return std::string(text::TrimAny(host, "[]"));
}

std::string_view failureKind(const net::Request& request, int status) {
    // Cancellation outranks the status. A status below 400 at the end means that an answer began
    // well but was never completed.
    if (request.Ctx.Cancelled()) return "canceled";
    if (status >= 500) return "server_error";
    if (status >= 400) return "client_error";
    return "interrupted";
}

}  // namespace

net::Layer privateGateway(std::string token) {
    return [token = std::move(token)](net::Handler next) -> net::Handler {
        return [token, next = std::move(next)](net::Request& request, net::ResponseWriter& writer) {
            std::string presented(request.Headers.Get(config::GatewayTokenHeader));
            request.Headers.Remove(config::GatewayTokenHeader);  // nobody behind this needs to know it
            // Browsers send `Origin`; such a request is refused even with the right token, on an
            // exempt path or when no token is set.
            if (!request.Headers.Get("Origin").empty()) return writePrivateGatewayError(writer, 403);
            // An empty token switches the check off. The comparison is meant to take the same time
            // wherever the two differ.
            if (token.empty() || gatewayTokenExempt(request) || base::ConstantTimeEqual(presented, token))
                return next(request, writer);
            // By this a client tells the refusal from the 401 that asks the person to sign in.
            writer.Headers().Set("WWW-Authenticate", config::GatewayTokenHeader);
            writePrivateGatewayError(writer, 401);
        };
    };
}

void writePrivateGatewayError(net::ResponseWriter& writer, int status) {
    answerError(
        writer, status,
        fmt::format("This is Kovo Wenlo's private gateway, not an API. To call Orvanta models from your own "
                    "code, use {} with an API key.",
                    config::PublicApiUrl));
    writer.Write("\n");
}

net::Layer accessLog() {
    return [](net::Handler next) -> net::Handler {
        return [next = std::move(next)](net::Request& request, net::ResponseWriter& writer) {
            // A steady clock, so that setting the system time cannot distort the latency.
            auto started = std::chrono::steady_clock::now();
            auto print = [&](int status) {
                auto latency = std::chrono::steady_clock::now() - started;
                auto line = fmt::format("{} | {} | {:>12} | {:>21} | {:<7} {}\n",
                                        base::Time::Now().Local().Format("%Y/%m/%d - %H:%M:%S"), status,
                                        base::DurationText(latency), request.Client, request.Method,
                                        text::Quote(request.Path));
                (void)base::Print(STDOUT_FILENO, line);  // on a full disk the line is lost, not the answer
            };
            try {
                next(request, writer);
            } catch (...) {
                // The writer's status need not tell of the exception, so 500 is logged whatever it
                // says.
                print(500);
                throw;  // the server answers, or breaks off an answer that has begun
            }
            print(writer.Status());
        };
    };
}

net::Layer allowedHostsMiddleware(std::string listening) {
    auto parts = net::SplitHostPort(listening);
    auto address = parts ? net::IpAddress::Parse(parts->Host) : std::nullopt;
    bool applies = !listening.empty() && (!address || address->IsLoopback());
    return [applies](net::Handler next) -> net::Handler {
        if (!applies) return next;
        return [next = std::move(next)](net::Request& request, net::ResponseWriter& writer) {
            auto host = withoutPort(request.Headers.Get("Host"));
            // An IP address passes if it belongs to this machine or a private network; `isLocalIP`
            // comes last as it has to list the interfaces. Other addresses go on to the name
            // check.
            if (auto ip = net::IpAddress::Parse(host);
                ip && (ip->IsLoopback() || ip->IsPrivate() || ip->IsUnspecified() || isLocalIP(*ip)))
                return next(request, writer);
            if (!allowedHost(host)) return writer.Status(403);
            // Answered here for hosts admitted by name; requests to an admitted IP address have
            // gone on to `next` already.
            if (request.Method == "OPTIONS") return writer.Status(204);
            next(request, writer);
        };
    };
}

bool allowedHost(std::string_view host) {
    auto name = text::Lower(host);
    // An empty host passes. Case is ignored, and the suffixes below need their dot: `box.local`
    // ends in one, `mylocal` does not.
    if (name.empty() || name == "localhost") return true;
    if (name == text::Lower(platform::HostName())) return true;
    return name.ends_with(".localhost") || name.ends_with(".local") || name.ends_with(".internal");
}

net::Layer apiUsageMiddleware(telemetry::Reporter& reporter) {
    return [&reporter](net::Handler next) -> net::Handler {
        return [&reporter, next = std::move(next)](net::Request& request, net::ResponseWriter& writer) {
            next(request, writer);
            // Counted by route pattern and after the handler, when the status is known; if the
            // handler throws, nothing is recorded.
            reporter.RecordAPIUsage(request.Pattern.empty() ? "unmatched" : request.Pattern, 1,
                                    writer.Status() >= 400 ? 1 : 0);
        };
    };
}

net::Layer inferenceOutcomeMiddleware(Server& server) {
    return [&server](net::Handler next) -> net::Handler {
        return [&server, next = std::move(next)](net::Request& request, net::ResponseWriter& writer) {
            next(request, writer);
            auto attempt = attemptOf(request);
            // Without an attempt there is no model call to count, and a completed one is no
            // failure. What is left counts as failed, even with status 200.
            if (!attempt || attempt->completed) return;
            server.LiveStats.RecordFailure(attempt->model, "", attempt->source);
            server.RecordRequestFailure(request, *attempt, failureKind(request, writer.Status()));
        };
    };
}

net::Layer updateRequiredMiddleware(wenloconfig::Cache& document) {
    return [&document](net::Handler next) -> net::Handler {
        return [&document, next = std::move(next)](net::Request& request, net::ResponseWriter& writer) {
            // Asked anew for each request, so the outcome can change while the engine runs.
            auto required = document.Get().Required(config::Version());
            if (!required) return next(request, writer);
            answerJson(writer, 426,
                       json::Value{
                           {"error",
                            required->Message + " Run `kovowenlo update`, or update from the Kovo Wenlo app."},
                           {"updateRequired", true},
                           {"minimumVersion", required->MinimumVersion},
                       });
        };
    };
}

}  // namespace orchestrator

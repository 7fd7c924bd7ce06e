#include "desktop/ui/http/guards.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "base/thrown.h"
#include "config/environment.h"
#include "config/version.h"
#include "net/conventions.h"
#include "net/url.h"

namespace ui {
namespace {

namespace log = base::log;

constexpr config::Bool corsEnabled{"KOVOWENLO_CORS"};

// Cookies ignore ports: another program's page on this machine may have left a "token" of its own beside ours.
bool carriesToken(const net::Headers& headers, std::string_view token) {
    if (token.empty()) return false;
    for (const auto& [name, cookies] : headers) {
        if (!text::EqualFold(name, "Cookie")) continue;
        for (const auto cookie : text::Split(cookies, ";")) {
            const auto parts = text::Cut(text::Trim(cookie), "=");
            if (parts && parts->first == "token" && base::ConstantTimeEqual(parts->second, token)) return true;
        }
    }
    return false;
}

bool isFromAnotherSite(const net::Headers& headers) {
    return headers.Has("Origin") &&
           !text::EqualFold(headers.Get("Origin"), fmt::format("http://{}", headers.Get("Host")));
}

// As cookies ignore ports, the cookie alone proves too little: the browser adds it to that page's requests too.
bool actsForAnotherSite(const net::Request& request, Guard guard) {
    static constexpr std::string_view reading[] = {"GET", "HEAD", "OPTIONS"};
    if (guard != Guard::Socket && text::IsOneOf(request.Method, reading)) return false;
    return isFromAnotherSite(request.Headers);
}

bool isUnderOwnName(const net::Headers& headers) {
    const auto address = net::Url::Parse(fmt::format("http://{}", headers.Get("Host")));
    return address && net::IsLoopbackHost(address->HostName());
}

// Developer mode asks for no token, so only this keeps any site that the developer visits from running the
// agent.
base::Result<base::Hold> admitDeveloper(const net::Request& request, Guard guard) {
    static constexpr std::string_view pages[] = {"http://localhost:5173", "http://127.0.0.1:5173"};
    if (guard == Guard::Socket && actsForAnotherSite(request, guard) &&
        !text::IsOneOf(request.Headers.Get("Origin"), pages))
        return Refusal(403, "Requests from another origin are refused");
    return base::Hold();
}

// What is held while the request goes on, or its refusal.
base::Result<base::Hold> admit(net::Request& request, Guard guard, const GuardOptions& options) {
    if (guard != Guard::Pairing && !isUnderOwnName(request.Headers)) {
        if (guard == Guard::Socket)
            if (auto device = options.AdmitDevice(request)) return *std::move(device);
        return Refusal(403, "This address is not Kovo Wenlo's own");
    }
    if (options.Dev) return admitDeveloper(request, guard);
    const bool known =
        guard == Guard::None || guard == Guard::Pairing || carriesToken(request.Headers, options.Token);
    if (known && !actsForAnotherSite(request, guard)) return base::Hold();
    if (guard == Guard::Socket)
        if (auto device = options.AdmitDevice(request)) return *std::move(device);
    return Refusal(403, known ? "Requests from another origin are refused" : "Token is required");
}

void allowOtherOrigins(net::Headers& headers) {
    headers.Set("Access-Control-Allow-Origin", "*");
    headers.Set("Access-Control-Allow-Methods", "GET, POST, PUT, PATCH, DELETE, OPTIONS");
    headers.Set("Access-Control-Allow-Headers",
                "Content-Type, Authorization, User-Agent, Accept, X-Requested-With");
    headers.Set("Access-Control-Allow-Credentials", "true");
}

void handleError(Call& call, const base::Error& error) {
    if (call.Writer.Flushed()) return;
    const auto* refused = error.As<Refused>();
    // Answering never fails.
    if (refused && refused->Plain) {
        call.Writer.Headers().Set("X-Content-Type-Options", "nosniff");
        (void)call.AnswerBytes("text/plain; charset=utf-8", error.Text() + '\n', refused->Status);
    } else {
        (void)call.Answer(ErrorResponse{error.Text()}, refused ? refused->Status : 500);
    }
}

// Runs the handler and answers its error. Gives the error that is the server's own fault, for the log.
base::Result<> run(const Handler& handler, Call& call) {
    const auto done = handler(call);
    if (done) return {};
    const bool refused = done.error().As<Refused>();
    if (!refused && call.Ctx.Cancelled()) {
        // Nobody may be listening; but a client that has only closed its sending half must not read 200.
        if (!call.Writer.Flushed()) call.Writer.Status(499);
        return {};
    }
    handleError(call, done.error());
    return refused ? base::Result<>() : done;
}

int requestLogLevel(int status) {
    return status >= 500 ? log::LevelWarn : status >= 400 ? log::LevelInfo : log::LevelDebug;
}

void routeMiddleware(const Handler& handler, Call& call) {
    using namespace std::chrono;
    const auto began = steady_clock::now();
    const auto id = std::to_string(duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count());
    auto& headers = call.Writer.Headers();
    headers.Set("X-Frame-Options", "DENY");
    headers.Set("X-Version", config::Version());
    headers.Set("X-Request-ID", id);

    const auto record = [&](int level, auto... first) {
        log::Write(level, "site.serveHTTP",
                   {first...,
                    {"http.method", call.Request.Method},
                    {"http.path", call.Request.Path},
                    {"http.pattern", call.Request.Pattern},
                    {"http.status", call.Writer.Status()},
                    {"http.d", base::DurationText(steady_clock::now() - began)},
                    {"request_id", id},
                    {"version", config::Version()}});
    };
    try {
        if (const auto done = run(handler, call))
            record(requestLogLevel(call.Writer.Status()));
        else
            record(log::LevelError, log::Attribute("error", done.error()));
    } catch (...) {
        handleError(call, base::Error("internal server error"));
        headers.Set("Connection", "close");
        record(log::LevelError, log::Attribute("panic", base::ThrownText()));
        if (call.Writer.Flushed()) throw;  // so that the answer visibly lacks its end
    }
}

void serve(const Route& route, Call& call, const GuardOptions& options) {
    if (route.Guard == Guard::Window && corsEnabled()) {
        allowOtherOrigins(call.Writer.Headers());
        if (call.Request.Method == "OPTIONS") return;
    }
    const auto admitted = admit(call.Request, route.Guard, options);
    if (!admitted) return handleError(call, admitted.error());
    if (route.Guard == Guard::Window) return routeMiddleware(route.Handler, call);
    if (const auto done = run(route.Handler, call); !done)
        log::Error("request failed", {{"error", done.error()}, {"http.pattern", call.Request.Pattern}});
}

}  // namespace

bool IsFromWindow(const net::Headers& headers, const GuardOptions& options) {
    return options.Dev || (carriesToken(headers, options.Token) && !isFromAnotherSite(headers));
}

net::Handler Guarded(std::vector<Route> routes, GuardOptions options) {
    auto route = [routes = std::move(routes), options](net::Request& request, net::ResponseWriter& writer) {
        auto match = FindRoute(routes, request.Method, request.Path);
        Call call{request.Ctx, request, writer, std::move(match.PathValue)};
        if (!match.Route) {
            writer.Headers().Set("Allow", "DELETE, GET, HEAD, OPTIONS, PATCH, POST, PUT");
            return handleError(call, PlainRefusal(405, "Method Not Allowed"));
        }
        request.Pattern = fmt::format("{} {}", match.Route->Method, match.Route->Path);
        serve(*match.Route, call, options);
    };
    return UpdateGate(options.UpdateRequired, std::move(route));
}

}  // namespace ui

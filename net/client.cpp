/*
 * Carries a request through a Transport and follows redirects as the caller's rule allows, until
 * an answer comes that is none. Each redirect rewrites the same request for the next round, so
 * headers dropped on leaving an origin stay dropped even if a later redirect leads back. A Timeout
 * is turned into one deadline at the start, which holds for all rounds and, through a wrapper
 * around the answer, for reading the body. Clients without a Transport of their own share a
 * default one, kept behind a mutex and made on first use.
 */
#include "net/client.h"

#include <algorithm>
#include <mutex>

#include "base/text.h"
#include "net/conventions.h"
#include "net/url.h"

namespace net {
namespace {

constexpr int maxRedirects = 10;

// An answer whose reading ends with the whole exchange's time.
class timedResponse : public Response {
public:
    timedResponse(std::unique_ptr<Response> inner, base::Context::Clock::time_point deadline)
        : inner(std::move(inner)), deadline(deadline) {
        // `this->` is needed: the parameter of the same name has been moved from and is null by
        // now.
        Status = this->inner->Status;
        Headers = std::move(this->inner->Headers);
    }
    base::Result<std::string_view> Read(base::Context& ctx) override {
        base::Context limited(ctx, deadline);
        return inner->Read(limited);
    }

private:
    const std::unique_ptr<Response> inner;
    const base::Context::Clock::time_point deadline;
};

bool sameOrigin(const Url& a, const Url& b) {
    auto port = [](const Url& url) {
        return url.Port().empty() ? (url.Scheme == "https" ? "443" : "80") : url.Port();
    };
    return a.Scheme == b.Scheme && text::EqualFold(a.HostName(), b.HostName()) && port(a) == port(b);
}

// Any other header may say who asks: there is no list of all that do.
bool mayGoAnywhere(std::string_view name) {
    static constexpr std::string_view harmless[] = {"Accept",        "Accept-Encoding",   "Accept-Language",
                                                    "Cache-Control", "Content-Encoding",  "Content-Language",
                                                    "Content-Type",  "If-Modified-Since", "If-None-Match",
                                                    "Range",         "User-Agent"};
    return std::ranges::any_of(harmless, [&](auto known) { return text::EqualFold(known, name); });
}

// Turns `request`, which was answered by a redirect, into the one that follows it.
base::Result<> redirect(ClientRequest& request, int status, std::string_view location, Redirects rule) {
    const auto from = TRY(Url::Parse(request.Url));
    // A relative location such as "/login" is taken from the current address and so stays within
    // the origin.
    const auto to = TRY(from.Resolve(location), from.Host + " redirects to");
    if (to.Scheme != "http" && to.Scheme != "https")
        return base::Error(from.Host + " redirects to something that is no web address");
    if (!sameOrigin(from, to)) {
        if (rule == Redirects::SameHost)
            return base::Error(from.Host + " redirects to " + to.Scheme + "://" + to.Host +
                               ", where this request must not go");
        net::Headers kept;
        for (const auto& [name, value] : request.Headers)
            if (mayGoAnywhere(name)) kept.Add(name, value);
        request.Headers = std::move(kept);
    }
    // A 303 turns everything but HEAD into GET, a 301 or 302 only POST. A PUT answered with 302 is
    // sent again as PUT with its body, and 307 and 308 leave every method as it is.
    const bool becomesGet = status == 303 ? request.Method != "HEAD" : status < 303 && request.Method == "POST";
    if (becomesGet) {
        request.Method = "GET";
        request.Body.clear();
        // These describe the body that was just dropped.
        for (auto name : {"Content-Type", "Content-Encoding", "Content-Language"}) request.Headers.Remove(name);
    }
    request.Url = to.Text();
    return {};
}

struct {
    std::mutex Mutex;
    TransportOptions Options;
    std::shared_ptr<Transport> Current;  // made when somebody first asks: it loads the whole encryption library
    bool Replaced = false;
} standard;

}  // namespace

base::Result<std::string> ReadAll(base::Context& ctx, Response& response, std::size_t limit, bool* whole) {
    std::string text;
    if (whole) *whole = true;
    while (true) {
        const auto piece = TRY(response.Read(ctx));
        if (piece.empty()) return text;
        // Can't wrap around, as `text` never grows beyond `limit`. With a limit of 10 and two
        // pieces of 6 bytes, the second has room for 4, and the rest makes the answer incomplete.
        // A body of exactly `limit` bytes still counts as whole, since only the empty piece after
        // it ends the loop.
        const auto room = limit - text.size();
        text += piece.substr(0, room);
        if (piece.size() > room) {
            if (whole) *whole = false;
            return text;
        }
    }
}

std::shared_ptr<Transport> DefaultTransport() {
    std::lock_guard lock(standard.Mutex);
    // Made under the lock, so that two threads asking first get the same one.
    if (!standard.Current) standard.Current = NewTransport(standard.Options);
    return standard.Current;
}

void SetDefaultTransport(std::shared_ptr<Transport> transport) {
    std::lock_guard lock(standard.Mutex);
    standard.Options = {};
    standard.Replaced = transport != nullptr;
    // The old transport goes into the parameter, which outlives the lock, so its end does not hold
    // up others. After a null, the next DefaultTransport call makes a new one from the options
    // reset above.
    standard.Current.swap(transport);
}

void SetDefaultTransportOptions(TransportOptions options) {
    std::shared_ptr<Transport> before;  // closes its connections when the lock is gone
    std::lock_guard lock(standard.Mutex);
    if (standard.Replaced) return;
    standard.Options = std::move(options);
    // Leaves Current empty, so the new options take effect when the transport is next asked for.
    // Exchanges under way keep the old one by their own pointer.
    standard.Current.swap(before);
}

base::Result<std::unique_ptr<Response>> Client::Do(base::Context& ctx, ClientRequest request) const {
    // A pointer of our own keeps the transport alive through all rounds, even if the default is
    // replaced meanwhile.
    const auto transport = Transport ? Transport : DefaultTransport();
    const auto deadline =
        Timeout.count() ? base::Context::Clock::now() + Timeout : base::Context::Clock::time_point::max();
    base::Context limited(ctx, deadline);
    for (int redirects = 0;; redirects++) {
        auto response = TRY(transport->RoundTrip(limited, request));
        const auto location = response->Headers.Get("Location");
        // A redirect without a Location can't be followed, so it is handed over as the answer.
        if (Redirects == Redirects::Refuse || !IsRedirect(response->Status) || location.empty()) {
            if (!Timeout.count()) return response;
            return std::make_unique<timedResponse>(std::move(response), deadline);
        }
        // Ten redirects are followed, which makes eleven requests at most; an eleventh redirect is
        // the error.
        if (redirects == maxRedirects)
            return base::Error("stopped after " + std::to_string(maxRedirects) + " redirects");
        TRY(redirect(request, response->Status, location, Redirects));
    }
}

}  // namespace net

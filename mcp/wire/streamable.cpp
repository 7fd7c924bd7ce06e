#include <fmt/format.h>

#include <mutex>

#include "base/linked_context.h"
#include "base/queue.h"
#include "base/text.h"
#include "base/threads.h"
#include "internal/freshconn/freshconn.h"
#include "mcp/wire/endpoint.h"
#include "mcp/wire/events.h"
#include "mcp/wire/handshake.h"
#include "mcp/wire/http.h"
#include "mcp/wire/message.h"

namespace mcp {
namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;

constexpr auto sessionHeader = "Mcp-Session-Id";
constexpr auto versionHeader = "MCP-Protocol-Version";
constexpr auto timeToSayGoodbye = 2s;
// The standing stream. Some servers don't answer there before they have something to say.
constexpr auto timeToOpen = 500ms;
// Streams that owe us nothing any more. A server should end them, and some never do.
constexpr auto timeToLinger = 60s;
constexpr std::size_t mostLingering = 16;
constexpr std::chrono::milliseconds shortestPause = 1s,
                                    longestPause = 60s;  // before the standing stream is reopened

// The id of a request; none for a message that is not answered.
std::optional<json::Raw> awaitedBy(std::string_view sent) {
    const auto message = DecodeMessage(sent);
    if (!message || !message->IsRequest()) return std::nullopt;
    return message->Id;
}

bool answers(std::string_view received, const json::Raw& id) {
    const auto message = DecodeMessage(received);
    return message && message->IsAnswer() && message->Id == id;
}

class streamableTransport : public Transport {
public:
    streamableTransport(std::string endpoint, net::Headers headers)
        : endpoint(std::move(endpoint)), headers(std::move(headers)) {}
    ~streamableTransport() override { streamableTransport::Close(); }

    base::Result<> Send(base::Context& ctx, std::string_view message) override {
        // A lost session is told before the closing that follows it: only then is the call known not to have
        // run.
        auto session = TRY(sessionHeaders());
        TRY(life.Check());
        base::LinkedContext work(ctx, life);
        auto response = TRY(post(work, std::move(session), message));
        if (response->Status == 202 || response->Status == 204) return {};
        if (response->Headers.Get("Content-Type").contains("text/event-stream"))
            return takeStream(work, std::move(response), awaitedBy(message));
        return takeBody(work, *response, awaitedBy(message));
    }

    base::Result<std::string> Receive(base::Context& ctx) override {
        TRY(life.Check());
        base::LinkedContext work(ctx, life);
        return inbound.Pop(work);
    }

    void AgreeOn(std::string_view agreed) override {
        std::lock_guard lock(mutex);
        version = agreed;
    }

    // The first call waits until the stream stands, for what the server asks the person before that is lost.
    void Listen() override {
        const auto started = lingering.Start([this] {
            auto pause = shortestPause;
            for (auto begun = Clock::now(); hear(); begun = Clock::now()) {
                pause = Clock::now() - begun > longestPause ? shortestPause : std::min(2 * pause, longestPause);
                if (!life.Sleep(pause)) return;
            }
        });
        base::Context limited(life, timeToOpen);
        if (started) (void)standing.Pop(limited);
    }

    void Close() override {
        std::call_once(closed, [&] {
            life.Cancel(ErrTransportClosed);
            endSession();
            lingering.Join();
            client.Transport->CloseIdleConnections();
        });
    }

private:
    // Fails when the session is lost.
    base::Result<net::Headers> sessionHeaders() {
        std::lock_guard lock(mutex);
        if (sessionLost) return SessionExpired();
        auto all = headers;
        all.Set(versionHeader, version);
        if (!sessionID.empty()) all.Set(sessionHeader, sessionID);
        return all;
    }

    void learnSession(const net::Response& response) {
        std::lock_guard lock(mutex);
        if (const auto given = response.Headers.Get(sessionHeader); !given.empty()) sessionID = given;
        if (response.Status == 404 && !sessionID.empty()) {
            sessionLost = true;
            sessionID.clear();
        }
    }

    void endSession() {
        const auto all = sessionHeaders();
        if (!all || !all->Has(sessionHeader)) return;
        base::Context root;
        base::Context limited(root, timeToSayGoodbye);
        // A courtesy: the server forgets the session by itself, too.
        (void)DoWithinOrigin(limited, client, {.Method = "DELETE", .Url = endpoint, .Headers = *all});
    }

    base::Result<std::unique_ptr<net::Response>> post(base::Context& ctx, net::Headers session,
                                                      std::string_view message) {
        net::ClientRequest request{.Method = "POST", .Url = endpoint, .Body = std::string(message)};
        request.Headers = std::move(session);
        request.Headers.Set("Content-Type", "application/json");
        request.Headers.Set("Accept", "application/json, text/event-stream");
        const bool inSession = request.Headers.Has(sessionHeader);
        auto response = TRY(DoWithinOrigin(ctx, client, std::move(request)), "mcp: posting to " + endpoint);
        learnSession(*response);
        if (response->Status == 404 && inSession) return SessionExpired();  // else the address is wrong
        if (response->Status < 400) return response;
        auto refused = StatusFailure(ctx, endpoint, *response);
        // After a restart some say it so. Only the words tell it from a request that they can't read.
        if (response->Status != 400 || !inSession || !text::Lower(refused.Text()).contains("session"))
            return refused;
        std::lock_guard lock(mutex);
        sessionLost = true;
        sessionID.clear();
        return SessionExpired();
    }

    // What the server says by itself, such as a question to the person, comes on a stream that stands open.
    // False when it has none, or none any more.
    bool hear() {
        auto session = sessionHeaders();
        if (!session) return false;
        session->Set("Accept", "text/event-stream");
        auto response = DoWithinOrigin(life, client, {.Url = endpoint, .Headers = *std::move(session)});
        standing.TryPush(true);
        if (!response || (*response)->Status >= 500) return true;  // it may be starting again
        if ((*response)->Status != 200 ||
            !(*response)->Headers.Get("Content-Type").contains("text/event-stream"))
            return false;
        Events events(*std::move(response));
        while (auto event = events.Next(life))
            if (!inbound.Push(life, std::move(event->Data))) return false;
        return true;
    }

    base::Result<> takeBody(base::Context& ctx, net::Response& response,
                            const std::optional<json::Raw>& awaited) {
        bool whole = true;
        auto body = TRY(net::ReadAll(ctx, response, LongestMessage, &whole));
        if (!whole) return MessageTooLong();
        if (awaited && !answers(body, *awaited))
            return base::Error(fmt::format("mcp: {} returned {} without an answer: {}", endpoint,
                                           net::StatusLine(response.Status),
                                           text::CutBytes(text::Trim(body), 200)));
        if (text::Trim(body).empty()) return {};
        return inbound.Push(ctx, std::move(body));
    }

    // The sender reads until its answer is there, so that it is the one who learns when none will come.
    base::Result<> takeStream(base::Context& ctx, std::unique_ptr<net::Response> response,
                              std::optional<json::Raw> awaited) {
        auto events = std::make_shared<Events>(std::move(response));
        while (awaited) {
            auto event = events->Next(ctx);
            if (!event) return event.error().Is(ErrEndOfInput) ? Dropped() : event.error();
            if (answers(event->Data, *awaited)) awaited.reset();
            TRY(inbound.Push(ctx, std::move(event->Data)));
        }
        (void)lingering.Start([this, events] { takeRest(*events); });  // else the stream ends here
        return {};
    }

    void takeRest(Events& events) {
        base::Context limited(life, timeToLinger);
        while (auto event = events.Next(limited))
            if (!inbound.Push(limited, std::move(event->Data))) return;
    }

    // Fixed once constructed.
    const std::string endpoint;
    const net::Headers headers;
    const net::Client client{.Transport = freshconn::Wrap(freshconn::NewTransport(0s))};

    base::Context life;
    std::once_flag closed;
    base::Queue<std::string> inbound{16};
    base::Queue<bool> standing{1};  // filled once the server has answered to the standing stream

    // Guarded by mutex.
    std::mutex mutex;
    std::string version{NewestVersion};
    std::string sessionID;
    bool sessionLost = false;

    base::Threads lingering{mostLingering};
};

}  // namespace

base::Result<std::unique_ptr<Transport>> NewStreamableTransport(std::string_view url, net::Headers headers) {
    TRY(ValidateEndpoint(url));
    return std::make_unique<streamableTransport>(std::string(text::Trim(url)), std::move(headers));
}

}  // namespace mcp

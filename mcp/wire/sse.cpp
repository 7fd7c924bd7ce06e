/*
 * Carries messages over HTTP in two halves: a long event stream brings those of the server, and a
 * POST takes each one to it. NewSSETransport opens the stream, whose "endpoint" event says where
 * to post. Receive handles that event and stores the address in postURL, while Send waits for it,
 * so the first Send needs a Receive running on another thread. Close cancels `life`, to which Send
 * and Receive link the caller's context.
 */
#include <fmt/format.h>

#include <mutex>

#include "base/linked_context.h"
#include "base/queue.h"
#include "base/text.h"
#include "internal/freshconn/freshconn.h"
#include "mcp/wire/endpoint.h"
#include "mcp/wire/events.h"
#include "mcp/wire/http.h"

namespace mcp {
namespace {

using namespace std::chrono_literals;

// The longest that one Send waits for the address.
constexpr auto timeToAnnounce = 30s;
constexpr std::size_t mostDiscarded = 1u << 20;

// The stream is read by whoever receives, so nothing can be sent until somebody does.
class sseTransport : public Transport {
public:
    sseTransport(net::Url stream, net::Headers headers, net::Client client,
                 std::unique_ptr<net::Response> response)
        : stream(std::move(stream)),
          headers(std::move(headers)),
          client(std::move(client)),
          events(std::in_place, std::move(response)) {}

    base::Result<> Send(base::Context& ctx, std::string_view message) override {
        // Ends when the caller gives up or when the transport is closed, whichever comes first.
        base::LinkedContext work(ctx, life);
        const auto url = TRY(awaitEndpoint(work));
        net::ClientRequest request{
            .Method = "POST", .Url = url, .Headers = headers, .Body = std::string(message)};
        // Set on the request's own copy; the shared headers stay as they are.
        request.Headers.Set("Content-Type", "application/json");
        const auto response = TRY(DoWithinOrigin(work, client, std::move(request)), "mcp: posting to " + url);
        // A lower status only means that the message was taken. The server's answer to it comes by
        // the stream.
        if (response->Status >= 400) return StatusFailure(work, url, *response);
        (void)net::ReadAll(work, *response, mostDiscarded);  // only so that the connection can be used again
        return {};
    }

    base::Result<std::string> Receive(base::Context& ctx) override {
        base::LinkedContext work(ctx, life);
        // Comes before the look at `events`, so that a cancelled call fails as such and not as the
        // end of input.
        TRY(work.Check());
        if (!events) return ErrEndOfInput;
        auto message = nextMessage(work);
        // A failure of any kind gives up the stream, a cancelled wait included. Later calls then
        // report ErrEndOfInput.
        if (!message) events.reset();
        return message;
    }

    void Close() override {
        life.Cancel(ErrTransportClosed);
        client.Transport->CloseIdleConnections();
    }

private:
    base::Result<std::string> nextMessage(base::Context& ctx) {
        while (true) {
            auto event = TRY(events->Next(ctx));
            // A refused address ends this Receive with an error, and so the stream. Events with
            // other names are passed over.
            if (event.Name == "endpoint") TRY(announce(text::Trim(event.Data)));
            // An event without a name is a "message" by the rules of event streams.
            if (event.Name == "message" || event.Name.empty()) return std::move(event.Data);
        }
    }

    // Our headers would go there: it must be the same server.
    base::Result<> announce(std::string_view address) {
        // The address may be relative: /post is resolved against the URL of the stream.
        const auto url = stream.Resolve(address);
        std::lock_guard lock(mutex);
        // Wakes the waiting senders. They cannot read postURL too early, as they need the mutex,
        // which is held until it is set.
        announced.Close();
        if (url && IsSameOrigin(stream, *url)) {
            postURL = url->Text();
            return {};
        }
        // Kept as well as returned, so that each Send fails with this reason too.
        postURL =
            base::Error(fmt::format("mcp: server announced an endpoint outside its own origin ({})", address));
        return postURL.error();
    }

    base::Result<std::string> awaitEndpoint(base::Context& ctx) {
        base::Context limited(ctx, timeToAnnounce);
        // Nothing is ever pushed, so Pop ends by the closing or by a context. If the caller's own
        // context is over, its error is returned. If only the 30 seconds have passed, postURL
        // still holds its first error, and that is the answer.
        if (!announced.Pop(limited).error().Is(base::ErrClosed)) TRY(ctx.Check());
        std::lock_guard lock(mutex);
        return postURL;
    }

    // Fixed once constructed.
    const net::Url stream;
    const net::Headers headers;
    const net::Client client;

    base::Context life;
    base::Queue<bool> announced{0};  // only ever closed

    // Guarded by mutex.
    std::mutex mutex;
    // Starts as the error that a Send gets when its wait runs out.
    base::Result<std::string> postURL = base::Error("mcp: the server never announced a message endpoint");

    std::optional<Events> events;  // of the thread that receives
};

}  // namespace

base::Result<std::unique_ptr<Transport>> NewSSETransport(base::Context& ctx, std::string_view url,
                                                         net::Headers headers) {
    auto stream = TRY(ValidateEndpoint(url));
    const std::string address(text::Trim(url));
    net::Client client{.Transport = freshconn::Wrap(freshconn::NewTransport(0s))};

    net::ClientRequest request{.Url = address, .Headers = headers};
    // The two headers are for this request alone; the posts get the caller's headers without them.
    request.Headers.Set("Accept", "text/event-stream");
    request.Headers.Set("Cache-Control", "no-cache");
    auto response =
        TRY(DoWithinOrigin(ctx, client, std::move(request)), "mcp: opening the event stream at " + address);
    // Stricter than Send, because another status, even 204, brings no stream to read.
    if (response->Status != 200) return StatusFailure(ctx, address, *response);
    return std::make_unique<sseTransport>(std::move(stream), std::move(headers), std::move(client),
                                          std::move(response));
}

}  // namespace mcp

/*
 * Keeps the list of terminal sessions and serves it over HTTP, with a WebSocket that joins a page
 * to one shell. A connection attaches to a session and detaches again without ending it; a session
 * leaves the list only through the close route or when Terminals goes. The list's mutex is taken
 * before a session's own, which View locks. Methods ending in Locked expect the caller to hold the
 * list's.
 */
#include "desktop/ui/terminals/terminals.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "desktop/ui/http/asked.h"
#include "net/url.h"

namespace ui {
namespace {

// Ended shells count too, until they are closed.
constexpr std::size_t mostSessions = 12;
constexpr std::size_t longestMessage = 32u << 10;
constexpr std::chrono::seconds timeToWrite{10};
constexpr std::size_t usualLines = 120, mostLines = 500;

// Also where the guard lets everybody in: any site that a developer visits could type into their shell.
bool comesFromOurPage(const net::Headers& headers, bool dev) {
    static constexpr std::string_view development[] = {"localhost:5173", "127.0.0.1:5173"};
    // Browsers send Origin with a WebSocket handshake, so a request without one does not come from
    // a page.
    if (!headers.Has("Origin")) return true;
    // Hosts are compared with their ports. An Origin that does not parse yields an empty host,
    // which does not match a Host that is set.
    const auto host = text::Lower(net::Url::Parse(headers.Get("Origin")).value_or(net::Url()).Host);
    return host == text::Lower(headers.Get("Host")) || (dev && text::IsOneOf(host, development));
}

base::Result<> sendOutput(base::Context& ctx, TerminalFeed& feed, net::WebSocket& socket) {
    const auto send = [&](std::string_view output) {
        // Each write has its own ten seconds, so a long session is fine but a viewer that stops
        // reading is given up.
        base::Context limited(ctx, timeToWrite);
        return socket.Write(limited, output, true);
    };
    if (!feed.Replay.empty()) TRY(send(feed.Replay));
    // Empty output is the feed's end. Larger output is cut up: 70,000 bytes go as 32,768, 32,768
    // and 4,464.
    for (auto output = feed.Next(ctx); !output.empty(); output = feed.Next(ctx))
        for (std::size_t at = 0; at < output.size(); at += longestMessage)
            TRY(send(std::string_view(output).substr(at, longestMessage)));
    return {};
}

base::Result<> takeInput(base::Context& ctx, net::WebSocket& socket, TerminalSession& session) {
    while (true) {
        // The only ways out of the loop are a failed read and a failed write to the shell.
        const auto message = TRY(socket.Read(ctx));
        // Binary messages are keystrokes and text ones are JSON commands, so typed text cannot be
        // taken for a command. Text that is no valid resize is ignored.
        if (message.Binary) {
            TRY(session.Type(ctx, message.Data));
        } else if (const auto asked = json::Read<TerminalResize>(message.Data)) {
            if (asked->Type == "resize" && asked->Cols > 0 && asked->Rows > 0)
                session.Resize({asked->Cols, asked->Rows});
        }
    }
}

}  // namespace

Terminals::~Terminals() {
    // Close does not wait, but destroying a session does. One after another, twelve hung shells
    // could take 12 × 500 ms = 6 s.
    for (const auto& each : sessions) each->Close();  // side by side, before each is waited for
}

base::Result<> Terminals::HandleTerminal(Call& call) {
    // Before a shell is started for it.
    if (!comesFromOurPage(call.Request.Headers, dev))
        return PlainRefusal(403, "Requests from another origin are refused");
    if (!call.Request.Headers.Has("Sec-WebSocket-Key"))
        return PlainRefusal(426, "not a request for a WebSocket");
    const auto id = call.TrimmedQuery("id");
    const auto shell = TRY(id.empty() ? createOrAdopt() : get(id));
    const auto socket = TRY(OrRefuse(400, call.Writer.Upgrade({.MaxMessage = longestMessage})));

    base::Context ctx(call.Ctx);
    const auto feed = shell->Attach();
    // However either side ends, the socket is closed and the shell goes on: there is nobody to tell more.
    const std::jthread writer([&] {
        (void)sendOutput(ctx, *feed, *socket);
        // Closing the socket ends the read in takeInput when the output ends first.
        socket->Close();
        ctx.Cancel();
    });
    (void)takeInput(ctx, *socket, *shell);
    // The other direction: the writer may be waiting in Next, and its thread is joined on return,
    // before the socket, the feed and the context it uses go.
    feed->End();
    return {};
}

base::Result<> Terminals::TerminalSessionsRoute(Call& call) {
    TerminalSessionsResponse answer{.Max = mostSessions};
    std::lock_guard lock(mutex);
    for (const auto& each : sessions) answer.Sessions.push_back(each->View());
    return call.Answer(answer);
}

base::Result<> Terminals::TerminalCreateRoute(Call& call) {
    // A missing or unreadable body counts as an empty request: the title then comes from the
    // shell's name.
    const auto asked = call.Body<TerminalRequest>({.Limit = 8192}).value_or(TerminalRequest());
    std::lock_guard lock(mutex);
    return call.Answer(TRY(createLocked(text::Trim(asked.Title), text::Trim(asked.Dir)))->View());
}

base::Result<> Terminals::TerminalCloseRoute(Call& call) {
    std::unique_lock lock(mutex);
    const auto found = findLocked(call.TrimmedQuery("id"));
    // Closing one that is already gone is not an error, merely false.
    if (found == sessions.end()) return call.Answer(TerminalClosedResponse{false});
    // Keeps the session alive past the erase. Its destructor waits for the shell, which must not
    // happen while the list is locked.
    const auto closed = *found;
    sessions.erase(found);
    lock.unlock();
    closed->Close();
    return call.Answer(TerminalClosedResponse{true});
}

base::Result<> Terminals::TerminalContextRoute(Call& call) {
    const auto id = call.TrimmedQuery("id");
    const auto shell = TRY(get(id));
    const auto wanted = text::Parse<std::size_t>(call.Query("lines")).value_or(0);
    // 500 is taken as asked; 501, 0 or something that is no number gives 120.
    const auto lines = shell->RecentOutput(wanted > 0 && wanted <= mostLines ? wanted : usualLines);
    return call.Answer(
        TerminalContextResponse{id, shell->LiveCwd(call.Ctx), text::Join(lines, "\n"), lines.size()});
}

base::Result<Terminals::session> Terminals::get(const std::string& id) {
    std::lock_guard lock(mutex);
    const auto found = findLocked(id);
    if (found == sessions.end()) return PlainRefusal(404, "no terminal session " + id);
    return *found;
}

base::Result<Terminals::session> Terminals::createOrAdopt() {
    // Held from the search to the creation, so two pages that open together share one new shell
    // instead of starting two.
    std::lock_guard lock(mutex);
    for (const auto& each : sessions)
        if (!each->View().Exited) return each;
    return createLocked("shell", "");
}

base::Result<Terminals::session> Terminals::createLocked(std::string_view title, std::string_view dir) {
    if (sessions.size() >= mostSessions)
        return PlainRefusal(429, fmt::format("at most {} terminal sessions at once", mostSessions));
    // The counter tells apart sessions made in the same tick of the clock, and the time those of
    // different runs.
    const auto id = fmt::format("t{}-{}", (base::Time::Now() - base::Time::Unix(0)).count(), ++created);
    // A failed start returns before emplace_back, so the list never holds an empty entry.
    return sessions.emplace_back(
        TRY(OrRefuse(429, TerminalSession::Start(id, std::string(title), std::string(dir)))));
}

std::vector<Terminals::session>::iterator Terminals::findLocked(const std::string& id) {
    return std::ranges::find(sessions, id, [](const session& each) { return each->View().ID; });
}

}  // namespace ui

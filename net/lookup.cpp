/*
 * Resolves a host with c-ares on the calling thread. Run opens a channel, starts the query and
 * then drives the library in wait, which polls its sockets until onAnswer has set `done`. That
 * callback also fills `result` and `found`, which Run reads afterwards. Cancelling the context
 * writes to a pipe in the same poll, so that a waiting call wakes at once.
 */
#include "net/lookup.h"

#include <ares.h>
#include <netinet/in.h>
#include <poll.h>

#include <algorithm>

#include "base/descriptor.h"

namespace net {
namespace {

// Short, so that a second name server is asked within the few seconds that callers have.
constexpr int tryMilliseconds = 1000;

// One query on the calling thread.
class query {
public:
    query() = default;
    query(const query&) = delete;
    ~query() {
        // A query still under way gets its callback from this call, while the fields that onAnswer
        // writes still exist.
        if (channel) ares_destroy(channel);
    }

    base::Result<std::vector<IpAddress>> Run(base::Context& ctx, const std::string& server,
                                             const std::string& host) {
        // Runs once per process: the first caller initializes the library, others wait for that,
        // and later ones reuse its status.
        static const int library = ares_library_init(ARES_LIB_INIT_ALL);
        ares_options options{};
        options.timeout = tryMilliseconds;
        auto status = library ? library : ares_init_options(&channel, &options, ARES_OPT_TIMEOUTMS);
        if (status == ARES_SUCCESS && !server.empty())
            status = ares_set_servers_ports_csv(channel, server.c_str());
        if (status != ARES_SUCCESS) return failure(host, status);

        // ARES_AI_NOSORT leaves the addresses in the order of the answer; AF_UNSPEC asks for both
        // IPv4 and IPv6.
        const ares_addrinfo_hints hints{.ai_flags = ARES_AI_NOSORT, .ai_family = AF_UNSPEC};
        // The callback may run before this returns, for instance for a numeric host. Then `done`
        // is already set and wait does not poll.
        ares_getaddrinfo(channel, host.c_str(), nullptr, &hints, &query::onAnswer, this);
        TRY(wait(ctx));
        if (result != ARES_SUCCESS) return failure(host, result);
        return std::move(found);
    }

private:
    static base::Error failure(const std::string& host, int status) {
        return base::Error("look up " + host + ": " + ares_strerror(status));
    }

    static void onAnswer(void* self, int status, int, ares_addrinfo* answer) {
        auto& query = *static_cast<class query*>(self);
        query.done = true;
        query.result = status;
        if (!answer) return;
        for (const auto* node = answer->nodes; node; node = node->ai_next) {
            const auto* bytes =
                node->ai_family == AF_INET6
                    ? static_cast<void*>(&reinterpret_cast<sockaddr_in6*>(node->ai_addr)->sin6_addr)
                    : static_cast<void*>(&reinterpret_cast<sockaddr_in*>(node->ai_addr)->sin_addr);
            // The raw bytes in network order, so the length, 4 or 16, tells the family.
            query.found.push_back(
                {std::string(static_cast<const char*>(bytes), node->ai_family == AF_INET6 ? 16 : 4)});
        }
        ares_freeaddrinfo(answer);
    }

    base::Result<> wait(base::Context& ctx) {
        const auto wake = TRY(base::NewPipe());
        // poll cannot see the context, so a byte in the pipe wakes it: the NUL that ends "".
        // `cancel` is declared after `wake` and so is destroyed before the pipe that its function
        // writes to.
        const auto cancel = ctx.OnCancel([&] { (void)!write(wake.Write.Number(), "", 1); });
        while (!done) {
            TRY(ctx.Check());
            ares_socket_t sockets[ARES_GETSOCK_MAXNUM];
            // Asked anew in each round, since the library may open and close sockets as it goes,
            // such as when it turns to another server.
            const auto mask = ares_getsock(channel, sockets, ARES_GETSOCK_MAXNUM);
            // Slot 0 is the pipe; the library's sockets follow from 1.
            pollfd polled[ARES_GETSOCK_MAXNUM + 1] = {{wake.Read.Number(), POLLIN, 0}};
            nfds_t count = 1;
            for (int i = 0; i < ARES_GETSOCK_MAXNUM; i++) {
                const short events = static_cast<short>((ARES_GETSOCK_READABLE(mask, i) ? POLLIN : 0) |
                                                        (ARES_GETSOCK_WRITABLE(mask, i) ? POLLOUT : 0));
                if (events) polled[count++] = {sockets[i], events, 0};
            }
            poll(polled, count, timeout(ctx));
            ares_process_fd(channel, ARES_SOCKET_BAD, ARES_SOCKET_BAD);  // what waited too long
            // Errors and hang-ups count as readable, so that the library reads from the socket and
            // learns of the failure.
            for (nfds_t i = 1; i < count; i++)
                ares_process_fd(channel, polled[i].revents & ~POLLOUT ? polled[i].fd : ARES_SOCKET_BAD,
                                polled[i].revents & POLLOUT ? polled[i].fd : ARES_SOCKET_BAD);
        }
        return {};
    }

    // Milliseconds until the library's next timeout, the deadline or one second, whichever is
    // first; 0 once the deadline has passed. The 1 makes up for what the division drops: 1500
    // microseconds give 2, so poll does not wake too early and spin.
    int timeout(const base::Context& ctx) {
        using std::chrono::milliseconds;
        timeval next{};
        timeval longest{.tv_sec = 1};
        const auto* time = ares_timeout(channel, &longest, &next);
        const auto left = std::chrono::ceil<milliseconds>(std::min<base::Context::Clock::duration>(
            ctx.Deadline() - base::Context::Clock::now(), std::chrono::seconds(1)));
        return static_cast<int>(
            std::clamp<long>(left.count(), 0, time->tv_sec * 1000 + time->tv_usec / 1000 + 1));
    }

    ares_channel channel = nullptr;
    bool done = false;
    int result = ARES_SUCCESS;
    std::vector<IpAddress> found;
};

}  // namespace

base::Result<std::vector<IpAddress>> LookupAt(base::Context& ctx, const std::string& server,
                                              const std::string& host) {
    return query().Run(ctx, server, host);
}

}  // namespace net

// How fast the HTTP server answers short requests, and how long a streamed piece takes to its client.
// Usage: ./bench server            our own server
//        ./bench server ADDRESS    another server, by its GET /api/version, for comparison
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <thread>
#include <vector>

#include "benchmarks/shared/measure.h"
#include "net/server/router.h"
#include "net/url.h"

namespace {

using namespace std::literals;
using Clock = std::chrono::steady_clock;

// Measures a server from clients in this same process, over loopback. For short requests, a few
// threads each drive several connections with epoll, and a connection asks again as soon as it is
// answered. For streams, the handler writes its sending time into each piece, and the main thread
// reads all sockets and subtracts. With an address as argument only the short requests run, since
// the streams need this handler.
constexpr auto duration = 2s;
constexpr std::string_view question = "GET /api/version HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n";

int connectTo(const std::string& address) {
    const auto parts = net::SplitHostPort(address).value();
    sockaddr_in to{.sin_family = AF_INET,
                   .sin_port = htons(static_cast<in_port_t>(std::stoi(parts.Port))),
                   .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    if (connect(socket, reinterpret_cast<sockaddr*>(&to), sizeof to) != 0) std::abort();
    return socket;
}

long residentKilobytes() {
    long size = 0, resident = 0;
    // The second number of statm is the resident size in pages; the first has to be read to get
    // past it.
    std::ifstream("/proc/self/statm") >> size >> resident;
    return resident * sysconf(_SC_PAGESIZE) / 1024;
}

// Sorts the caller's list in place. Of 200 values it shows those at index 100 and 198.
std::string percentiles(std::vector<double>& values) {
    if (values.empty()) return "nothing";
    std::ranges::sort(values);
    return fmt::format("p50 {:.0f} µs, p99 {:.0f} µs", values[values.size() / 2],
                       values[values.size() * 99 / 100]);
}

double microseconds(Clock::duration time) { return std::chrono::duration<double, std::micro>(time).count(); }

// Each connection sends its next question when its answer is there.
void shortRequests(const std::string& address, int connections) {
    // One connection gets one thread; 32 connections share four threads, eight to each.
    const int threads = std::min(connections, 4);
    std::atomic<long> answers = 0;
    std::vector<std::vector<double>> times(static_cast<std::size_t>(threads));
    // Connecting comes after this reading, so its CPU time is part of the cost per request.
    const auto before = bench::ProcessSeconds();
    const auto end = Clock::now() + duration;
    {
        std::vector<std::jthread> clients;
        for (int t = 0; t < threads; t++)
            clients.emplace_back([&, t] {
                struct asker {
                    int Socket;
                    Clock::time_point Asked{};
                };
                std::vector<asker> mine;
                const int poller = epoll_create1(0);
                // Connections are dealt out in steps of the thread count: of 32 among four
                // threads, thread 1 takes 1, 5, 9 and so on up to 29.
                for (int c = t; c < connections; c += threads) mine.push_back({connectTo(address)});
                auto ask = [](asker& one) {
                    one.Asked = Clock::now();
                    (void)!write(one.Socket, question.data(), question.size());
                };
                // epoll keeps pointers to these elements, so all connections must be in the vector
                // before the first is registered; growing it later would move them.
                for (auto& one : mine) {
                    epoll_event event{.events = EPOLLIN, .data = {.ptr = &one}};
                    epoll_ctl(poller, EPOLL_CTL_ADD, one.Socket, &event);
                    ask(one);
                }
                char answer[4096];
                epoll_event events[64];
                // The wait ends after 100 ms at the latest, so the loop notices the end even when
                // no answer comes.
                while (Clock::now() < end)
                    for (int i = epoll_wait(poller, events, 64, 100); i > 0; i--) {
                        auto& one = *static_cast<asker*>(events[i - 1].data.ptr);
                        // One read counts as one whole answer, so this relies on short answers
                        // that arrive in one piece and fit the buffer.
                        if (read(one.Socket, answer, sizeof answer) <= 0) std::abort();
                        times[static_cast<std::size_t>(t)].push_back(microseconds(Clock::now() - one.Asked));
                        answers++;
                        ask(one);
                    }
                for (auto& one : mine) close(one.Socket);
                close(poller);
            });
    }
    std::vector<double> all;
    for (auto& some : times) all.insert(all.end(), some.begin(), some.end());
    const auto count = static_cast<double>(answers);
    fmt::print("short requests, {:3} connections: {:7.0f}/s, {}, {:.1f} µs CPU each with the client's\n",
               connections, count / std::chrono::duration<double>(duration).count(), percentiles(all),
               (bench::ProcessSeconds() - before) / count * 1e6);
}

// Every piece holds the time at which it was sent.
void streams(int count, Clock::duration pause) {
    auto server = net::Server::Serve(
        net::Listener::Open("127.0.0.1:0").value(), [&](net::Request& request, net::ResponseWriter& writer) {
            // Spreads the beginnings over one pause in 64 steps, by a hash of the client, so that
            // the streams do not all send at once. With a pause of 100 ms and a remainder of 16, a
            // stream starts 25 ms later.
            const auto start = Clock::now() + pause * (std::hash<std::string>()(request.Client) % 64) / 64;
            for (auto next = start;; next += pause) {
                // Waiting for a fixed time and not for a length keeps the rhythm: a late piece
                // does not delay those after it. With no pause this time stays in the past, so the
                // stream runs at full speed.
                std::this_thread::sleep_until(next);
                // The number is padded to 120 characters, which makes each piece 122 bytes with
                // the mark and the line end.
                writer.Write(fmt::format("#{:<120}\n", Clock::now().time_since_epoch().count()));
                // A failed flush is the loop's way out; without it the handler would go on writing
                // after its client had left.
                if (!writer.Flush()) return;
            }
        });
    // Read when the server is up but no stream is open, so the difference at the end belongs to
    // the streams.
    const auto memory = residentKilobytes();
    const int poller = epoll_create1(0);
    std::vector<int> sockets;
    for (int i = 0; i < count; i++) {
        sockets.push_back(connectTo((*server)->Address()));
        (void)!write(sockets.back(), question.data(), question.size());
        epoll_event event{.events = EPOLLIN, .data = {.fd = sockets.back()}};
        epoll_ctl(poller, EPOLL_CTL_ADD, sockets.back(), &event);
    }
    std::this_thread::sleep_for(200ms);  // the streams have begun

    const bool paced = pause > 0s;
    std::vector<double> delays;
    std::vector<char> piece(64 << 10);
    long pieces = 0;
    epoll_event events[64];
    const auto before = bench::ProcessSeconds();
    const auto start = Clock::now(), end = start + duration;
    while (Clock::now() < end)
        for (int i = epoll_wait(poller, events, 64, 100); i > 0; i--) {
            const auto got = read(events[i - 1].data.fd, piece.data(), piece.size());
            const auto now = Clock::now();
            const std::string_view text(piece.data(), static_cast<std::size_t>(std::max<ssize_t>(got, 0)));
            // At full speed only the marks are counted. Pieces then queue up in the sockets, and
            // their delay would show the length of the queue.
            if (!paced) {
                pieces += std::ranges::count(text, '#');
                continue;
            }
            // One read may bring several pieces, each found by its mark. The number after it ends
            // at the padding, and it can be compared with this clock because the server runs in
            // the same process.
            for (auto at = text.find('#'); at != text.npos; at = text.find('#', at + 1)) {
                const Clock::time_point sent(Clock::duration(std::atoll(text.data() + at + 1)));
                // Pieces sent before the start lay waiting while this thread slept, so their delay
                // would include that sleep.
                if (sent < start) continue;
                pieces++;
                delays.push_back(microseconds(now - sent));
            }
        }
    const auto used = bench::ProcessSeconds() - before;
    // Dividing a second by the pause gives the rate in whole pieces: 1 s by 20 ms is 50.
    fmt::print(
        "{:4} streams, {:>13}: {:7.0f} pieces/s, {}{:.1f} µs CPU each with the client's, {} kB a stream\n",
        count, paced ? fmt::format("{} pieces/s", 1s / pause) : "at full speed",
        static_cast<double>(pieces) / std::chrono::duration<double>(duration).count(),
        paced ? percentiles(delays) + ", " : "", used / static_cast<double>(pieces) * 1e6,
        (residentKilobytes() - memory) / count);
    for (int socket : sockets) close(socket);
    close(poller);
    // The clients are gone before the clock starts, so this is the time the server needs to end
    // handlers that have lost their readers.
    const auto closing = Clock::now();
    (*server)->Close();
    if (count == 1000)
        fmt::print("     closing them: {:.0f} ms\n", microseconds(Clock::now() - closing) / 1000);
}

}  // namespace

int main(int argc, char** argv) {
    // Line buffering shows each result when it is ready, even when the output goes into a pipe or
    // a file.
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    if (argc > 1) {
        for (int connections : {1, 32}) shortRequests(argv[1], connections);
        return 0;
    }
    net::Router router;
    router.Handle("GET", "/api/version", [](net::Request&, net::ResponseWriter& writer) {
        writer.Headers().Set("Content-Type", "application/json; charset=utf-8");
        writer.Write(R"({"version":"0.1.0"})");
    });
    auto server = net::Server::Serve(net::Listener::Open("127.0.0.1:0").value(), router).value();
    for (int connections : {1, 32}) shortRequests(server->Address(), connections);
    // This server is closed before the streams begin, as each of those runs starts one of its own.
    server->Close();
    streams(1, 2ms);
    streams(64, 20ms);
    streams(1000, 100ms);
    streams(1000, 20ms);
    for (int count : {1, 64, 1000}) streams(count, 0s);
}

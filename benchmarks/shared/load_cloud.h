// A cloud that streams as many words as asked, at the pace asked. Both stand in the model's name, which passes
// every relay: "load-WORDS-MICROSECONDS", 0 microseconds for as fast as it can.
#pragma once
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <mutex>
#include <queue>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/shared/event_loop.h"

namespace bench {

// Plays the far end of a chat service on a loopback port: it reads a request, takes the plan from
// it and streams chunked events that carry the time of their making. Each thread runs its own loop
// with its own streams and timers; the threads share the listener and the two atomic figures.
// Without an interval `pour` writes as fast as the socket takes it, otherwise a queue of timers
// releases one word at a time.
class loadCloud {
public:
    explicit loadCloud(int threads) {
        must(listener >= 0, "socket");
        // Port 0 lets the system choose, so getsockname must read the real number back before
        // anyone can ask Port().
        auto address = loopback(0);
        must(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "bind");
        must(listen(listener, 4096) == 0, "listen");
        socklen_t size = sizeof address;
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
        for (int i = 0; i < threads; i++) loops.emplace_back([this](std::stop_token stop) { run(stop); });
    }
    ~loadCloud() {
        // All are told to stop before any is joined, so they end side by side, each waking within
        // about 50 ms. The listener closes last, as the loops still use it.
        for (auto& loop : loops) loop.request_stop();
        loops.clear();
        close(listener);
    }

    std::uint16_t Port() const { return port; }
    std::int64_t LastGone() const { return lastGone; }  // when a client last left before the end
    int Open() const { return open; }                   // streams that have not ended

private:
    struct stream {
        int socket;
        std::string request, pending;
        int words = 0;
        std::int64_t interval = 0, next = 0;
        bool streaming = false;
        bool gone = false;
    };
    struct later {
        std::int64_t when;
        // Keeps the stream alive after `streams` has dropped it, until its timer comes up and
        // finds it gone.
        std::shared_ptr<stream> who;
        // Turned round, as priority_queue has the greatest on top and the earliest time must come
        // first.
        bool operator<(const later& other) const { return when > other.when; }
    };

    void run(std::stop_token stop) {
        eventLoop loop;
        // Every loop watches the one listener; EPOLLEXCLUSIVE keeps a new connection from waking
        // them all. The null pointer tells it from the streams.
        loop.Watch(listener, EPOLLIN | EPOLLEXCLUSIVE, nullptr);
        std::vector<std::shared_ptr<stream>> streams;
        std::priority_queue<later> timers;
        // `gone` lets only the first call for a stream count and close. A stream that `finish` has
        // ended is no longer streaming, so `open` does not drop twice.
        auto end = [&](stream& one) {
            if (one.gone) return;
            one.gone = true;
            if (one.streaming && one.words > 0) lastGone = nanoseconds();
            if (one.streaming) open--;
            close(one.socket);
        };
        while (!stop.stop_requested()) {
            auto until = nanoseconds() + 50'000'000;
            if (!timers.empty()) until = std::min(until, timers.top().when);
            loop.Wait(until, [&](void* who, std::uint32_t events) {
                if (!who) {
                    int socket = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
                    if (socket < 0) return;
                    sendAtOnce(socket);
                    streams.push_back(std::make_shared<stream>(stream{.socket = socket}));
                    loop.Watch(socket, EPOLLIN | EPOLLRDHUP, streams.back().get());
                    return;
                }
                auto& one = *static_cast<stream*>(who);
                if (one.gone) return;
                if (events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) return end(one);
                if (events & EPOLLIN && !read(one)) return end(one);
                if (one.streaming && one.interval == 0 && !pour(loop, one)) end(one);
                if (one.streaming && one.interval > 0 && one.next == 0) {
                    // Spread over the interval, as independent chats are.
                    one.next = nanoseconds() + static_cast<std::int64_t>(std::rand()) % one.interval;
                    // epoll gave back a bare pointer, but a timer needs a share in the ownership.
                    auto self = std::ranges::find(streams, &one, &std::shared_ptr<stream>::get);
                    timers.push({one.next, *self});
                }
            });
            while (!timers.empty() && timers.top().when <= nanoseconds()) {
                auto who = timers.top().who;
                timers.pop();
                if (who->gone) continue;
                who->pending += chunk(event());
                if (--who->words == 0) finish(*who);
                if (!send(*who)) {
                    end(*who);
                } else if (who->words > 0) {
                    // Counted from the planned time, not from now, so delays do not add up: a word
                    // due at 10 ms and sent at 12, with an interval of 5, is followed by one at
                    // 15.
                    who->next += who->interval;
                    timers.push({who->next, who});
                }
            }
            // Only here, after the callbacks, which still read a stream they have just ended.
            std::erase_if(streams, [](auto& one) { return one->gone; });
        }
        for (auto& one : streams) end(*one);
    }

    // False when the connection is over.
    bool read(stream& one) {
        char buffer[16384];
        auto size = recv(one.socket, buffer, sizeof buffer, 0);
        if (size <= 0) return size < 0 && errno == EAGAIN;
        one.request.append(buffer, static_cast<std::size_t>(size));
        auto body = one.request.find("\r\n\r\n");
        if (body == std::string::npos) return true;
        auto length = strcasestr(one.request.c_str(), "content-length:");
        // 15 is the length of "content-length:" and 4 that of the blank line: with `body` at 100
        // and a length of 90, 194 bytes must be there.
        if (length && one.request.size() < body + 4 + std::strtoul(length + 15, nullptr, 10)) return true;
        auto plan = one.request.find("load-", body);
        if (plan == std::string::npos) {  // the model list, asked for at the engine's start
            one.pending = "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n";
            one.request.clear();
            return send(one);
        }
        long long words = 0, microseconds = 0;
        std::sscanf(one.request.c_str() + plan, "load-%lld-%lld", &words, &microseconds);
        one.request.clear();
        one.words = static_cast<int>(words);
        one.interval = microseconds * 1000;
        one.next = 0;
        one.pending +=
            "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nTransfer-Encoding: chunked\r\n\r\n";
        one.streaming = true;
        open++;
        return send(one);
    }

    // As much as the connection takes.
    bool pour(eventLoop& loop, stream& one) {
        // Twenty words go out as chunks of 8, 8 and 4 events, the last followed by the end of the
        // answer.
        constexpr int together = 8;
        while (one.pending.empty() && one.words > 0) {
            std::string events;
            for (int i = 0; i < together && one.words > 0; i++, one.words--) events += event();
            one.pending = chunk(events);
            if (one.words == 0) finish(one);
            if (!send(one)) return false;
        }
        if (!one.pending.empty() && !send(one)) return false;
        bool waiting = !one.pending.empty() || one.words > 0;
        loop.Change(one.socket, EPOLLIN | EPOLLRDHUP | (waiting ? EPOLLOUT : 0u), &one);
        return true;
    }

    void finish(stream& one) {
        one.pending += chunk("data: [DONE]\n\n") + "0\r\n\r\n";
        one.streaming = false;
        open--;
    }

    bool send(stream& one) {
        auto sent = ::send(one.socket, one.pending.data(), one.pending.size(), MSG_NOSIGNAL);
        if (sent < 0) return errno == EAGAIN;
        one.pending.erase(0, static_cast<std::size_t>(sent));
        return true;
    }

    // The time is padded to 19 digits, as the reader takes exactly that many after the "~".
    static std::string event() {
        return fmt::format(
            R"(data: {{"id":"chat-1","object":"chat.completion.chunk","created":1767225600,"model":"practice",)"
            R"("choices":[{{"index":0,"delta":{{"content":"~{:019}"}},"finish_reason":null}}]}})"
            "\n\n",
            nanoseconds());
    }
    // The size is in hex: the 14 bytes of the [DONE] event start with "e". An empty text would
    // make the closing chunk and end the answer early.
    static std::string chunk(std::string_view text) { return fmt::format("{:x}\r\n{}\r\n", text.size(), text); }

    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    std::uint16_t port = 0;
    std::atomic<std::int64_t> lastGone = 0;
    std::atomic<int> open = 0;
    std::vector<std::jthread> loops;
};

}  // namespace bench

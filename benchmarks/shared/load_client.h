// Many chats at once, read as fast as they come. Knows a word by the "~" and the time that the cloud put in it.
#pragma once
#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/shared/event_loop.h"

namespace bench {

// Opens many streaming chats from a few threads, counts the words in the answers and, at a set
// pace, measures how late they arrive. runChats builds one request, splits the streams among
// workers that each have their own eventLoop and loadResult, and merges the results when all have
// joined, so nothing needs a lock. A connection asks again only when the closing chunk of its
// answer has been read. A lost connection or a long silence ends the process instead of giving a
// figure.
struct loadResult {
    std::int64_t words = 0;
    double seconds = 0;
    std::vector<float> delays;  // from the cloud's sending to our reading, in microseconds

    float Delay(double share) {
        if (delays.empty()) return NAN;
        // The share runs from 0 to 1: for 0.99 of 1000 delays, 0.99 * 999 gives place 989.
        // nth_element puts the right value there without a full sort, but reorders `delays`.
        auto at = delays.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(delays.size() - 1));
        std::nth_element(delays.begin(), at, delays.end());
        return *at;
    }
};

struct target {
    std::string name;
    std::uint16_t port = 0;
    std::string path = "/v1/chat/completions";
};

inline std::string chatRequest(const target& to, int words, int microseconds) {
    // Doubled braces are fmt's way to write one; 100 words at 5000 microseconds ask for the model
    // "load-100-5000".
    auto body = fmt::format(
        R"({{"model":"load-{}-{}","messages":[{{"role":"user","content":"Tell me something."}}],"stream":true}})",
        words, microseconds);
    return fmt::format(
        "POST {} HTTP/1.1\r\nHost: 127.0.0.1\r\nContent-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
        to.path, body.size(), body);
}

inline int connectTo(const target& to) {
    int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    auto address = loopback(to.port);
    must(connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "connect");
    sendAtOnce(socket);
    return socket;
}

// `streams` chats at once, each of `words` words, `rounds` times on the same connections.
inline loadResult runChats(const target& to, int streams, int words, int microseconds, int threads = 2,
                           int rounds = 1) {
    struct chat {
        int socket;
        int left;
        int heard;
        std::string tail;  // what may be the beginning of the end
    };
    auto request = chatRequest(to, words, microseconds);
    auto work = [&](int count, loadResult& out) {
        eventLoop loop;
        std::vector<chat> chats;
        // The loop keeps pointers into this vector, so it must not grow past what is reserved
        // here.
        chats.reserve(static_cast<std::size_t>(count));
        for (int i = 0; i < count; i++) {
            chats.push_back({.socket = connectTo(to), .left = rounds, .heard = 0, .tail = ""});
            must(send(chats.back().socket, request.data(), request.size(), MSG_NOSIGNAL) > 0, "ask");
            // Non-blocking only now, so that connecting and sending the first request could simply
            // wait.
            fcntl(chats.back().socket, F_SETFL, O_NONBLOCK);
            loop.Watch(chats.back().socket, EPOLLIN, &chats.back());
        }
        std::vector<char> buffer(256 << 10);
        auto silent = nanoseconds();
        for (int open = count; open > 0;) {
            loop.Wait(nanoseconds() + 1'000'000'000, [&](void* who, std::uint32_t) {
                auto& one = *static_cast<chat*>(who);
                auto size = recv(one.socket, buffer.data(), buffer.size(), 0);
                if (size < 0 && errno == EAGAIN) return;
                auto now = silent = nanoseconds();
                if (size <= 0) {
                    fmt::print(stderr, "{}: a chat broke off\n", to.name);
                    std::exit(1);
                }
                std::string_view text(buffer.data(), static_cast<std::size_t>(size));
                if (microseconds == 0) {
                    out.words += std::ranges::count(text, '~');
                } else {
                    for (auto at = text.find('~'); at != text.npos; at = text.find('~', at + 1)) {
                        // A word whose time is cut off by the end of the buffer still counts here,
                        // but gets no delay.
                        out.words++;
                        std::int64_t sent = 0;
                        // The first words come while all the others are still connecting.
                        if (at + 20 > text.size() || ++one.heard <= 3) continue;
                        // 19 digits follow the "~". The difference means something only because
                        // both ends read the same machine's steady clock.
                        std::from_chars(text.data() + at + 1, text.data() + at + 20, sent);
                        out.delays.push_back(static_cast<float>(now - sent) / 1000);
                    }
                }
                // The end may come split over two reads, so the last 7 bytes, the length of the
                // closing mark, are carried over: "\r\n0\r" and then "\n\r\n" still match.
                one.tail.append(text.substr(text.size() - std::min<std::size_t>(text.size(), 7)));
                if (one.tail.size() > 7) one.tail.erase(0, one.tail.size() - 7);
                if (!one.tail.ends_with("\r\n0\r\n\r\n")) return;
                one.tail.clear();
                if (--one.left > 0) {
                    must(send(one.socket, request.data(), request.size(), MSG_NOSIGNAL) > 0, "ask again");
                    return;
                }
                close(one.socket);
                open--;
            });
            // A read by any chat of this thread restarts the 30 seconds.
            if (nanoseconds() - silent < 30'000'000'000) continue;
            fmt::print(stderr, "{}: {} chats fell silent\n", to.name, open);
            std::exit(1);
        }
    };
    threads = std::min(threads, streams);
    std::vector<loadResult> parts(static_cast<std::size_t>(threads));
    auto started = nanoseconds();
    {
        std::vector<std::jthread> workers;
        for (int i = 0; i < threads; i++)
            workers.emplace_back([&, i] {
                // The remainder goes to the first threads: 10 streams on 4 threads make 3, 3, 2
                // and 2.
                work(streams / threads + (i < streams % threads ? 1 : 0), parts[static_cast<std::size_t>(i)]);
            });
    }
    loadResult all;
    // The jthreads have joined at the end of the block above, so `parts` is complete and the time
    // includes connecting.
    all.seconds = static_cast<double>(nanoseconds() - started) / 1e9;
    for (auto& part : parts) {
        all.words += part.words;
        all.delays.insert(all.delays.end(), part.delays.begin(), part.delays.end());
    }
    return all;
}

}  // namespace bench

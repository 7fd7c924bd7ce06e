// What the load generators share: sockets and a loop that wakes them, as thin as the system allows.
#pragma once
#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <time.h>
#include <unistd.h>

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace bench {

// Wraps epoll so that one thread can tend many sockets: a socket is added with a pointer of the
// caller's choice, and Wait hands that pointer back with what happened, until a deadline on the
// clock of nanoseconds(). A failed setup call ends the whole process through `must`. The loop owns
// only its epoll descriptor; the sockets and whatever the pointers lead to stay the caller's to
// keep alive and close.
inline std::int64_t nanoseconds() {
    return std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
}

inline void must(bool good, const char* what) {
    if (good) return;
    std::perror(what);
    std::exit(1);
}

inline sockaddr_in loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

inline void sendAtOnce(int socket) {
    int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

// One thread's sockets. `Ready` gets what was given to Watch.
class eventLoop {
public:
    eventLoop() { must(epoll >= 0, "epoll"); }
    ~eventLoop() { close(epoll); }

    void Watch(int socket, std::uint32_t events, void* who) {
        epoll_event event{.events = events, .data = {.ptr = who}};
        must(epoll_ctl(epoll, EPOLL_CTL_ADD, socket, &event) == 0, "watch a socket");
    }
    void Change(int socket, std::uint32_t events, void* who) {
        epoll_event event{.events = events, .data = {.ptr = who}};
        must(epoll_ctl(epoll, EPOLL_CTL_MOD, socket, &event) == 0, "watch a socket");
    }
    template <typename Ready>
    void Wait(std::int64_t until, Ready ready) {
        // A deadline already past becomes 0, a mere look, as a negative limit would be refused;
        // 1,500,000,000 ns left become 1 s and 500,000,000 ns.
        auto left = std::max<std::int64_t>(0, until - nanoseconds());
        timespec limit{left / 1'000'000'000, left % 1'000'000'000};
        epoll_event events[256];
        // The limit is in nanoseconds, where epoll_wait knows only milliseconds. At most 256
        // sockets are reported per call; an interrupted wait gives -1 and calls nobody.
        auto count = epoll_pwait2(epoll, events, 256, &limit, nullptr);
        for (int i = 0; i < count; i++) ready(events[i].data.ptr, events[i].events);
    }

private:
    const int epoll = epoll_create1(EPOLL_CLOEXEC);
};

}  // namespace bench

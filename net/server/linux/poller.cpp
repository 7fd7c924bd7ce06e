/*
 * Waits on many sockets through one epoll queue that several threads may share. Each socket is
 * registered with a key, and Wait hands that key back with a flag that says whether the other side
 * has finished. Stop closes the writing end of a pipe whose reading end sits in the same queue,
 * which wakes the waiting threads.
 */
#include "net/server/poller.h"

#include <sys/epoll.h>

#include "base/descriptor.h"

namespace net {
namespace {

// Reserved for the pipe: a socket watched under this key would look like a stop.
constexpr std::uint64_t stopKey = UINT64_MAX;

class poller final : public Poller {
public:
    poller(base::Descriptor queue, base::Pipe stop) : queue(std::move(queue)), stop(std::move(stop)) {}

    base::Result<> Watch(int socket, std::uint64_t key) override {
        // Edge-triggered: data left unread is not reported again by itself, so the receiver must
        // read until nothing is left.
        return add(socket, key, EPOLLIN | EPOLLRDHUP | EPOLLET);
    }
    void Forget(int socket) override { epoll_ctl(queue.Number(), EPOLL_CTL_DEL, socket, nullptr); }

    std::optional<News> Wait() override {
        epoll_event event{};  // one: the others are for other threads
        // An interrupted wait simply starts again.
        while (epoll_wait(queue.Number(), &event, 1, -1) <= 0) {
        }
        if (event.data.u64 == stopKey) return std::nullopt;
        return News{event.data.u64, (event.events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) != 0};
    }

    // The end of the pipe stays readable, so every thread sees it.
    void Stop() override { stop.Write.Close(); }
    // Without EPOLLET, unlike the sockets, so that the closed pipe is reported again and again.
    base::Result<> WatchStop() { return add(stop.Read.Number(), stopKey, EPOLLIN); }

private:
    base::Result<> add(int file, std::uint64_t key, std::uint32_t events) {
        epoll_event event{.events = events, .data = {.u64 = key}};
        if (epoll_ctl(queue.Number(), EPOLL_CTL_ADD, file, &event) != 0)
            return base::Error::System("watch", errno);
        return {};
    }

    base::Descriptor queue;
    base::Pipe stop;
};

}  // namespace

base::Result<std::unique_ptr<Poller>> Poller::New() {
    base::Descriptor queue(epoll_create1(EPOLL_CLOEXEC));
    if (!queue.IsOpen()) return base::Error::System("watch sockets", errno);
    auto made = std::make_unique<poller>(std::move(queue), TRY(base::NewPipe()));
    TRY(made->WatchStop());
    return made;
}

}  // namespace net

/*
 * Waits on many sockets through one kqueue that several threads may share. Watch stores a key with
 * each socket, and Wait returns it together with whether the other side has finished sending.
 * Closing the pipe's writing end in Stop makes its reading end, watched in the same queue, report
 * to the waiting threads.
 */
#include "net/server/poller.h"

#include <sys/event.h>

#include "base/descriptor.h"

namespace net {
namespace {

// No socket may be watched under this key, or its news would read as a stop.
constexpr std::uint64_t stopKey = UINT64_MAX;

class poller final : public Poller {
public:
    poller(base::Descriptor queue, base::Pipe stop) : queue(std::move(queue)), stop(std::move(stop)) {}

    base::Result<> Watch(int socket, std::uint64_t key) override {
        // EV_CLEAR resets the event once it is delivered, so the receiver must read until nothing
        // is left.
        return change(socket, key, EV_ADD | EV_CLEAR);
    }
    // The queue finds an entry by file and filter, so the key doesn't matter here.
    void Forget(int socket) override { (void)change(socket, 0, EV_DELETE); }

    std::optional<News> Wait() override {
        struct kevent event {};  // one: the others are for other threads
        while (kevent(queue.Number(), nullptr, 0, &event, 1, nullptr) <= 0) {
        }
        const auto key = reinterpret_cast<std::uintptr_t>(event.udata);
        if (key == stopKey) return std::nullopt;
        return News{key, (event.flags & EV_EOF) != 0};
    }

    // The end of the pipe stays readable, so every thread sees it.
    void Stop() override { stop.Write.Close(); }
    // No EV_CLEAR: the closed pipe has to go on reporting until the last thread has seen it.
    base::Result<> WatchStop() { return change(stop.Read.Number(), stopKey, EV_ADD); }

private:
    base::Result<> change(int file, std::uint64_t key, std::uint16_t flags) {
        struct kevent event {};
        // The key travels in the pointer field and is turned back into a number in Wait.
        EV_SET(&event, file, EVFILT_READ, flags, 0, 0, reinterpret_cast<void*>(key));
        if (kevent(queue.Number(), &event, 1, nullptr, 0, nullptr) != 0)
            return base::Error::System("watch", errno);
        return {};
    }

    base::Descriptor queue;
    base::Pipe stop;
};

}  // namespace

base::Result<std::unique_ptr<Poller>> Poller::New() {
    base::Descriptor queue(kqueue());
    if (!queue.IsOpen()) return base::Error::System("watch sockets", errno);
    auto made = std::make_unique<poller>(std::move(queue), TRY(base::NewPipe()));
    TRY(made->WatchStop());
    return made;
}

}  // namespace net

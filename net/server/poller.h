// Tells which sockets have news. For net/ itself.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>

#include "base/error.h"

namespace net {

struct News {
    std::uint64_t Key;  // as given to Watch
    bool Finished;      // the other end has said its last word, or is gone
};

// Several threads may wait at once: each piece of news reaches one of them.
class Poller {
public:
    static base::Result<std::unique_ptr<Poller>> New();
    virtual ~Poller() = default;

    // News comes each time something arrives, not again for what is still unread. A closed socket has none.
    virtual base::Result<> Watch(int socket, std::uint64_t key) = 0;
    virtual void Forget(int socket) = 0;
    virtual std::optional<News> Wait() = 0;  // none: stopped
    virtual void Stop() = 0;                 // for good
};

}  // namespace net

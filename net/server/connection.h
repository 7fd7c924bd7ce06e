// One client's connection to a server: reads requests, runs their handlers. For net/ itself.
#pragma once
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/descriptor.h"
#include "net/server/answer.h"
#include "net/server/request_reader.h"
#include "net/server/server.h"

namespace net {

class connection {
public:
    using Clock = std::chrono::steady_clock;

    // What it needs of its server.
    struct Home {
        const ServerOptions Options;
        const BodyLimit MaxBody;
        const net::Handler Handler;
        Poller& Watcher;
        virtual void LookAgain(Clock::time_point when) = 0;  // CheckLimit is due then

    protected:
        Home(ServerOptions options, BodyLimit maxBody, net::Handler handler, Poller& watcher)
            : Options(options), MaxBody(std::move(maxBody)), Handler(std::move(handler)), Watcher(watcher) {}
        ~Home() = default;
    };

    connection(Home& home, base::Descriptor socket, std::string client);

    // Its socket has news. Answers every request that is complete, on this thread. False: it has ended.
    bool Notice(bool finished);
    void End(base::Error cause);  // at once, whatever it does
    // Ends it when its time is over; else tells when that will be.
    Clock::time_point CheckLimit(Clock::time_point now);

private:
    bool requestLocked();
    bool receiveLocked();
    void answerRequest(std::unique_lock<std::mutex>& lock);
    void refuseLocked(int status);
    void drainLocked();
    void limitLocked(Clock::duration time);  // for what comes next; 0: none

    // Fixed once constructed.
    Home& home;
    const base::Descriptor socket;
    const std::string client;

    // Guarded by mutex. While a request is being answered, `reader` and `bytes` belong to the thread that does
    // it.
    std::mutex mutex;
    requestReader reader;
    std::string bytes;                       // arrived, not yet used
    bool news = false;                       // there may be more to receive
    bool draining = false;                   // what arrives is of no interest
    bool handedOver = false;                 // to a WebSocket
    std::optional<base::Error> gone;         // why nothing more will arrive
    std::shared_ptr<base::Context> running;  // of the request that is being answered
    Clock::time_point deadline = Clock::time_point::max();
};

}  // namespace net

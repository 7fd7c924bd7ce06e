// HTTP for long-running programs: connections that died while they waited are not used again, and a failing
// name lookup of the system is made up for. Begin with Wrap(NewTransport(0s)) as a net::Client's Transport.
#pragma once
#include <chrono>
#include <memory>

#include "net/client.h"

namespace freshconn {

using Pool = net::Transport;

// Kept connections with short limits. `headerTimeout` is the longest wait for an answer's headers; 0: none.
std::shared_ptr<Pool> NewTransport(std::chrono::milliseconds headerTimeout);

// Drops the pool's idle connections after every failure that the caller did not cause by cancelling, so that
// the next request gets a fresh one. Repeats nothing and changes no error. Safe to use from several threads.
class RecoveringTransport : public net::Transport {
public:
    explicit RecoveringTransport(std::shared_ptr<Pool> pool) : pool(std::move(pool)) {}
    base::Result<std::unique_ptr<net::Response>> RoundTrip(base::Context& ctx,
                                                           const net::ClientRequest& request) override;
    void CloseIdleConnections() override { pool->CloseIdleConnections(); }

private:
    const std::shared_ptr<Pool> pool;
};
std::shared_ptr<RecoveringTransport> Wrap(std::shared_ptr<Pool> pool);

// Gives the process-wide default transport the same help with names. For the start of a program.
void InstallDNSFallback();

}  // namespace freshconn

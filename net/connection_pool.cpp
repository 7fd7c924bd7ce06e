#include "net/connection_pool.h"

#include <algorithm>
#include <system_error>

namespace net {
namespace {

constexpr std::size_t maxIdle = 100;

}  // namespace

line::~line() {
    Drop();
    curl_easy_cleanup(Easy);
    curl_multi_cleanup(Multi);
}

void line::Drop() {
    // Else curl waits here for a name lookup that hangs; its thread ends by itself.
    curl_easy_setopt(Easy, CURLOPT_QUICK_EXIT, 1L);
    curl_multi_remove_handle(Multi, Easy);
}

connectionPool::connectionPool(TransportOptions options) : Options(std::move(options)) {
    static const auto initialized = curl_global_init(CURL_GLOBAL_ALL);
    (void)initialized;  // without it every request fails, and says so
}

std::unique_ptr<line> connectionPool::Take(const std::string& origin) {
    std::deque<kept> expired;  // closed when the lock is gone
    std::unique_lock lock(mutex);
    const auto oldest = WallClock::now() - Options.IdleTimeout;
    if (Options.IdleTimeout.count() && !idle.empty() && idle.back().WallSince < oldest) expired.swap(idle);
    // The latest first: it has the best chance to be alive.
    const auto found =
        std::find_if(idle.rbegin(), idle.rend(), [&](const kept& kept) { return kept.Line->Origin == origin; });
    if (found != idle.rend()) {
        auto taken = std::move(found->Line);
        idle.erase(std::next(found).base());
        return taken;
    }
    lock.unlock();
    return std::make_unique<line>(origin);
}

void connectionPool::Give(std::unique_ptr<line> line) {
    std::unique_ptr<struct line> oldest;  // closed when the lock is gone
    std::lock_guard lock(mutex);
    idle.push_back({std::move(line), Clock::now(), WallClock::now()});
    if (idle.size() > maxIdle) {
        oldest = std::move(idle.front().Line);
        idle.pop_front();
    }
    if (reaper.joinable() || !Options.IdleTimeout.count()) return;
    try {
        reaper = std::jthread([this](std::stop_token stop) { closeExpired(stop); });
    } catch (const std::system_error&) {
        // No thread to be had now: the next one that is given tries again.
    }
}

void connectionPool::CloseIdle() {
    std::deque<kept> closing;
    std::lock_guard lock(mutex);
    closing.swap(idle);
}

X509_STORE* connectionPool::Trusted() {
    std::call_once(trustedOnce, [this] {
        trusted.reset(X509_STORE_new());
        X509_STORE_set_default_paths(trusted.get());
    });
    return trusted.get();
}

void connectionPool::closeExpired(std::stop_token stop) {
    std::unique_lock lock(mutex);
    while (!stop.stop_requested()) {
        // What comes while this waits has at least as long to live: nobody needs to wake it.
        const auto now = Clock::now();
        const auto expiry = (idle.empty() ? now : idle.front().Since) + Options.IdleTimeout;
        if (now < expiry) {
            stopped.wait_until(lock, stop, expiry, [] { return false; });
            continue;
        }
        auto closing = std::move(idle.front().Line);
        idle.pop_front();
        lock.unlock();
        closing.reset();
        lock.lock();
    }
}

}  // namespace net

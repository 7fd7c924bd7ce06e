// The engine as the desktop meets it: a process of its own, which may still be starting.
#pragma once
#include <mutex>
#include <optional>

#include "desktop/ui/http/call.h"
#include "net/client.h"

namespace ui {

inline constexpr base::ErrorKind ErrEngineNotReady{"timeout waiting for Kovo Wenlo server to be ready"};
inline constexpr std::chrono::seconds EngineWait{10};

base::Result<> WaitForServer(base::Context& ctx, std::chrono::milliseconds limit = EngineWait);

struct EngineProxyOptions {
    std::chrono::milliseconds Wait = EngineWait;  // twice, before the first request is given up
    std::chrono::milliseconds Pause{1000};        // between the two
};

// Passes requests on to the engine, so that the page needs neither its address nor its token. Safe to use from
// several threads.
class EngineProxy {
public:
    explicit EngineProxy(EngineProxyOptions options = {}) : options(options) {}

    base::Result<> Forward(Call& call);

private:
    base::Result<net::Url> findTarget(base::Context& ctx);

    const EngineProxyOptions options;

    // Guarded by mutex.
    std::mutex mutex;
    std::optional<net::Url> target;  // once the engine has answered
};

}  // namespace ui

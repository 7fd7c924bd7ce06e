// Keeps the engine, `kovowenlo serve`, running for as long as the application does. Begin with Supervisor::Run.
#pragma once
#include <chrono>
#include <string>

#include "base/context.h"
#include "base/descriptor.h"

namespace store {
class Store;
}

namespace supervisor {

std::string LogPath();
std::string PidPath();

// Where a program of ours lies: in the bundle, in dist/, on $PATH; else the bare name.
std::string ResolvePath(const std::string& name);

struct Options {
    std::string Program;
    bool Dev = false;                          // other engines are never stopped
    std::chrono::milliseconds Pause{1000};     // before every start
    std::chrono::milliseconds Patience{5000};  // between the interrupt and the kill
};

// For one thread.
class Supervisor {
public:
    Supervisor(store::Store& store, Options options) : store(store), options(std::move(options)) {}

    // Starts the engine again after every exit. Returns, with the engine stopped, when the Context ends or no
    // engine can be started.
    base::Result<> Run(base::Context& ctx);

private:
    base::Result<> cleanup(base::Context& ctx);
    base::Result<int> runOnce(base::Context& ctx, const base::Descriptor& log);
    void afterFailure(base::Context& ctx, int status);
    void reportPortConflictOnce(base::Context& ctx);

    store::Store& store;
    const Options options;
    bool straysStopped = false;
    bool conflictReported = false;
};

}  // namespace supervisor

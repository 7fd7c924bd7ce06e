// The state of the two permissions for the window and the model, and the way to their switches.
#pragma once
#include <mutex>
#include <optional>

#include "assistant/screen/access/probes.h"

namespace screen {

// Safe to use from several threads.
class Permissions {
public:
    using Clock = base::Context::Clock;

    // A probe may take a picture, and the window asks every second.
    explicit Permissions(Probes& probes, Clock::duration keepFor = std::chrono::milliseconds(1500))
        : probes(probes), keepFor(keepFor) {}

    std::vector<Access> List(base::Context& ctx);
    void Forget();  // the next List probes again
    // Has the system ask for one that is missing, and shows its settings.
    base::Result<> Open(base::Context& ctx, std::string_view id);

private:
    // Fixed once constructed.
    Probes& probes;
    const Clock::duration keepFor;

    // Guarded by mutex, which is held during a probe: who comes meanwhile shares its result.
    std::mutex mutex;
    std::vector<Access> known;
    std::optional<Clock::time_point> readAt;
};

// By its id, without the blanks around that.
std::optional<Access> FindPermission(const std::vector<Access>& permissions, std::string_view id);

}  // namespace screen

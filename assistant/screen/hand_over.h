// The person and the agent share one pointer and one keyboard. This knows whose turn it is.
#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "assistant/screen/ports/ports.h"

namespace screen {

// Input that follows ours this closely is taken for its echo: a Mac cannot tell the two apart.
inline constexpr std::chrono::milliseconds OwnInputEcho{400};

inline constexpr base::ErrorKind ErrPersonHolds{
    "the person has the computer; it stays theirs until they hand it back"};

struct HoldChange {
    bool Held = false;
    std::string Summary{};                          // for the agent, when the computer comes back
    std::chrono::milliseconds ResumesAfterIdle{0};  // zero: only a hand-back ends the hold
};

struct IdleWatch {
    std::chrono::milliseconds After = std::chrono::seconds(30);
    std::chrono::milliseconds Every = std::chrono::seconds(1);
};

// Work that moves no pointer and presses no key goes on while the person uses the computer.
enum class Detect { No, PersonsUse };

// The part of a Controller that the person can take away. Safe to use from several threads.
class HandOver {
public:
    using Clock = base::Context::Clock;

    // Called without a lock and in the order of the changes: by whoever made one, or by the thread that is
    // still telling of the last. An automatic hand-back has a thread of its own.
    void SetOnHold(std::function<void(const HoldChange&)> listener);

    bool HeldByPerson() const;
    bool PersonWaitedOn() const;
    void TakeByPerson();  // until HandBack, also when it would have ended by itself
    void TakenByUse();    // until they have left the computer alone for a while
    void HandBack();

    // Waits while the person has the computer, and then fails: the screen may have changed.
    base::Result<> GatePerson(base::Context& ctx, Detect detect);
    // Of the agent's last input; none since a hand-back.
    std::optional<Clock::time_point> ActedAt() const;

protected:
    HandOver(const Ports& ports, IdleWatch watch) : ports(ports), watch(watch) {}
    ~HandOver() = default;
    void noteInput();

private:
    struct hold {
        int Number = 0;  // so that nobody who waits for one is confused by the next
        Clock::time_point Since{};
        bool UntilIdle = false;
    };
    using lock = std::unique_lock<std::mutex>;

    bool personActedSince(Clock::time_point moment) const;
    void resumeWhenLeft(std::stop_token stop);
    // These release the lock.
    void beginHold(lock& locked, bool untilIdle);
    void endHold(lock& locked, std::optional<Clock::duration> idle);
    void announce(lock& locked, const HoldChange& change);

    // Fixed once constructed.
    const Ports& ports;
    const IdleWatch watch;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::condition_variable_any changed;
    std::function<void(const HoldChange&)> onHold;
    std::deque<HoldChange> untold;  // the first is being told
    std::optional<hold> held;
    int holds = 0;
    int waiting = 0;
    std::optional<Clock::time_point> actedAt;

    std::jthread watcher;  // from the first hold that ends by itself; last, as it uses the fields above
};

}  // namespace screen

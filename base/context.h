// What a piece of work may still do. Whatever can wait takes a Context& first and ends when it does.
#pragma once
#include <any>
#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <typeindex>

#include "base/error.h"

namespace base {

inline constexpr ErrorKind ErrCancelled{"cancelled"};
inline constexpr ErrorKind ErrDeadline{"deadline exceeded"};

// Cancelled with a cause, or past its deadline. Safe to use from several threads. A child ends with its
// parent and must not outlive it; work that goes on in the background owns a Context of its own.
class Context {
public:
    using Clock = std::chrono::steady_clock;

    Context() = default;
    explicit Context(Context& parent) : Context(parent, Clock::time_point::max()) {}
    Context(Context& parent, Clock::time_point deadline);
    Context(Context& parent, Clock::duration limit) : Context(parent, after(limit)) {}
    Context(const Context&) = delete;

    // The first cause stays. Whatever the cause, it is of kind ErrCancelled (or ErrDeadline) too.
    void Cancel(Error why = ErrCancelled);
    bool Cancelled() const;
    std::optional<Error> Cause() const;  // none while the work may go on
    Result<> Check() const;              // for loops: TRY(ctx.Check());
    Clock::time_point Deadline() const { return deadline; }

    // Waits, at most until the Context ends; then its cause is the error.
    Result<> Sleep(Clock::duration time);

    // Runs `wake` once on the cancelling thread (at once when already cancelled), not at the deadline:
    // who waits also watches Deadline(). The subscription's end waits for a `wake` that is running.
    using Subscription = std::stop_callback<std::function<void()>>;
    [[nodiscard]] Subscription OnCancel(std::function<void()> wake) {
        return Subscription(source.get_token(), std::move(wake));
    }

    // Values that travel with the work, one of each type; children see their parents'. Set them before
    // others get to see the Context.
    template <typename T>
    void Set(T value) {
        values.insert_or_assign(std::type_index(typeid(T)), std::move(value));
    }
    template <typename T>
    const T* Get() const {
        auto found = values.find(std::type_index(typeid(T)));
        if (found != values.end()) return std::any_cast<T>(&found->second);
        return parent ? parent->Get<T>() : nullptr;
    }

private:
    static Clock::time_point after(Clock::duration time);  // from now; for ever is possible

    Context* const parent = nullptr;
    const Clock::time_point deadline = Clock::time_point::max();
    std::map<std::type_index, std::any> values;
    std::stop_source source;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::optional<Error> cause;

    std::optional<Subscription> link;  // last: gone before the fields it uses
};

}  // namespace base

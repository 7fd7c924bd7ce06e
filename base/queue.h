// How threads hand work to each other: a bounded queue whose both ends wait on a Context.
#pragma once
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "base/context.h"

namespace base {

inline constexpr ErrorKind ErrClosed{"queue closed"};

// Safe to use from several threads at both ends.
template <typename T>
class Queue {
public:
    explicit Queue(std::size_t capacity) : capacity(capacity) {}

    // Waits while the queue is full. ErrClosed after Close.
    Result<> Push(Context& ctx, T item) {
        auto wake = ctx.OnCancel([this] { wakeAll(); });
        std::unique_lock lock(mutex);
        if (!waitUntil(lock, ctx, [&] { return closed || items.size() < capacity; })) return *ctx.Cause();
        if (closed) return ErrClosed;
        items.push_back(std::move(item));
        changed.notify_all();
        return {};
    }

    // False when the queue is full or closed.
    bool TryPush(T item) {
        std::lock_guard lock(mutex);
        if (closed || items.size() >= capacity) return false;
        items.push_back(std::move(item));
        changed.notify_all();
        return true;
    }

    // Waits while the queue is empty. ErrClosed when it is closed and everything in it has been taken.
    Result<T> Pop(Context& ctx) {
        auto wake = ctx.OnCancel([this] { wakeAll(); });
        std::unique_lock lock(mutex);
        if (!waitUntil(lock, ctx, [&] { return closed || !items.empty(); })) return *ctx.Cause();
        if (items.empty()) return ErrClosed;
        return takeLocked();
    }

    std::optional<T> TryPop() {
        std::lock_guard lock(mutex);
        if (items.empty()) return std::nullopt;
        return takeLocked();
    }

    void Close() {
        std::lock_guard lock(mutex);
        closed = true;
        changed.notify_all();
    }

private:
    T takeLocked() {
        T item = std::move(items.front());
        items.pop_front();
        changed.notify_all();
        return item;
    }

    void wakeAll() {
        std::lock_guard lock(mutex);  // a waiter that has just tested its condition must not miss this
        changed.notify_all();
    }

    // False when the Context ended first.
    template <typename Ready>
    bool waitUntil(std::unique_lock<std::mutex>& lock, Context& ctx, Ready ready) {
        while (!ready()) {
            if (ctx.Cancelled()) return false;
            if (ctx.Deadline() == Context::Clock::time_point::max())
                changed.wait(lock);
            else
                changed.wait_until(lock, ctx.Deadline());
        }
        return true;
    }

    const std::size_t capacity;

    // Guarded by mutex.
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<T> items;
    bool closed = false;
};

}  // namespace base

// Something taken that has to be given back: an entry in a table, a subscription.
#pragma once
#include <functional>
#include <utility>

namespace base {

// Gives it back once: at Release, or at its own end.
class [[nodiscard]] Hold {
public:
    Hold() = default;  // of nothing
    explicit Hold(std::function<void()> release) : release(std::move(release)) {}
    Hold(Hold&& other) noexcept : release(std::exchange(other.release, nullptr)) {}
    Hold& operator=(Hold other) noexcept {
        std::swap(release, other.release);
        return *this;
    }
    ~Hold() { Release(); }

    void Release() {
        if (auto once = std::exchange(release, nullptr)) once();
    }

private:
    std::function<void()> release;
};

}  // namespace base

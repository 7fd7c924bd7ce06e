// Signals as ordinary function calls.
#pragma once
#include <functional>
#include <initializer_list>
#include <thread>
#include <vector>

#include "base/descriptor.h"

namespace base {

// While it lives, these signals call `onSignal` on a thread of its own instead of what they did before. Of
// several watchers of one signal the latest gets it; they end in the opposite order.
class SignalWatch {
public:
    SignalWatch(std::initializer_list<int> signals, std::function<void(int)> onSignal);
    ~SignalWatch();
    SignalWatch(const SignalWatch&) = delete;

private:
    struct replaced;
    std::vector<replaced> before;
    Pipe pipe;
    std::thread thread;
};

}  // namespace base

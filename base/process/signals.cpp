#include "base/process/signals.h"

#include <signal.h>

#include <array>
#include <atomic>

namespace base {
namespace {

// Where the handler tells each signal; 0: nobody watches. It may do little more than write to a pipe.
std::array<std::atomic<int>, 65> pipes;
std::atomic<int> telling;  // handlers at work now, on whatever threads

void tell(int signal) {
    telling++;
    auto error = errno;
    auto number = static_cast<unsigned char>(signal);
    if (int pipe = pipes[number]; pipe != 0) [[maybe_unused]]
        auto written = ::write(pipe, &number, 1);  // full: enough was told
    errno = error;
    telling--;
}

}  // namespace

struct SignalWatch::replaced {
    int Signal;
    int Pipe;
    struct sigaction Action;
};

SignalWatch::SignalWatch(std::initializer_list<int> signals, std::function<void(int)> onSignal) {
    auto made = NewPipe();
    if (!made) return;  // out of descriptors: the signals do what they did
    pipe = std::move(*made);
    ::fcntl(pipe.Write.Number(), F_SETFL, O_NONBLOCK);
    thread = std::thread([from = pipe.Read.Number(), onSignal = std::move(onSignal)] {
        for (unsigned char signal = 0;;) {
            auto count = ::read(from, &signal, 1);
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0 || signal == 0) return;
            onSignal(signal);
        }
    });
    for (int signal : signals) {
        auto& old = before.emplace_back();
        old.Signal = signal;
        old.Pipe = pipes[static_cast<std::size_t>(signal)].exchange(pipe.Write.Number());
        struct sigaction action {};
        action.sa_handler = tell;
        action.sa_flags = SA_RESTART;
        ::sigaction(signal, &action, &old.Action);
    }
}

SignalWatch::~SignalWatch() {
    for (auto old = before.rbegin(); old != before.rend(); old++) {
        ::sigaction(old->Signal, &old->Action, nullptr);
        pipes[static_cast<std::size_t>(old->Signal)] = old->Pipe;
    }
    while (telling > 0) std::this_thread::yield();  // one of them may still be about to write to our pipe
    if (!thread.joinable()) return;
    pipe.Write.Close();
    thread.join();
}

}  // namespace base

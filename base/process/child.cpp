/*
 * Starts a program along with a thread that watches for its end, and lets others wait for it or
 * kill its group. The watcher closes a pipe at the end, which poll sees on the descriptor from
 * Ended. Only Wait collects the status, under the mutex that KillGroup takes too, so no signal
 * goes to a pid already given back.
 */
#include "base/process/child.h"

#include <signal.h>
#include <sys/wait.h>

#include <algorithm>
#include <climits>
#include <system_error>

namespace base {

Result<std::unique_ptr<Child>> Child::Start(const ProcessOptions& options, const Streams& streams) {
    auto pipe = TRY(NewPipe());
    auto pid = TRY(Spawn(options, streams));
    // Without a watcher there is no Child to clean up later, so the handler kills and reaps the
    // program itself.
    try {
        return std::unique_ptr<Child>(new Child(pid, std::move(pipe)));
    } catch (const std::system_error& refused) {  // no more threads
        ::kill(-pid, SIGKILL);
        ::waitpid(pid, nullptr, 0);
        return Error(std::string("watch the program: ") + refused.what());
    }
}

Child::Child(pid_t pid, Pipe pipe)
    : pid(pid), ended(std::move(pipe.Read)), watcher([pid, signal = std::move(pipe.Write)]() mutable {
          // Only looks: until Wait takes the status, the pid and its group cannot become another program's.
          siginfo_t info;
          while (::waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOWAIT) < 0 && errno == EINTR) {
          }
          signal.Close();
      }) {}

Child::~Child() {
    pollfd end{ended.Number(), POLLIN, 0};
    // A limit of now only looks, without waiting.
    Poll({&end, 1}, Context::Clock::now());
    if (!end.revents) KillGroup();
    Wait();
}

void Child::KillGroup() {
    std::lock_guard lock(mutex);
    if (!reaped) ::kill(-pid, SIGKILL);
}

int Child::Wait() {
    pollfd end{ended.Number(), POLLIN, 0};
    while (!end.revents) Poll({&end, 1}, Context::Clock::time_point::max());
    std::lock_guard lock(mutex);
    // The first caller collects the status; later ones get the stored copy, as a second waitpid
    // would find nothing.
    if (!reaped) {
        ::waitpid(pid, &status, 0);
        reaped = true;
    }
    return status;
}

int ExitStatus(int waited) { return WIFSIGNALED(waited) ? 128 + WTERMSIG(waited) : WEXITSTATUS(waited); }

void Poll(std::span<pollfd> watched, Context::Clock::time_point until) {
    int limit = -1;
    if (until != Context::Clock::time_point::max()) {
        // Rounded up: 0.3 ms left gives 1, not a busy loop of polls with 0.
        auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Context::Clock::now()).count();
        limit = static_cast<int>(std::clamp<std::int64_t>(left, 0, INT_MAX));
    }
    for (auto& each : watched) each.revents = 0;
    // An error is an interruption or a lack of memory: the caller looks again.
    if (::poll(watched.data(), watched.size(), limit) < 0)
        for (auto& each : watched) each.revents = 0;
}

}  // namespace base

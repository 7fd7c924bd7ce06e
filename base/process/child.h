// What Run and Terminal share: watching over a started program. Others begin with base/process/process.h.
#pragma once
#include <poll.h>

#include <memory>
#include <mutex>
#include <span>
#include <thread>

#include "base/context.h"
#include "base/descriptor.h"
#include "base/process/spawn.h"

namespace base {

// A running program and its process group. Safe to use from several threads.
class Child {
public:
    static Result<std::unique_ptr<Child>> Start(const ProcessOptions& options, const Streams& streams);
    ~Child();  // kills the group when the program still runs
    Child(const Child&) = delete;

    pid_t Pid() const { return pid; }
    int Ended() const { return ended.Number(); }  // poll has something to tell of it once the program has ended
    void KillGroup();
    int Wait();  // until the program has ended; the answer is waitpid's

private:
    Child(pid_t pid, Pipe pipe);

    const pid_t pid;
    const Descriptor ended;

    // Guarded by mutex.
    std::mutex mutex;
    bool reaped = false;  // from then on the pid may be another program's
    int status = 0;

    std::jthread watcher;
};

// As shells tell it: 128 + the signal's number when one ended the program.
int ExitStatus(int waited);

// Lets poll notice that a Context was cancelled. Its deadline is the poll's own limit.
class CancelSignal {
public:
    CancelSignal(Context& ctx, Pipe pipe)
        : ends(std::move(pipe)), link(ctx.OnCancel([this] { ends.Write.Close(); })) {}
    int Number() const { return ends.Read.Number(); }

private:
    Pipe ends;
    Context::Subscription link;
};

// Waits until poll has something to tell of one of them, at the latest until `until`. A number of -1 is
// passed over.
void Poll(std::span<pollfd> watched, Context::Clock::time_point until);

}  // namespace base

// For whoever writes to another program.
#pragma once
#include <signal.h>

namespace base {

// While it lives, writing to a pipe that nobody reads any more is an error and not the end of this
// process. Holds for the thread that makes it.
class PipeSignalBlocked {
public:
    PipeSignalBlocked() {
        sigset_t waiting;
        sigpending(&waiting);
        wasWaiting = sigismember(&waiting, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &only, &before);
    }
    ~PipeSignalBlocked() {
        sigset_t waiting;
        sigpending(&waiting);
        int taken;
        if (!wasWaiting && sigismember(&waiting, SIGPIPE)) sigwait(&only, &taken);
        pthread_sigmask(SIG_SETMASK, &before, nullptr);
    }
    PipeSignalBlocked(const PipeSignalBlocked&) = delete;

private:
    const sigset_t only = [] {
        sigset_t set;
        sigemptyset(&set);
        sigaddset(&set, SIGPIPE);
        return set;
    }();
    sigset_t before;
    bool wasWaiting;
};

}  // namespace base

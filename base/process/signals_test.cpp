/*
 * Nests two watchers of SIGUSR1 and checks which one is called while the inner one lives and after
 * it ends; the callbacks run on the watchers' threads, so their words come back through a queue.
 */
#include "base/process/signals.h"

#include <gtest/gtest.h>
#include <signal.h>

#include "base/queue.h"

namespace base {
namespace {

TEST(SignalWatch, TheLatestWatcherGetsTheSignal) {
    Context ctx;
    Context limited(ctx, std::chrono::seconds(20));
    Queue<std::string> told(10);
    SignalWatch outer({SIGUSR1, SIGUSR2}, [&](int signal) { told.TryPush("outer " + std::to_string(signal)); });
    {
        SignalWatch inner({SIGUSR1}, [&](int signal) { told.TryPush("inner " + std::to_string(signal)); });
        raise(SIGUSR1);
        EXPECT_EQ(told.Pop(limited).value_or(""), "inner " + std::to_string(SIGUSR1));
        raise(SIGUSR2);
        EXPECT_EQ(told.Pop(limited).value_or(""), "outer " + std::to_string(SIGUSR2));
    }
    // The inner watcher's destructor has put the outer one's pipe back.
    raise(SIGUSR1);
    EXPECT_EQ(told.Pop(limited).value_or(""), "outer " + std::to_string(SIGUSR1));
}

}  // namespace
}  // namespace base

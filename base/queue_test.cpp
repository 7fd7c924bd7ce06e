/*
 * Checks the queue's order, its refusals and its waits. Where a call has to block, a jthread makes
 * it; these are declared after the queues and contexts they use, so they are joined before those
 * are destroyed.
 */
#include "base/queue.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>

namespace base {
namespace {

using namespace std::chrono_literals;

TEST(Queue, HandsOverEverythingInOrder) {
    Context ctx;
    // Room for 3 of 10000 items makes both ends wait for each other, and unique_ptr compiles only
    // if items are moved throughout.
    Queue<std::unique_ptr<int>> queue(3);
    std::jthread writer([&] {
        for (int i = 0; i < 10000; i++) ASSERT_TRUE(queue.Push(ctx, std::make_unique<int>(i)));
        queue.Close();
    });
    for (int i = 0; i < 10000; i++) ASSERT_EQ(**queue.Pop(ctx), i);
    EXPECT_TRUE(queue.Pop(ctx).error().Is(ErrClosed));
}

TEST(Queue, RefusesWhenFullOrClosed) {
    Context ctx;
    Queue<int> queue(1);
    EXPECT_FALSE(queue.TryPop());
    EXPECT_TRUE(queue.TryPush(1));
    EXPECT_FALSE(queue.TryPush(2));
    queue.Close();
    EXPECT_TRUE(queue.Push(ctx, 3).error().Is(ErrClosed));
    // What was accepted before Close is still handed out.
    EXPECT_EQ(queue.Pop(ctx).value(), 1);
    EXPECT_FALSE(queue.TryPush(4));
}

TEST(Queue, WaitsNoLongerThanItsContext) {
    Context ctx;
    Queue<int> empty(1), full(1);
    ASSERT_TRUE(full.TryPush(1));
    Context limited(ctx, 5ms);
    EXPECT_TRUE(empty.Pop(limited).error().Is(ErrDeadline));
    EXPECT_TRUE(full.Push(limited, 2).error().Is(ErrDeadline));
    std::jthread popping([&] { EXPECT_TRUE(empty.Pop(ctx).error().Is(ErrCancelled)); });
    std::jthread pushing([&] { EXPECT_TRUE(full.Push(ctx, 2).error().Is(ErrCancelled)); });
    // Both threads must end with ErrCancelled whether they were already waiting or come to the
    // queue only after this.
    ctx.Cancel();
}

TEST(Queue, CloseWakesThoseWhoWait) {
    Context ctx;
    Queue<int> empty(1);
    std::jthread popping([&] { EXPECT_TRUE(empty.Pop(ctx).error().Is(ErrClosed)); });
    empty.Close();
}

}  // namespace
}  // namespace base

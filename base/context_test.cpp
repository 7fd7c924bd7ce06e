/*
 * Checks how a Context ends, which cause it then reports, and what children take from their
 * parents. Deadlines are negative or a few milliseconds, so the tests hardly wait.
 */
#include "base/context.h"

#include <gtest/gtest.h>

#include <thread>

namespace base {
namespace {

using namespace std::chrono_literals;

TEST(Context, EndsWithItsParentAndTheFirstCause) {
    Context parent;
    Context child(parent), sibling(parent);
    sibling.Cancel(Error("sibling only"));
    EXPECT_FALSE(parent.Cancelled());
    EXPECT_TRUE(child.Check());

    parent.Cancel(Error("stop pressed"));
    parent.Cancel(Error("too late"));
    EXPECT_TRUE(child.Cancelled());
    EXPECT_EQ(child.Cause()->Text(), "stop pressed");
    EXPECT_TRUE(child.Cause()->Is(ErrCancelled));
    EXPECT_EQ(sibling.Cause()->Text(), "sibling only");
    // A child made after the end starts out cancelled, with the same cause.
    Context late(child);
    EXPECT_EQ(late.Check().error().Text(), "stop pressed");
}

TEST(Context, TellsADeadlineFromACancellation) {
    Context parent;
    // The negative limit puts the deadline in the past at once. The child's hour is cut down to
    // it, because a child takes the earlier of both deadlines.
    Context past(parent, -1s);
    Context child(past, 1h);
    EXPECT_TRUE(child.Cancelled());
    EXPECT_TRUE(child.Cause()->Is(ErrDeadline));
    EXPECT_FALSE(child.Cause()->Is(ErrCancelled));
    past.Cancel();  // too late to be the cause
    EXPECT_TRUE(child.Cause()->Is(ErrDeadline));
    EXPECT_FALSE(past.Cause()->Is(ErrCancelled));
    Context endless(parent, Context::Clock::duration::max());
    EXPECT_FALSE(endless.Cancelled());
}

TEST(Context, SleepsUntilItEnds) {
    Context ctx;
    EXPECT_TRUE(ctx.Sleep(1ms));
    Context limited(ctx, 5ms);
    EXPECT_TRUE(limited.Sleep(Context::Clock::duration::max()).error().Is(ErrDeadline));
    // Whether the cancel comes before the sleep or during it makes no difference, as a stop
    // already requested ends the wait too.
    std::jthread other([&] { ctx.Cancel(); });
    EXPECT_TRUE(ctx.Sleep(1h).error().Is(ErrCancelled));
}

TEST(Context, WakesSubscribersOnceAndOnlyWhileTheyCare) {
    Context ctx;
    int woken = 0, ignored = 0;
    auto stays = ctx.OnCancel([&] { woken++; });
    {
        auto leaves = ctx.OnCancel([&] { ignored++; });
    }
    ctx.Cancel();
    ctx.Cancel();
    // Subscribing after the cancel runs the function immediately: 1 from the first subscription
    // and 10 from this one make 11, and the second Cancel adds nothing.
    auto late = ctx.OnCancel([&] { woken += 10; });
    EXPECT_EQ(woken, 11);
    EXPECT_EQ(ignored, 0);
}

TEST(Context, ChildrenSeeTheirParentsValues) {
    Context parent;
    parent.Set(std::string("outer"));
    parent.Set(7);
    Context child(parent);
    child.Set(std::string("inner"));
    EXPECT_EQ(*child.Get<std::string>(), "inner");
    EXPECT_EQ(*parent.Get<std::string>(), "outer");
    // The child holds no int, so the lookup goes on to its parent.
    EXPECT_EQ(*child.Get<int>(), 7);
    EXPECT_FALSE(child.Get<double>());
}

}  // namespace
}  // namespace base

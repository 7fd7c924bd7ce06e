/*
 * Checks the gates of a controller: what each scope allows, how long a stop lasts, how events are
 * counted and forgotten, and which records count as input. An empty expected text means that the
 * gate lets the call pass.
 */
#include "assistant/screen/test_controller.h"

namespace screen {
namespace {

using Gates = ControlledDesktop;

TEST_F(Gates, FollowTheScope) {
    const std::string off = "computer control is off for this session";
    // The empty scope stands for one that was never chosen, and allows looking. "Full" gets no
    // control because the comparison is exact, capitals included.
    const struct {
        std::string scope, look, act;
    } cases[] = {
        {"", "", off},
        {"none", off, off},
        {"browser", "", off},
        {"Full", "", off},
        {"screen", "",
         "this session may look at the screen but not control it; the user can raise the scope to full"},
        {"full", "", ""},
    };
    for (const auto& c : cases) {
        control.SetScope(c.scope);
        EXPECT_EQ(Failure(control.AllowView()), c.look) << c.scope;
        EXPECT_EQ(Failure(control.PermittedView()), c.act) << c.scope;
        EXPECT_EQ(Failure(control.Allow(ctx)), c.act) << c.scope;
    }
}

TEST_F(Gates, AStopLastsUntilAScopeIsChosen) {
    control.Stop();
    // "none" does not end the stop, and the gates below report the stop, not that control is off.
    control.SetScope(ScopeNone);
    EXPECT_THAT(Failure(control.AllowView()), StartsWith("computer control was stopped by the user"));
    EXPECT_THAT(Failure(control.Allow(ctx)), StartsWith("computer control was stopped by the user"));
    control.SetScope(ScopeFull);
    EXPECT_EQ(Failure(control.Allow(ctx)), "");
}

TEST_F(Gates, CountTheEventsOfAMinute) {
    for (int event = 0; event < 240; ++event) {
        // PermittedView is called as often as Permitted but uses up none of the 240.
        ASSERT_TRUE(control.PermittedView());
        ASSERT_TRUE(control.Permitted());
    }
    // The number stays at 240 the second time, which shows that a refused event is not counted.
    for (int refused = 0; refused < 2; ++refused)
        EXPECT_THAT(Failure(control.Permitted()),
                    StartsWith("too many input events in the last minute (240);"));
    EXPECT_TRUE(control.AllowView());
}

TEST_F(Gates, ForgetOldEvents) {
    // With a window of zero each event has expired by the next call, so 300 pass where the usual
    // limit is 240.
    Controller brisk(computer, {.RateWindow = 0s});
    brisk.SetScope(ScopeFull);
    for (int event = 0; event < 300; ++event) ASSERT_TRUE(brisk.Permitted());
}

TEST_F(Gates, OnlyInputCountsAsHavingActed) {
    // A background action reaches the listener, yet leaves ActedAt empty, so it cannot lead to a
    // hold by the person.
    control.RecordInBackground({"inspect", "read"});
    EXPECT_FALSE(control.ActedAt());
    control.Record({"key", "pressed a"});
    EXPECT_TRUE(control.ActedAt());
    EXPECT_THAT(told, ElementsAre("inspect: read", "key: pressed a"));
}

}  // namespace
}  // namespace screen

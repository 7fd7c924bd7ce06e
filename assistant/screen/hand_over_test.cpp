#include <future>

#include "assistant/screen/test_controller.h"
#include "base/queue.h"

namespace screen {
namespace {

constexpr auto handedBack = "the person used the computer and has handed it back; this action was not done";
constexpr auto stillTheirs = "the person has the computer; it stays theirs until they hand it back";

// Before the controller, whose thread tells of changes to the last.
struct listening {
    base::Queue<HoldChange> changes{100};
};

class HandingOver : protected listening, public ControlledDesktop {
protected:
    HandingOver() : ControlledDesktop({.Idle = {.After = 20ms, .Every = 2ms}}) {
        desktop.SinceAnyInput = 0s;  // they keep working
        desktop.Start("Notes");
        control.SetOnHold([this](const HoldChange& change) { EXPECT_TRUE(changes.Push(ctx, change)); });
    }

    HoldChange nextChange() {
        base::Context limited(ctx, test::Limit);
        return changes.Pop(limited).value();
    }
    void setIdle(std::optional<IdlePort::Duration> idle) {
        desktop.Change([&] { desktop.SinceAnyInput = idle; });
    }
    std::future<std::string> actInBackground(base::Context& run) {
        return std::async(std::launch::async, [&] { return Failure(control.Allow(run)); });
    }
    // The gate's answer, without waiting for a hand-back.
    std::string gate(Detect detect) {
        base::Context over(ctx, 0s);
        return Failure(control.GatePerson(over, detect));
    }
};

TEST_F(HandingOver, AnActionWaitsAndIsThenNotDone) {
    control.HandBack();
    control.TakeByPerson();
    control.TakeByPerson();
    control.TakenByUse();
    const auto taken = nextChange();
    EXPECT_TRUE(taken.Held);
    EXPECT_EQ(taken.ResumesAfterIdle, 0s);
    EXPECT_FALSE(changes.TryPop());

    auto action = actInBackground(ctx);
    ASSERT_TRUE(test::Eventually([&] { return control.PersonWaitedOn(); }));
    control.HandBack();
    control.TakeByPerson();  // a new hold does not keep those who waited for the last
    EXPECT_THAT(action.get(), StartsWith(handedBack));
    EXPECT_THAT(
        nextChange().Summary,
        testing::MatchesRegex("The person used the computer themselves for [0-9]+s and handed it back. "
                              "The screen may have changed: take a screenshot to see it before acting."));
}

TEST_F(HandingOver, TheWaitEndsWithTheRun) {
    control.TakeByPerson();
    base::Context run;
    auto action = actInBackground(run);
    ASSERT_TRUE(test::Eventually([&] { return control.PersonWaitedOn(); }));
    run.Cancel();
    EXPECT_EQ(action.get(), stillTheirs);
    EXPECT_FALSE(control.PersonWaitedOn());
    EXPECT_TRUE(control.HeldByPerson());
}

TEST_F(HandingOver, AClickAfterTheAgentsInputTakesTheComputer) {
    desktop.PersonClicks();
    EXPECT_EQ(gate(Detect::PersonsUse), "") << "the agent has not acted yet";
    control.Record({"click"});
    waitOutEcho();
    EXPECT_EQ(gate(Detect::PersonsUse), "") << "that click came first";

    desktop.PersonClicks();
    EXPECT_EQ(gate(Detect::No), "");
    EXPECT_EQ(gate(Detect::PersonsUse), stillTheirs);
    EXPECT_EQ(nextChange().ResumesAfterIdle, 20ms);

    control.HandBack();
    desktop.PersonClicks();
    EXPECT_EQ(gate(Detect::PersonsUse), "") << "the agent has not acted since";
}

TEST_F(HandingOver, WritingToTheAgentTakesNothing) {
    desktop.Start("Kovo Wenlo").Bundle = OwnBundle;
    control.Record({"click"});
    waitOutEcho();
    desktop.PersonClicks();
    EXPECT_EQ(gate(Detect::PersonsUse), "");
}

TEST_F(HandingOver, ComesBackWhenThePersonLeavesItAlone) {
    for (int round = 0; round < 2; ++round) {
        setIdle(0s);
        control.TakenByUse();
        EXPECT_TRUE(nextChange().Held);
        base::Context aWhile(ctx, 100ms);
        EXPECT_EQ(Failure(control.Allow(aWhile)), stillTheirs);

        setIdle(1h);
        const auto back = nextChange();
        EXPECT_FALSE(back.Held);
        EXPECT_THAT(back.Summary, HasSubstr("themselves, then left it alone for 0s, so you carry on ("));
    }
}

TEST_F(HandingOver, StaysWhenItIsKept) {
    control.TakenByUse();
    control.TakeByPerson();
    EXPECT_EQ(nextChange().ResumesAfterIdle, 20ms);
    EXPECT_EQ(nextChange().ResumesAfterIdle, 0s);
    setIdle(1h);
    base::Context aWhile(ctx, 100ms);
    EXPECT_EQ(Failure(control.Allow(aWhile)), stillTheirs);
}

TEST_F(HandingOver, PromisesNoReturnWithoutAnIdleClock) {
    setIdle(std::nullopt);
    control.TakenByUse();
    EXPECT_EQ(nextChange().ResumesAfterIdle, 0s);
}

TEST_F(HandingOver, ChangesAreToldInTheirOrder) {
    control.TakeByPerson();
    std::vector<bool> held;
    control.SetOnHold([&](const HoldChange& change) {
        if (!change.Held) std::jthread([&] { control.TakeByPerson(); }).join();
        held.push_back(change.Held);
    });
    control.HandBack();
    EXPECT_THAT(held, ElementsAre(false, true));
}

}  // namespace
}  // namespace screen

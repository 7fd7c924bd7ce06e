/*
 * Checks what a chat's run is told, and in which order, when things are taken and handed back and
 * when runs begin, end or replace each other. The fixture turns each callback into a line of text
 * and adds one device that gives back the "tab" key.
 */
#include "desktop/ui/computer/holds.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

class PersonHolds : public testing::Test {
protected:
    PersonHolds() {
        // Only "tab" comes back when everything is asked for; a "screen" entry needs its own
        // HandedBack.
        holds.AddHandBack([this](const auto& chat, const auto& note) { holds.HandedBack(chat, "tab", note); });
    }

    base::Hold Attach(const std::string& run) {
        const auto changed = [this, run](const ui::Holding& now) {
            told.push_back(now.HeldBy.empty() ? run + " resumes"
                                              : fmt::format("{} waits for {}, {} s", run, now.HeldBy,
                                                            now.ResumeAfterIdle.count()));
        };
        return holds.Attach("chat",
                            {changed, [this, run](auto& note) { told.push_back(run + " hears " + note); }});
    }

    std::vector<std::string> told;
    ui::PersonHolds holds;
};

TEST_F(PersonHolds, ARunWaitsUntilEverythingIsBack) {
    const auto run = Attach("run");
    holds.TookUntilIdle("chat", "screen", "the screen", 29'600ms);
    // A hold without an idle time turns the 30 s into 0 s until it is back.
    holds.TookUntilIdle("chat", "tab", "the browser");
    // Another chat's hold must add no line, and neither must the second hand-back of the tab
    // below.
    holds.TookUntilIdle("other chat", "tab", "the browser");
    holds.HandedBack("chat", "tab", "signed in");
    holds.HandedBack("chat", "tab", "once more");
    holds.HandedBack("chat", "screen", "");
    EXPECT_THAT(told,
                ElementsAre("run waits for the screen, 30 s", "run waits for the browser and the screen, 0 s",
                            "run hears signed in", "run waits for the screen, 30 s", "run resumes"));
}

TEST_F(PersonHolds, WhatIsHeldComesBackWhenARunBeginsAndWhenItEnds) {
    holds.TookUntilIdle("chat", "tab", "the browser");
    auto run = Attach("run");
    // The note comes before the resume, so the run knows what happened when it goes on.
    EXPECT_THAT(told, ElementsAre("run hears started the task's next turn", "run resumes"));

    holds.TookUntilIdle("chat", "tab", "the browser");
    told.clear();
    // The run is detached before its things are handed back, so the browser is released and yet
    // nothing is told.
    run.Release();
    EXPECT_EQ(holds.Holding("chat").HeldBy, "");
    EXPECT_FALSE(holds.Reply("chat", "too late"));
    EXPECT_THAT(told, ElementsAre());
}

TEST_F(PersonHolds, AReplacedRunIsNotLeftWaitingAndItsEndHandsNothingBack) {
    auto old = Attach("old");
    holds.TookUntilIdle("chat", "tab", "the browser");
    const auto newer = Attach("new");
    EXPECT_THAT(told, testing::Contains("old resumes"));

    told.clear();
    holds.TookUntilIdle("chat", "tab", "the browser");
    // The old Hold finds a newer run filed and leaves the browser with the person.
    old.Release();
    EXPECT_TRUE(holds.Reply("chat", " wait "));
    EXPECT_THAT(told, ElementsAre("new waits for the browser, 0 s", "new hears wait"));
}

}  // namespace

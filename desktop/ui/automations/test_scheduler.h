// A real scheduler whose clock and runs a test holds in its hand.
#pragma once
#include <gmock/gmock.h>

#include <atomic>

#include "desktop/ui/automations/scheduler.h"
#include "testing/home.h"
#include "testing/server.h"

namespace ui {

struct SchedulerTest : testing::Test {
    struct begun {
        ScheduledTask Task;
        RunCause Cause;
    };

    base::Time Now() const { return base::Time::Unix(Clock); }
    void Pass(std::chrono::seconds time) { Clock += time.count(); }

    SchedulerOptions Options() {
        const auto runner = [this](base::Context& ctx, const ScheduledTask& task, const RunCause& cause,
                                   RunReport& report) -> base::Result<> {
            Begun.TryPush({task, cause});
            report.Reply = TRY(Replies.Pop(ctx));
            report.Work = Work;
            report.Skipped = Skipped;
            if (report.Reply.empty()) return base::Error("it failed");
            return {};
        };
        return {.Path = File,
                .Runner = runner,
                .ChatBusy = [this](const std::string&) { return ChatsBusy.load(); },
                .Now = [this] { return Now(); },
                .LastActivity = [this] { return base::Time::Unix(Activity); }};
    }

    std::string Add(std::string schedule, ScheduleChange spec = {.Context = "fresh"}) {
        spec.Prompt = "work";
        spec.Schedule = std::move(schedule);
        return Schedules->Add(spec).value().ID;
    }
    ScheduleState State(const std::string& id) { return Schedules->State(id).value(); }
    begun NextBegun() {
        base::Context background;
        base::Context limited(background, std::chrono::seconds(60));
        return Begun.Pop(limited).value();
    }
    // Ends the one run that is going; without a reply it fails.
    ScheduleState Finish(const std::string& id, std::string reply = "Done.") {
        Replies.TryPush(std::move(reply));
        EXPECT_TRUE(test::Eventually([&] { return !State(id).Running; }));
        return State(id);
    }

    const test::TemporaryHome Home;
    const std::string File = Home.File("tasks.json");
    std::atomic<std::int64_t> Clock = 1'800'000'000, Activity = 0;
    std::atomic<bool> ChatsBusy = false;
    base::Queue<begun> Begun{1000};
    base::Queue<std::string> Replies{1000};
    // What a run tells which ends from now on.
    std::shared_ptr<assistant::RunWork> Work;
    std::atomic<std::int64_t> Skipped = 0;
    std::unique_ptr<Scheduler> Schedules = std::make_unique<Scheduler>(Options());
};

}  // namespace ui

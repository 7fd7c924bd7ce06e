#include "desktop/ui/automations/schedule.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/json/json.h"
#include "testing/home.h"

namespace ui {
namespace {

TEST(Schedule, HoldsToTheTableThatThePageReadsToo) {
    const auto table = json::Parse(files::Read(SCHEDULE_CASES).value()).value();
    const test::Variable zone("TZ", std::string(json::Text(json::Find(table, "zone"))));
    ::tzset();
    ASSERT_FALSE(table.at("cases").as_array().empty());
    for (const auto& each : table.at("cases").as_array()) {
        const auto field = [&](std::string_view key) { return std::string(json::Text(json::Find(each, key))); };
        SCOPED_TRACE(json::Write(each));
        const auto next = ParseSchedule(field("schedule"), base::Time::Parse(field("now")).value());
        ASSERT_EQ(next.has_value(), field("error").empty());
        if (!next) {
            EXPECT_THAT(next.error().Text(), testing::StartsWith(field("error")));
            continue;
        }
        EXPECT_EQ(next->At.IsZero() ? "" : next->At.Text(), field("next"));
        EXPECT_EQ(next->Recurring, !json::Find(each, "once"));
        if (!field("summary").empty()) {
            EXPECT_EQ(ScheduleSummary(field("schedule")), field("summary"));
        }
    }
}

TEST(Schedule, LosesAndRepeatsNoRunOnAJourney) {
    const test::Variable here("TZ", "Asia/Tokyo");
    const struct {
        std::string_view Schedule, Planned, Now, Want, LastRun = "2026-08-24T09:05:00+09:00";
    } cases[] = {
        // From Berlin: there it would be 16:00 here, and here 09:00 has passed already.
        {"@weekly mon 09:00", "2026-08-31T09:00:00+02:00", "2026-08-31T10:00:00+09:00",
         "2026-08-31T09:00:00+09:00"},
        {"@weekly mon 09:00", "2026-08-31T09:00:00+02:00", "2026-08-31T08:00:00+09:00",
         "2026-08-31T09:00:00+09:00"},
        // From Honolulu
        {"@monthly 1 09:00", "2026-09-01T09:00:00-10:00", "2026-09-01T12:00:00+09:00",
         "2026-09-01T09:00:00+09:00"},
        {"@weekly mon 09:00", "2026-09-07T09:00:00+09:00", "2026-08-31T10:00:00+09:00",
         "2026-09-07T09:00:00+09:00"},
        // From Auckland, where it has run on this day, and then planned here.
        {"@daily 09:00", "2026-09-01T09:00:00+12:00", "2026-08-31T08:00:00+09:00", "2026-09-01T09:00:00+09:00",
         "2026-08-31T09:05:00+12:00"},
        {"@daily 09:00", "2026-09-01T09:00:00+09:00", "2026-08-31T08:00:00+09:00", "2026-09-01T09:00:00+09:00",
         "2026-08-31T09:05:00+12:00"},
        // A clock that was a day ahead.
        {"@daily 09:00", "2026-09-02T09:00:00+09:00", "2026-08-31T10:00:00+09:00", "2026-09-01T09:00:00+09:00",
         "2026-09-01T09:05:00+09:00"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(PlannedAnew(c.Schedule, *base::Time::Parse(c.Planned), *base::Time::Parse(c.LastRun),
                              *base::Time::Parse(c.Now))
                      .Text(),
                  c.Want)
            << c.Planned;
}

TEST(Schedule, TellsALateRunWhichDaysItStandsFor) {
    const test::Variable here("TZ", "Europe/Berlin");
    ::tzset();
    const struct {
        std::string_view Schedule, Due, Now;
        std::vector<std::string> Want;  // none: it is told nothing
    } cases[] = {
        {"@daily 22:00", "2026-12-21T22:00:00+01:00", "2026-12-21T22:05:00+01:00", {}},
        {"@daily 22:00",
         "2026-12-21T22:00:00+01:00",
         "2026-12-22T08:00:00+01:00",
         {"due on Monday, 21 December, 22:00, and begins only now, on Tuesday, 22 December, 08:00. Where",
          "mean the day on which"}},
        {"@daily 22:00",
         "2026-12-21T22:00:00+01:00",
         "2026-12-24T08:00:00+01:00",
         {"due on Monday, 21 December", "the last one on Wednesday, 23 December, 22:00. Where",
          "mean each day"}},
        {"@at 2026-12-21T22:00:00+01:00",
         "2026-12-21T22:00:00+01:00",
         "2026-12-24T08:00:00+01:00",
         {"mean the day on which"}},
        {"@idle 2h", "2026-12-21T22:00:00+01:00", "2026-12-24T08:00:00+01:00", {"mean the day on which"}},
    };
    for (const auto& c : cases) {
        const auto note = LatenessNote(c.Schedule, *base::Time::Parse(c.Due), *base::Time::Parse(c.Now));
        EXPECT_EQ(note.empty(), c.Want.empty()) << note;
        for (const auto& part : c.Want) EXPECT_THAT(note, testing::HasSubstr(part)) << c.Schedule;
    }
}

TEST(Schedule, ComesOfATriggerAndATime) {
    const struct {
        std::string_view Trigger, Time, Want;
    } cases[] = {
        {" Webhook", "", "@webhook"},
        {"", "@every 1h", "@every 1h"},
        {"folder", "@daily 09:00", "a folder trigger takes no schedule"},
        {"schedule", "@manual", "a schedule trigger needs a time"},
        {"mail", "", "the trigger must be"},
    };
    for (const auto& c : cases) {
        const auto spec = TriggerSpec(c.Trigger, c.Time);
        EXPECT_THAT(spec ? *spec : spec.error().Text(), testing::StartsWith(c.Want));
    }
}

}  // namespace
}  // namespace ui

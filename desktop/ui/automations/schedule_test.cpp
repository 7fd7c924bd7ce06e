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

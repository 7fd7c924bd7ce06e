/*
 * Runs the spool on real files in a temporary home and compares the event ids found in each
 * segment. Limits are multiples of one line's length, so a handful of events is enough to cause
 * sealing and dropping.
 */
#include "telemetry/event_spool.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "testing/home.h"

namespace telemetry {
namespace {

sdk::WenloRequestEvent event(std::string id) { return {.EventID = std::move(id), .Model = "m"}; }
// The 1 is for the newline. It fits only events whose id is as long as "1".
const auto lineBytes = json::Write(event("1")).size() + 1;

class EventSpool : public testing::Test {
protected:
    // The events of each segment, the oldest segment first.
    static std::vector<std::string> segments(RequestEventSpool& spool) {
        std::vector<std::string> all;
        for (const auto& segment : spool.Sealed()) {
            // Ids are joined, so a segment with events 1 and 2 reads "12".
            auto& ids = all.emplace_back();
            auto events = spool.LoadSegment(segment);
            EXPECT_TRUE(events) << segment;
            for (const auto& event : *events) ids += event.EventID;
        }
        return all;
    }
    using list = std::vector<std::string>;

    test::TemporaryHome home;
    const std::string dir = home.File(".kovowenlo");
    const std::string active = dir + "/request-events.jsonl";
};

TEST_F(EventSpool, SealsTheFileThatAnEventWouldOverfill) {
    RequestEventSpool spool(dir, {.SegmentBytes = 2 * lineBytes});
    // With no active file yet, this must not leave a segment.
    spool.SealActive();
    // Two lines fill the file exactly, so 3 and 5 each seal the pair before them. 5 stays in the
    // active file and is not listed.
    for (auto id : {"1", "2", "3", "4", "5"}) spool.Append(event(id));
    EXPECT_EQ(segments(spool), (list{"12", "34"}));
    EXPECT_EQ(files::Stat(active)->Mode, 0600u);

    spool.Append(event(std::string(3 * lineBytes, 'x')));  // alone in its file, but kept
    spool.Append(event("6"));
    EXPECT_EQ(segments(spool), (list{"12", "34", "5", std::string(3 * lineBytes, 'x')}));

    spool.Clear();
    EXPECT_TRUE(files::List(dir)->empty());
}

TEST_F(EventSpool, DropsTheOldestSegmentsOverItsBudget) {
    RequestEventSpool spool(dir, {.SegmentBytes = lineBytes, .MaxBytes = 2 * lineBytes});
    // Each event seals the one before. When 4 seals 3, three segments exceed the budget of two and
    // 1 goes; 4 is still active.
    for (auto id : {"1", "2", "3", "4"}) spool.Append(event(id));
    EXPECT_EQ(segments(spool), (list{"2", "3"}));
}

TEST_F(EventSpool, LosesOnlyTheEventThatWasBeingWrittenWhenTheProcessDied) {
    RequestEventSpool before(dir);
    before.Append(event("1"));
    ASSERT_TRUE(files::Append(active, R"({"event_id":"half)"));

    RequestEventSpool after(dir);
    after.Append(event("2"));
    // One byte over what the loader accepts, so this line is passed over while 3 behind it
    // survives.
    ASSERT_TRUE(files::Append(active, std::string((1 << 20) + 1, 'x') + "\n"));
    after.Append(event("3"));
    after.SealActive();
    EXPECT_EQ(segments(after), (list{"123"}));
}

TEST_F(EventSpool, DoesNotTakeAnUnreadableSegmentForAnEmptyOne) {
    // A folder with a segment's name is listed but can't be read as a file.
    ASSERT_TRUE(files::MakeFolders(dir + "/request-events.00000000000000000001.jsonl"));
    RequestEventSpool spool(dir);
    ASSERT_EQ(spool.Sealed().size(), 1u);
    EXPECT_FALSE(spool.LoadSegment(spool.Sealed()[0]));
}

}  // namespace
}  // namespace telemetry

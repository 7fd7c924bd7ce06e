/*
 * Exercises the usage counters through their public calls: what a recorded request does to the
 * summary, what a flush leaves in usage.json, and how keys are joined and split. The tests of the
 * file open stores with NewUsageStore, which looks in the home folder that the fixture provides.
 * There a second store on the same file shows what the first one wrote.
 */
#include "telemetry/usage_store.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "testing/home.h"
#include "testing/server.h"

namespace telemetry {
namespace {

using namespace std::chrono_literals;

class Usage : public testing::Test {
protected:
    std::string fileText() { return files::Read(file).value_or("(none)"); }

    // Declared before `file`, whose initialiser asks it for the path.
    test::TemporaryHome home;
    const std::string file = home.File(".kovowenlo/usage.json");
};

TEST_F(Usage, CountsEachRequestInTheBucketOfItsFirstToken) {
    // Upper bounds belong to their bucket and are compared in whole milliseconds: 100900us counts
    // as 100 and stays in bucket 0, 101ms moves to bucket 1. A negative time counts as zero.
    const struct {
        std::chrono::nanoseconds ttft;
        std::size_t bucket;
    } cases[] = {{-5ms, 0},  {0ms, 0}, {100ms, 0},  {100900us, 0}, {101ms, 1},  {250ms, 1},
                 {500ms, 2}, {1s, 3},  {2500ms, 4}, {5000ms, 5},   {5001ms, 6}, {24h, 6}};
    for (const auto& c : cases) {
        UsageStore store("");
        store.Record("m", "", "cloud", 1, 2, -3ms, c.ttft);
        auto summary = store.Summary();
        EXPECT_EQ(summary.Latency.Buckets[c.bucket].Count, 1u) << c.ttft.count();
        EXPECT_EQ(summary.Latency.Buckets[c.bucket].Percent, 100) << c.ttft.count();
        // The mean keeps the fraction that the choice of bucket drops: 100900us gives 100.9.
        EXPECT_EQ(summary.MeanTTFTMillis, std::max(0.0, c.ttft.count() / 1e6));
        EXPECT_EQ(summary.Models[0].TokensPerSecond, 0) << "a negative duration adds nothing";
    }
}

TEST_F(Usage, KeepsItsCountersInTheFile) {
    ASSERT_TRUE(files::MakeFolders(home.File(".kovowenlo")));
    // Two records share one key and are not added up: 7 requests come back below, not 8. The
    // second has eight buckets, one more than LatencyCounts holds.
    ASSERT_TRUE(files::Write(file, R"([
        {"model":"m","requests":1,"latency_buckets":[1]},
        {"model":"m","requests":7,"eval_tokens":30,"eval_duration_ns":2000000000,"first_seen_unix":1700000000,
         "last_used_unix":1700000060,"latency_buckets":[1,2,3,4,5,6,7,8]}])"));
    auto store = NewUsageStore();
    // Counts that name no model are dropped, so the flush finds nothing to add and leaves the text
    // with its own indentation.
    store->Record("", "", "cloud", 1, 1, 1s, 1s);
    store->RecordFailure("", "", "cloud");
    EXPECT_TRUE(store->Flush());
    EXPECT_TRUE(fileText().starts_with("[\n        {")) << "written though nothing had changed";

    store->RecordFailure("m", "", "cloud");
    store->RecordFailure("m", "e", "");
    store->Record("a", "", "cloud", 5, 6, 1999999ns, 1500us);
    EXPECT_EQ(store->EarliestUse().UnixSeconds(), 1700000000);
    ASSERT_TRUE(store->Flush());
    auto written = json::Read<std::vector<UsageRecord>>(fileText());
    ASSERT_TRUE(written);
    std::vector<std::string> order;
    for (const auto& record : *written)
        order.push_back(record.Model + "/" + record.Engine + "/" + record.Source);
    EXPECT_EQ(order, (std::vector<std::string>{"a//cloud", "m/e/", "m//cloud", "m//"}));
    // The record's eighth bucket is gone, and `failures`, being zero, is left out.
    EXPECT_TRUE(
        fileText().ends_with("\"requests\": 7,\n    \"prompt_tokens\": 0,\n    \"eval_tokens\": 30,\n"
                             "    \"eval_duration_ns\": 2000000000,\n    \"ttft_ns\": 0,\n"
                             "    \"first_seen_unix\": 1700000000,\n    \"last_used_unix\": 1700000060,\n"
                             "    \"latency_buckets\": [\n      1,\n      2,\n      3,\n      4,\n"
                             "      5,\n      6,\n      7\n    ]\n  }\n]"))
        << fileText();

    auto again = NewUsageStore();
    EXPECT_EQ(again->Cumulative(), store->Cumulative());
    // Durations are cut to whole milliseconds, not rounded: 1999999ns and 1500us both give 1. The
    // key is written in two pieces because a hex escape would swallow the "c" of "cloud" as
    // another digit.
    EXPECT_EQ(
        again->Cumulative()["a\x1f\x1f"
                            "cloud"],
        (Counts{.Requests = 1, .PromptTokens = 5, .EvalTokens = 6, .EvalDurationMS = 1, .TTFTMillis = 1}));
}

TEST_F(Usage, SummarisesTheMostUsedFirst) {
    UsageStore store("");
    EXPECT_EQ(store.Summary().Latency.Buckets.size(), 7u);
    EXPECT_EQ(store.Summary().MeanTTFTMillis, 0);
    // "z" leads with two of four requests, hence 50 percent. "a" and "b" tie on requests, and "a"
    // comes first although "b" has more tokens. The speed of "b" leaves its prompt out: 20 tokens
    // in 2 seconds are 10.
    store.Record("b", "", "cloud", 10, 20, 2s, 150ms);
    store.Record("a", "", "cloud", 1, 1, 0s, 250ms);
    store.Record("z", "", "cloud", 1, 1, 1s, 1ms);
    store.Record("z", "", "cloud", 1, 1, 1s, 2ms);
    auto summary = store.Summary();
    EXPECT_EQ(summary.TotalTokens, 36u);
    ASSERT_EQ(summary.Models.size(), 3u);
    EXPECT_EQ(summary.Models[0].Model, "z");
    EXPECT_EQ(summary.Models[0].MeanTTFTMillis, 1.5);
    EXPECT_EQ(summary.Models[0].UsageSharePercent, 50);
    EXPECT_EQ(summary.Models[1].Model, "a");
    EXPECT_EQ(summary.Models[2].TokensPerSecond, 10);
    EXPECT_TRUE(summary.Models[2].LastUsed.ends_with("Z"));
}

TEST_F(Usage, SetsAnUnreadableFileAside) {
    ASSERT_TRUE(files::MakeFolders(home.File(".kovowenlo")));
    ASSERT_TRUE(files::Write(file, R"([{"model":"m","requ)"));
    auto store = NewUsageStore();
    EXPECT_TRUE(store->Cumulative().empty());
    EXPECT_EQ(files::Read(file + ".corrupt").value_or(""), R"([{"model":"m","requ)");
}

TEST_F(Usage, WritesAgainAfterAFailedWriteAndAtItsEnd) {
    // A plain file where the folder belongs makes the flush fail.
    ASSERT_TRUE(files::Write(home.File(".kovowenlo"), "in the way"));
    auto store = NewUsageStore();
    store->Record("m", "", "cloud", 1, 1, 1s, 1s);
    EXPECT_FALSE(store->Flush());
    ASSERT_TRUE(files::Remove(home.File(".kovowenlo")));
    store->StartFlusher(1ms);
    // Nothing was counted since the failed flush, so what appears here is what that flush kept.
    EXPECT_TRUE(test::Eventually([&] { return files::Exists(file); }));
    store.reset();

    // The store is a temporary and writes as it is destroyed at the end of this statement; with
    // the request from above that makes 2.
    NewUsageStore()->Record("m", "", "cloud", 1, 1, 1s, 1s);
    EXPECT_EQ(NewUsageStore()->Summary().TotalRequests, 2u);
}

TEST(UsageKey, SplitsAsItWasJoined) {
    // Trailing empty parts get no separator, while a missing engine before a source leaves two in
    // a row. Only the first two separators split, so a source may contain one.
    const struct {
        std::string_view model, engine, source, key;
    } cases[] = {
        {"m", "", "", "m"},
        {"m", "e", "",
         "m\x1f"
         "e"},
        {"m", "", "s", "m\x1f\x1fs"},
        {"m", "e", "s\x1ft",
         "m\x1f"
         "e\x1fs\x1ft"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(UsageKey(c.model, c.engine, c.source), c.key);
        auto parts = SplitUsageKey(c.key);
        EXPECT_EQ(std::tie(parts.Model, parts.Engine, parts.Source), std::tuple(c.model, c.engine, c.source));
    }
}

}  // namespace
}  // namespace telemetry

/*
 * Captures the log's lines through a sink and compares them with a pattern, then checks the text
 * for levels with and without a name of their own.
 */
#include "base/log.h"

#include <gmock/gmock.h>

namespace base {
namespace {

TEST(Log, WritesALineForEachMessage) {
    std::string lines;
    log::Configure({.Sink = [&](std::string_view line) { lines += line; }});
    log::Debug("never seen");
    log::Info("config changed", {{"retired", 3}, {"error", Error("no \"x\"\n")}, {"empty", ""}, {"on", true}});
    // Under the default level the Debug message above was dropped; -8 lets both of the next two
    // through.
    log::Configure({.Level = -8, .Source = true, .Sink = [&](std::string_view line) { lines += line; }});
    log::Write(-6, "plain");
    log::Write(-8, "");
    // Takes the sink away before the string it refers to is gone, since the log outlives the test.
    log::Configure({});
    EXPECT_THAT(lines,
                testing::MatchesRegex(
                    "time=....-..-..T..:..:......(Z|.....:..) level=INFO msg=\"config changed\" retired=3 "
                    "error=\"no .\"x.\".n\" empty=\"\" on=true\n"
                    "time=[^ ]+ level=DEBUG-2 source=log_test.cpp:[0-9]+ msg=plain\n"
                    "time=[^ ]+ level=TRACE source=log_test.cpp:[0-9]+ msg=\"\"\n"));
}

TEST(Log, NamesLevelsBetweenTheNames) {
    EXPECT_EQ(log::LevelText(-8), "DEBUG-4");
    EXPECT_EQ(log::LevelText(2), "INFO+2");
    EXPECT_EQ(log::LevelText(4), "WARN");
    EXPECT_EQ(log::LevelText(9), "ERROR+1");
}

}  // namespace
}  // namespace base

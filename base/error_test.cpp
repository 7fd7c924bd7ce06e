/*
 * Checks that an error keeps its kind and data while its text changes, that system error numbers
 * get words and kinds, and that TRY leaves a function early. `take` counts the lines reached
 * behind TRY, which lets the last test tell an early return from a normal one.
 */
#include "base/error.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <memory>

namespace base {
namespace {

constexpr ErrorKind errFirst{"first"}, errOther{"other"};

struct statusData {
    int Code;
    std::string Text() const { return "status " + std::to_string(Code); }
};

Result<std::unique_ptr<int>> take(Result<std::unique_ptr<int>> from, int& steps) {
    auto value = TRY(std::move(from), "take it");
    steps++;
    return value;
}

TEST(Error, KeepsKindAndDataThroughEveryWrapping) {
    // WithText drops what was gathered so far, "ask" included, but neither kind nor data; the
    // later Wrap puts "run: " in front.
    auto error = Error::Of(statusData{404}).WithKind(errFirst).Wrap("ask").WithText("all new").Wrap("run");
    EXPECT_EQ(error.Text(), "run: all new");
    EXPECT_TRUE(error.Is(errFirst));
    EXPECT_FALSE(error.Is(errOther));
    ASSERT_TRUE(error.As<statusData>());
    EXPECT_EQ(error.As<statusData>()->Code, 404);
    EXPECT_FALSE(error.As<std::string>());
    // Without a text of its own the error speaks through the data's Text().
    EXPECT_EQ(Error::Of(statusData{500}).Text(), "status 500");
}

TEST(Error, TellsTheSystemsNumbers) {
    EXPECT_EQ(Error::System("open x", ENOENT).Text(), "open x: no such file or directory");
    EXPECT_TRUE(Error::System("open x", ENOENT).Is(ErrNotExist));
    EXPECT_TRUE(Error::System("open x", EPERM).Is(ErrPermission));
    EXPECT_FALSE(Error::System("open x", EIO).Is(ErrNotExist));
}

TEST(Try, LeavesWithTheErrorAndMovesTheValue) {
    int steps = 0;
    EXPECT_EQ(**take(std::make_unique<int>(7), steps), 7);
    auto failed = take(errFirst, steps);
    ASSERT_FALSE(failed);
    EXPECT_EQ(failed.error().Text(), "take it: first");
    EXPECT_TRUE(failed.error().Is(errFirst));
    // Still 1 from the first call: the failing one left inside TRY, before the increment.
    EXPECT_EQ(steps, 1);
}

}  // namespace
}  // namespace base

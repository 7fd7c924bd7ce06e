/*
 * Eight threads each raise a number in one file 25 times under a FolderLock; the final 200 shows
 * that no change was lost.
 */
#include "base/files/file_lock.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "base/files/files.h"
#include "base/text.h"
#include "testing/home.h"

namespace base {
namespace {

TEST(FolderLock, LosesNoChange) {
    test::TemporaryHome home;
    const auto path = home.File("new/count");
    {
        // A jthread joins when it is destroyed, so the end of this block waits for all of them
        // before the count is read.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 8; t++)
            threads.emplace_back([&] {
                for (int i = 0; i < 25; i++) {
                    auto lock = FolderLock::TakeFor(path);
                    ASSERT_TRUE(lock);
                    // The first thread finds no file and starts from 0. The folder stands by then,
                    // because TakeFor makes it and Write wouldn't.
                    const int count = text::Parse<int>(files::Read(path).value_or("0")).value();
                    ASSERT_TRUE(files::Write(path, std::to_string(count + 1)));
                }
            });
    }
    EXPECT_EQ(*files::Read(path), "200");
}

}  // namespace
}  // namespace base

/*
 * Checks that parallel changes add up, and that only undecodable contents are set aside.
 */
#include "base/files/state_file.h"

#include <gtest/gtest.h>

#include <thread>

#include "testing/home.h"

namespace base::files {
namespace {

TEST(StateFile, LosesNoChangeOfSeveralWriters) {
    test::TemporaryHome home;
    const auto path = home.File("state/count.json");
    {
        // The threads are joined where this block ends, so the count below sees all 4 * 5 changes.
        std::vector<std::jthread> writers;
        for (int i = 0; i < 4; i++)
            writers.emplace_back([&] {
                for (int n = 0; n < 5; n++)
                    EXPECT_TRUE(ChangeState<int>(path, {.FolderMode = 0700}, [](int& count) { count++; }));
            });
    }
    EXPECT_EQ(*ReadState<int>(path), 20);
    EXPECT_EQ(Stat(home.File("state"))->Mode, 0700u);
}

TEST(StateFile, SetsAsideWhatCannotBeDecodedButNotWhatCannotBeRead) {
    test::TemporaryHome home;
    const auto path = home.File("count.json");
    ASSERT_TRUE(Write(path, "{half"));
    EXPECT_EQ(*ReadState<int>(path), 0);
    EXPECT_EQ(*Read(path + ".corrupt"), "{half");

    // The name is free again since the file was moved. A folder there gives a read error other
    // than ErrNotExist, so nothing is renamed or written.
    ASSERT_TRUE(MakeFolders(path));
    EXPECT_FALSE(ChangeState<int>(path, {}, [](int& count) { count++; }));
    EXPECT_TRUE(Stat(path)->IsFolder);
}

}  // namespace
}  // namespace base::files

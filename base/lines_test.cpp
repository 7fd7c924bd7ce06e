/*
 * Feeds text to Lines in pieces and checks which lines reach the callback, and that Take turns
 * false once a line outgrows the limit given to the constructor.
 */
#include "base/lines.h"

#include <gtest/gtest.h>

#include <vector>

namespace base {
namespace {

TEST(Lines, AreTheSameHoweverTheyArrive) {
    const std::string text = "one\n\ntwo \r\nthree";
    // At size 1 a cut falls between any two bytes, also between \r and \n; at 16 the text comes
    // whole.
    for (std::size_t size = 1; size <= text.size(); size++) {
        Lines lines(100);
        std::vector<std::string> found;
        auto keep = [&](std::string_view line) {
            found.emplace_back(line);
            return true;
        };
        for (std::size_t at = 0; at < text.size(); at += size)
            EXPECT_TRUE(lines.Take(text.substr(at, size), keep));
        lines.Finish(keep);
        EXPECT_EQ(found, (std::vector<std::string>{"one", "", "two \r", "three"})) << size;
    }
}

TEST(Lines, EndWhenOneIsTooLong) {
    // With a limit of 3, four bytes are too many in one piece or as 2 + 2.
    for (std::vector<std::string> pieces : {std::vector<std::string>{"1234\n"}, {"12", "34"}, {"12", "34\n"}}) {
        Lines lines(3);
        bool fine = true;
        for (const auto& piece : pieces)
            fine = fine && lines.Take(piece, [](std::string_view) { return true; });
        EXPECT_FALSE(fine) << pieces.front();
    }
}

}  // namespace
}  // namespace base

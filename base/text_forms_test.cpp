#include "base/text_forms.h"

#include <gtest/gtest.h>

namespace base::text {
namespace {

TEST(TextForms, AMarkStandsOnlyForWhatWasLeftOut) {
    EXPECT_EQ(Abridge("größe", 5), "größe");
    EXPECT_EQ(Abridge("größer", 5), "größe…");
    EXPECT_EQ(AbridgeBytes("größe", 7), "größe");
    EXPECT_EQ(AbridgeBytes("größe", 3, "..."), "gr...");
}

TEST(TextForms, WhatFitsCountsItsMark) {
    EXPECT_EQ(Fit("größe", 5), "größe");
    EXPECT_EQ(Fit("größer", 5), "größ…");
    EXPECT_EQ(Fit("größer", 5, "..."), "gr...");
    EXPECT_EQ(FitBytes("one two", 7), "one two");
    EXPECT_EQ(FitBytes("one three", 7), "one…");
}

TEST(TextForms, APlainNameHasOneSignForEachCharacter) {
    EXPECT_EQ(PlainName("../größe_2-A\xff"), "___gr__e_2-A_");
}

}  // namespace
}  // namespace base::text

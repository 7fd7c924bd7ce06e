// For checks that show why something failed: EXPECT_EQ(test::Failure(Save()), "").
#pragma once
#include <string>

#include "base/error.h"

namespace test {

// The error's text; empty when there is none.
template <typename T>
std::string Failure(const base::Result<T>& result) {
    return result ? "" : result.error().Text();
}

}  // namespace test

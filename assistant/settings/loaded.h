// What was read from people's files, and what was wrong with them: a bad file never stops a run.
#pragma once
#include <vector>

#include "base/error.h"

namespace assistant {

template <typename T>
struct Loaded {
    T Value{};
    std::vector<base::Error> Errors{};  // to be shown; what they tell of was left out
};

}  // namespace assistant

// How a turn fails that one of the person's hooks has refused. It never began, so no event tells of it.
#pragma once
#include "base/error.h"

namespace assistant {

inline constexpr base::ErrorKind ErrPromptBlocked{"the prompt was blocked"};

}  // namespace assistant

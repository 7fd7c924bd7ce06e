// A request that a kept connection could not carry. On a new one it may well succeed.
#pragma once
#include "base/error.h"

namespace net {

inline constexpr base::ErrorKind ErrStale{"the kept connection had died"};

}  // namespace net

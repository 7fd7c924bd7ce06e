// Whether the person has switched the cloud off, and where.
#pragma once
#include <string_view>

namespace cloudgate {

struct Gate {
    bool Blocked;
    std::string_view Source;  // "env" or "none"
};
Gate Status();

}  // namespace cloudgate

#include <unistd.h>

#include <array>

#include "platform/system.h"

namespace platform {

std::string HostName() {
    std::array<char, 256> name{};  // the longest that any system allows, and the end that some leave out
    return ::gethostname(name.data(), name.size() - 1) == 0 ? name.data() : "";
}

}  // namespace platform

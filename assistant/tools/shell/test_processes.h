// For tests of what a command leaves behind.
#pragma once
#include "base/files/files.h"
#include "base/text.h"
#include "testing/server.h"

namespace test {

// Waits for the end of the process whose id stands in the text.
inline bool Ends(const std::string& pid) {
    return text::IsDigits(text::Trim(pid)) && Eventually([&] {
               // A killed orphan stays a while as a zombie when nobody collects it.
               const auto state = files::Read("/proc/" + std::string(text::Trim(pid)) + "/stat");
               return !state || state->contains(") Z");
           });
}

}  // namespace test

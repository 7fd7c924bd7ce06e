// Compares version numbers: "1.4.0", "v1.4.0-beta.2".
#pragma once
#include <string>
#include <string_view>

namespace updatecheck {

std::string Normalize(std::string_view version);  // without blanks and a leading "v"
// Not a development build ("0.0.0", "…dirty") nor any other text.
bool IsRelease(std::string_view version);
// -1, 0 or 1; 0 also when either is no version.
int Compare(std::string_view a, std::string_view b);
bool Newer(std::string_view a, std::string_view b);  // both are releases, and `a` is the later one

}  // namespace updatecheck

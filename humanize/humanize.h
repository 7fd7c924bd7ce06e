// Counts as people read them.
#pragma once
#include <cstdint>
#include <string>

namespace humanize {

std::string HumanBytes(std::int64_t count);    // "999 B", "1.5 KB", "15 GB", by thousands
std::string HumanNumber(std::uint64_t count);  // "999", "2K", "1.23M", "7.5B"
// The fewest digits that read back the same, with an exponent from a million on: "0.7", "1e+06".
std::string ExactNumber(double number);

}  // namespace humanize

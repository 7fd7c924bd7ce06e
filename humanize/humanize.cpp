#include "humanize/humanize.h"

#include <fmt/format.h>

#include <charconv>
#include <cmath>

namespace humanize {
namespace {

bool isWhole(double value) { return value == std::floor(value); }

}  // namespace

std::string HumanBytes(std::int64_t count) {
    static constexpr std::pair<std::int64_t, const char*> units[] = {
        {1'000'000'000'000, "TB"}, {1'000'000'000, "GB"}, {1'000'000, "MB"}, {1000, "KB"}};
    for (auto [size, unit] : units) {
        if (count < size) continue;
        auto value = static_cast<double>(count) / static_cast<double>(size);
        if (value < 10 && !isWhole(value)) return fmt::format("{:.1f} {}", value, unit);
        return fmt::format("{} {}", count / size, unit);
    }
    return fmt::format("{} B", count);
}

std::string HumanNumber(std::uint64_t count) {
    auto value = static_cast<double>(count);
    if (count >= 1'000'000'000) {
        value /= 1'000'000'000;
        return isWhole(value) ? fmt::format("{:.0f}B", value) : fmt::format("{:.1f}B", value);
    }
    if (count >= 1'000'000) {
        value /= 1'000'000;
        return isWhole(value) ? fmt::format("{:.0f}M", value) : fmt::format("{:.2f}M", value);
    }
    return count >= 1000 ? fmt::format("{:.0f}K", value / 1000) : std::to_string(count);
}

std::string ExactNumber(double number) {
    if (std::abs(number) < 1e6) return fmt::format("{}", number);
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), number, std::chars_format::scientific).ptr};
}

}  // namespace humanize

#include "assistant/tools/args/arguments.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t summaryBytes = 60;

bool isBlank(std::string_view value) { return text::Trim(value).empty(); }

// What doesn't fit becomes the nearest number that does.
std::int64_t wholePart(const json::Value& number) {
    constexpr double largest = 9e18;
    if (number.is_int64()) return number.get_int64();
    return static_cast<std::int64_t>(std::clamp(number.to_number<double>(), -largest, largest));
}

}  // namespace

base::Result<std::string> RequiredString(const Arguments& arguments, std::string_view key) {
    const auto* value = arguments.if_contains(key);
    if (value && !value->is_null() && !value->is_string())
        return base::Error(fmt::format("{} must be a string", key));
    if (isBlank(json::Text(value))) return base::Error(fmt::format("{} parameter is required", key));
    return std::string(json::Text(value));
}

base::Result<std::string> RequiredTrimmed(const Arguments& arguments, std::string_view key) {
    const auto value = TRY(RequiredString(arguments, key));
    return std::string(text::Trim(value));
}

std::optional<std::string> AnyString(const Arguments& arguments, std::string_view key) {
    const auto* value = arguments.if_contains(key);
    if (!value || !value->is_string()) return std::nullopt;
    return std::string(json::Text(value));
}

std::string OptionalString(const Arguments& arguments, std::string_view key, std::string_view fallback) {
    const auto value = json::Text(arguments.if_contains(key));
    return std::string(isBlank(value) ? fallback : value);
}

std::string TrimmedString(const Arguments& arguments, std::string_view key, std::string_view fallback) {
    return std::string(text::Trim(OptionalString(arguments, key, fallback)));
}

bool OptionalBool(const Arguments& arguments, std::string_view key, bool fallback) {
    const auto* value = arguments.if_contains(key);
    return value && value->is_bool() ? value->get_bool() : fallback;
}

std::int64_t OptionalInt(const Arguments& arguments, std::string_view key, std::int64_t fallback) {
    const auto* value = arguments.if_contains(key);
    return value && value->is_number() ? wholePart(*value) : fallback;
}

int SmallInt(const Arguments& arguments, std::string_view key, int fallback) {
    constexpr std::int64_t most = 1'000'000'000;  // leaves room to add to it
    return static_cast<int>(std::clamp(OptionalInt(arguments, key, fallback), -most, most));
}

double OptionalFloat(const Arguments& arguments, std::string_view key, double fallback) {
    const auto* value = arguments.if_contains(key);
    if (value && value->is_number()) return value->to_number<double>();
    const auto number = text::Parse<double>(text::Trim(json::Text(value)));
    // "nan" would pass every check of a range.
    return number && std::isfinite(*number) ? *number : fallback;
}

std::vector<std::string> OptionalStringSlice(const Arguments& arguments, std::string_view key) {
    std::vector<std::string> texts;
    auto keep = [&](const json::Value* value) {
        if (!isBlank(json::Text(value))) texts.emplace_back(json::Text(value));
    };
    const auto* value = arguments.if_contains(key);
    if (value && value->is_array()) {
        for (const auto& element : value->get_array()) keep(&element);
    } else {
        keep(value);
    }
    return texts;
}

base::Result<std::optional<std::int64_t>> IntReadArg(const Arguments& arguments, std::string_view key) {
    const auto* value = arguments.if_contains(key);
    if (!value || (value->is_string() && isBlank(json::Text(value)))) return std::nullopt;
    if (value->is_number()) {
        const auto number = value->to_number<double>();
        if (number == std::trunc(number)) return wholePart(*value);
    } else if (auto number = text::Parse<std::int64_t>(text::Trim(json::Text(value)))) {
        return number;
    }
    return base::Error(fmt::format("{} must be a whole number", key));
}

std::string ShortPath(std::string_view path) {
    path = text::Trim(path);
    if (path.size() <= summaryBytes) return std::string(path);
    path.remove_prefix(path.size() - (summaryBytes - 1));
    while (!path.empty() && !text::FirstRune(path).Valid) path.remove_prefix(1);
    return "…" + std::string(path);
}

}  // namespace tools

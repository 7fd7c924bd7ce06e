/*
 * Orders version numbers and tells releases from development builds. Text is normalised, split by
 * one regular expression into three digit strings and an optional pre-release, and then compared
 * piece by piece. Compare and IsRelease normalise for themselves, so callers may pass raw text.
 * The numbers stay strings throughout, so none can overflow.
 */
#include "internal/updatecheck/versions.h"

#include <re2/re2.h>

#include <algorithm>
#include <optional>

#include "base/text.h"

namespace updatecheck {
namespace {

struct parts {
    std::string Numbers[3];
    std::string PreRelease;
};

std::optional<parts> parse(const std::string& normal) {
    static const RE2 pattern(R"((\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.]+))?)");
    parts found;
    if (!RE2::FullMatch(normal, pattern, &found.Numbers[0], &found.Numbers[1], &found.Numbers[2],
                        &found.PreRelease))
        return std::nullopt;
    return found;
}

int sign(int order) { return (order > 0) - (order < 0); }

// Of decimal digits, however many.
int compareNumbers(std::string_view a, std::string_view b) {
    // Without leading zeros the longer number is the larger, and equal lengths compare as text.
    // For "000" the search gives npos, which min turns into the size, so nothing remains and it
    // equals "0".
    a.remove_prefix(std::min(a.find_first_not_of('0'), a.size()));
    b.remove_prefix(std::min(b.find_first_not_of('0'), b.size()));
    if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
    return sign(a.compare(b));
}

int compareIdentifiers(std::string_view a, std::string_view b) {
    if (text::IsDigits(a) && text::IsDigits(b)) return compareNumbers(a, b);
    // A numeric identifier comes before one with letters: alpha.1 before alpha.beta.
    if (text::IsDigits(a) != text::IsDigits(b)) return text::IsDigits(a) ? -1 : 1;
    return sign(a.compare(b));
}

int comparePreReleases(std::string_view a, std::string_view b) {
    if (a == b) return 0;
    // The empty side is the release, and it ranks above its own pre-releases: 1.0.0 over
    // 1.0.0-beta.
    if (a.empty() || b.empty()) return a.empty() ? 1 : -1;
    auto left = text::Split(a, "."), right = text::Split(b, ".");
    for (std::size_t i = 0; i < std::min(left.size(), right.size()); i++)
        if (left[i] != right[i]) return compareIdentifiers(left[i], right[i]);
    return left.size() < right.size() ? -1 : 1;
}

}  // namespace

std::string Normalize(std::string_view version) {
    version = text::Trim(version);
    if (version.starts_with('v')) version.remove_prefix(1);
    return std::string(version);
}

bool IsRelease(std::string_view version) {
    auto normal = Normalize(version);
    return normal != "0.0.0" && !normal.contains("dirty") && parse(normal);
}

int Compare(std::string_view a, std::string_view b) {
    auto left = parse(Normalize(a)), right = parse(Normalize(b));
    if (!left || !right) return 0;
    for (int i = 0; i < 3; i++)
        if (int order = compareNumbers(left->Numbers[i], right->Numbers[i])) return order;
    return comparePreReleases(left->PreRelease, right->PreRelease);
}

bool Newer(std::string_view a, std::string_view b) {
    // Compare alone would rank 1.2.3 above the development build 0.0.0, hence both checks.
    return IsRelease(a) && IsRelease(b) && Compare(a, b) == 1;
}

}  // namespace updatecheck

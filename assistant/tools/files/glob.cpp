#include "assistant/tools/files/glob.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <optional>

#include "base/text.h"

namespace tools {
namespace {

bool take(std::string_view& rest, std::string_view start) {
    if (!rest.starts_with(start)) return false;
    rest.remove_prefix(start.size());
    return true;
}

// The next character, standing for itself inside a class as well as outside.
std::string takeLiteral(std::string_view& rest) {
    const auto rune = text::FirstRune(rest);
    rest.remove_prefix(rune.Size);
    return fmt::format("\\x{{{:x}}}", static_cast<std::uint32_t>(rune.Value));
}

std::optional<std::string> takeEscaped(std::string_view& rest) {
    take(rest, "\\");
    if (rest.empty()) return std::nullopt;
    return takeLiteral(rest);
}

// After its "[".
std::optional<std::string> takeClass(std::string_view& rest) {
    std::string out = take(rest, "^") ? "[^" : "[";
    auto takeMember = [&] {
        const auto member = rest.starts_with('-') || rest.starts_with(']') ? std::nullopt : takeEscaped(rest);
        out += member.value_or("");
        return member.has_value();
    };
    do {
        if (!takeMember()) return std::nullopt;
        if (!take(rest, "-")) continue;
        out += '-';
        if (!takeMember()) return std::nullopt;
    } while (!take(rest, "]"));
    return out + "]";
}

std::optional<std::string> translateFlat(std::string_view rest) {
    std::string out = rest.contains('/') ? "" : "(?:.*/)?";
    while (!rest.empty()) {
        const auto next = take(rest, "*")   ? "[^/]*"
                          : take(rest, "?") ? "[^/]"
                          : take(rest, "[") ? takeClass(rest)
                                            : takeEscaped(rest);
        if (!next) return std::nullopt;
        out += *next;
    }
    return out;
}

std::string translateDeep(std::string_view pattern) {
    std::string out;
    for (auto rest = pattern; !rest.empty();) {
        const bool beginsElement = rest.size() == pattern.size() || rest.data()[-1] == '/';
        out += beginsElement && take(rest, "**/") ? "(?:.*/)?"
               : take(rest, "**")                 ? ".*"
               : take(rest, "*")                  ? "[^/]*"
               : take(rest, "?")                  ? "[^/]"
                                                  : takeLiteral(rest);
    }
    return out;
}

// "*.{ts,tsx}" as the patterns that it stands for, and itself: a name may hold braces.
std::vector<std::string> alternatives(std::string_view pattern) {
    constexpr std::size_t most = 100, longest = 4096;  // as no path is longer
    std::vector<std::string> all{std::string(pattern)};
    if (pattern.size() > longest) return all;
    for (std::size_t at = 0; at < all.size() && all.size() < most; at++) {
        const std::string whole = all[at];
        const auto close = whole.find('}');
        const auto open = close == whole.npos ? whole.npos : whole.rfind('{', close);
        const auto inner = open == whole.npos ? "" : whole.substr(open + 1, close - open - 1);
        if (!inner.contains(',')) continue;
        for (const auto choice : text::Split(inner, ","))
            all.push_back(whole.substr(0, open) + std::string(choice) + whole.substr(close + 1));
    }
    return all;
}

}  // namespace

Glob::Glob(std::string_view pattern) {
    std::vector<std::string> translated;
    for (const auto& each : alternatives(pattern))
        if (auto one = each.contains("**") ? translateDeep(each) : translateFlat(each))
            translated.push_back(*std::move(one));
    if (!translated.empty())
        expression = std::make_shared<RE2>("(?s)(?:" + text::Join(translated, "|") + ")", RE2::Quiet);
}

bool Glob::Matches(std::string_view path) const {
    return expression && expression->ok() && RE2::FullMatch(text::ToUtf8(path), *expression);
}

}  // namespace tools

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

}  // namespace

Glob::Glob(std::string_view pattern) {
    const auto translated = pattern.contains("**") ? translateDeep(pattern) : translateFlat(pattern);
    if (translated) expression = std::make_shared<RE2>("(?s)" + *translated, RE2::Quiet);
}

bool Glob::Matches(std::string_view path) const {
    return expression && expression->ok() && RE2::FullMatch(text::ToUtf8(path), *expression);
}

}  // namespace tools

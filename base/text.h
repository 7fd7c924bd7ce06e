// Text: trimming, cutting, quoting, numbers. All text is UTF-8 in std::string; a "rune" is one character.
#pragma once
#include <charconv>
#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace base::text {

// Without the white space at both ends (Unicode's, so a no-break space counts too).
std::string_view Trim(std::string_view text);
// Without any of `characters` (ASCII) at both ends.
std::string_view TrimAny(std::string_view text, std::string_view characters);

// What stands before and after the first (last) `separator`; none when it does not occur.
std::optional<std::pair<std::string_view, std::string_view>> Cut(std::string_view text,
                                                                 std::string_view separator);
std::optional<std::pair<std::string_view, std::string_view>> CutLast(std::string_view text,
                                                                     std::string_view separator);
std::vector<std::string_view> Split(std::string_view text, std::string_view separator);
std::vector<std::string_view> Words(std::string_view text);  // separated by white space
// Their parts are views: keep the text while you use them. `for (auto part : Split(f(), ","))` would not.
template <std::same_as<std::string> Temporary>
void Split(Temporary&& text, std::string_view separator) = delete;
template <std::same_as<std::string> Temporary>
void Words(Temporary&& text) = delete;
std::string Join(const std::vector<std::string>& parts, std::string_view separator);
std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);
bool IsOneOf(std::string_view text, std::span<const std::string_view> list);

std::string Lower(std::string_view text);  // every script's letters
std::string Upper(std::string_view text);
bool EqualFold(std::string_view a, std::string_view b);  // equal without regard to letter case
// With each accent in one character with its letter (Unicode's NFC). Broken text stays as it is.
std::string Compose(std::string_view text);
// As a Mac's disk compares names: equal for ".SSH", ".\u017Fsh" and ".s\u200Bsh", and for every way to write an
// accent.
std::string Fold(std::string_view text);

// The first `bytes` bytes, less the character that would be cut through.
std::string_view CutBytes(std::string_view text, std::size_t bytes);
// The first `runes` characters.
std::string_view CutRunes(std::string_view text, std::size_t runes);
std::size_t CountRunes(std::string_view text);

// In double quotes, with escapes for what cannot be seen: the %q of our messages.
std::string Quote(std::string_view text);
// One shell word that stands for exactly this text, whatever is in it.
std::string ShellQuote(std::string_view text);

inline constexpr char32_t ReplacementRune = 0xFFFD;
struct Rune {
    char32_t Value;
    std::size_t Size;  // bytes; 1 for a byte that belongs to no character (its Value is ReplacementRune)
    bool Valid;
};
Rune FirstRune(std::string_view text);  // `text` must not be empty
// What a person sees as the first character: the accents on it and the parts of an emoji belong to it.
std::string_view FirstCharacter(std::string_view text);
void AppendRune(std::string& to, char32_t rune);
bool IsUtf8(std::string_view text);
std::string ToUtf8(std::string_view text);  // every broken byte replaced by ReplacementRune
bool IsSpace(char32_t rune);

// Columns on a terminal: 2 for East Asian and emoji characters, 0 for combining ones and controls.
int Width(char32_t rune);
int Width(std::string_view text);
// What a terminal may be shown: control characters as "^[" or "\x9b", since live ones could move the cursor,
// rename the window or type for the person. Line feeds and tabs stay.
std::string Visible(std::string_view text);

std::from_chars_result FractionFromChars(const char* from, const char* to, double& number);  // by strtod
// std::from_chars. The Mac's library has none for fractions yet (libc++ has them from version 20).
template <typename Number>
std::from_chars_result FromChars(const char* from, const char* to, Number& number) {
#if defined(_LIBCPP_VERSION) && _LIBCPP_VERSION < 200000
    if constexpr (std::floating_point<Number>) {
        double read = 0;
        const auto result = FractionFromChars(from, to, read);
        if (result.ec == std::errc()) number = static_cast<Number>(read);
        return result;
    } else
#endif
        return std::from_chars(from, to, number);
}

// The whole text as a number: "42", "-7". None for anything else, blanks and out of range included.
template <typename Number>
requires std::integral<Number> || std::floating_point<Number> std::optional<Number> Parse(
    std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(text.size() > 1 && text[1] != '-' ? 1 : 0);
    Number number{};
    auto [end, error] = FromChars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}
bool IsDigits(std::string_view text);  // only "0" to "9", and at least one
int HexDigit(char c);                  // its value; -1 for anything else
// "1", "t", "T", "TRUE", "true", "True", and the same for false.
std::optional<bool> ParseBool(std::string_view text);

}  // namespace base::text

namespace text = base::text;

#include "base/text.h"

#include <fmt/format.h>
#include <utf8proc.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cmath>
#include <cstdlib>

namespace base::text {
namespace {

template <typename Map>
std::string mapRunes(std::string_view text, Map map) {
    std::string out;
    out.reserve(text.size());
    while (!text.empty()) {
        auto rune = FirstRune(text);
        if (rune.Valid)
            AppendRune(out, static_cast<char32_t>(map(static_cast<utf8proc_int32_t>(rune.Value))));
        else
            out += text[0];
        text.remove_prefix(rune.Size);
    }
    return out;
}

// Where the last character of `text` begins.
std::size_t lastRune(std::string_view text) {
    auto from = text.size() > 4 ? text.size() - 4 : 0;
    for (auto at = text.size() - 1;; at--) {
        if (auto rune = FirstRune(text.substr(at)); rune.Valid && at + rune.Size == text.size()) return at;
        if (at == from) return text.size() - 1;
    }
}

// None for broken text.
std::optional<std::string> mapText(std::string_view text, int options) {
    utf8proc_uint8_t* mapped = nullptr;
    auto size = utf8proc_map(reinterpret_cast<const utf8proc_uint8_t*>(text.data()),
                             static_cast<utf8proc_ssize_t>(text.size()), &mapped,
                             static_cast<utf8proc_option_t>(UTF8PROC_STABLE | options));
    if (size < 0) return std::nullopt;
    std::string out(reinterpret_cast<char*>(mapped), static_cast<std::size_t>(size));
    std::free(mapped);
    return out;
}

}  // namespace

std::string_view Trim(std::string_view text) {
    while (!text.empty()) {
        auto rune = FirstRune(text);
        if (!IsSpace(rune.Value)) break;
        text.remove_prefix(rune.Size);
    }
    while (!text.empty()) {
        auto last = lastRune(text);
        if (!IsSpace(FirstRune(text.substr(last)).Value)) break;
        text = text.substr(0, last);
    }
    return text;
}

std::string_view TrimAny(std::string_view text, std::string_view characters) {
    auto first = text.find_first_not_of(characters);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(characters) - first + 1);
}

std::optional<std::pair<std::string_view, std::string_view>> Cut(std::string_view text,
                                                                 std::string_view separator) {
    auto at = text.find(separator);
    if (at == text.npos) return std::nullopt;
    return std::pair(text.substr(0, at), text.substr(at + separator.size()));
}

std::optional<std::pair<std::string_view, std::string_view>> CutLast(std::string_view text,
                                                                     std::string_view separator) {
    auto at = text.rfind(separator);
    if (at == text.npos) return std::nullopt;
    return std::pair(text.substr(0, at), text.substr(at + separator.size()));
}

std::vector<std::string_view> Split(std::string_view text, std::string_view separator) {
    std::vector<std::string_view> parts;
    while (auto cut = Cut(text, separator)) {
        parts.push_back(cut->first);
        text = cut->second;
    }
    parts.push_back(text);
    return parts;
}

std::vector<std::string_view> Words(std::string_view text) {
    std::vector<std::string_view> words;
    std::size_t start = 0;
    for (std::size_t at = 0; at < text.size();) {
        auto rune = FirstRune(text.substr(at));
        if (IsSpace(rune.Value)) {
            if (at > start) words.push_back(text.substr(start, at - start));
            start = at + rune.Size;
        }
        at += rune.Size;
    }
    if (start < text.size()) words.push_back(text.substr(start));
    return words;
}

std::string Join(const std::vector<std::string>& parts, std::string_view separator) {
    return fmt::format("{}", fmt::join(parts, separator));
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
    std::string out;
    while (auto cut = Cut(text, from)) {
        out.append(cut->first).append(to);
        text = cut->second;
    }
    return out.append(text);
}

bool IsOneOf(std::string_view text, std::span<const std::string_view> list) {
    return std::ranges::find(list, text) != list.end();
}

std::string Lower(std::string_view text) { return mapRunes(text, utf8proc_tolower); }
std::string Upper(std::string_view text) { return mapRunes(text, utf8proc_toupper); }

bool EqualFold(std::string_view a, std::string_view b) {
    while (!a.empty() && !b.empty()) {
        auto x = FirstRune(a), y = FirstRune(b);
        if ((!x.Valid || !y.Valid) && a[0] != b[0]) return false;
        auto fold = [](char32_t rune) {
            return utf8proc_tolower(utf8proc_toupper(static_cast<utf8proc_int32_t>(rune)));
        };
        if (x.Value != y.Value && fold(x.Value) != fold(y.Value)) return false;
        a.remove_prefix(x.Size);
        b.remove_prefix(y.Size);
    }
    return a.empty() && b.empty();
}

std::string Compose(std::string_view text) {
    return mapText(text, UTF8PROC_COMPOSE).value_or(std::string(text));
}

std::string Fold(std::string_view text) {
    // Each file of a large project is judged by its folded path.
    if (std::ranges::none_of(text, [](char c) { return (c & 0x80) != 0; })) {
        std::string plain(text);
        for (char& c : plain)
            if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
        return plain;
    }
    return mapText(text, UTF8PROC_COMPOSE | UTF8PROC_CASEFOLD | UTF8PROC_IGNORE).value_or(Lower(text));
}

std::string_view CutBytes(std::string_view text, std::size_t bytes) {
    if (text.size() <= bytes) return text;
    // Step back over continuation bytes only: a broken text is cut where it was asked for.
    auto at = bytes;
    while (at > 0 && bytes - at < 3 && (static_cast<unsigned char>(text[at]) & 0xC0) == 0x80) at--;
    auto rune = FirstRune(text.substr(at));
    return text.substr(0, rune.Valid && at + rune.Size > bytes ? at : bytes);
}

std::string_view CutRunes(std::string_view text, std::size_t runes) {
    std::size_t at = 0;
    for (; runes > 0 && at < text.size(); runes--) at += FirstRune(text.substr(at)).Size;
    return text.substr(0, at);
}

std::size_t CountRunes(std::string_view text) {
    std::size_t count = 0;
    for (; !text.empty(); count++) text.remove_prefix(FirstRune(text).Size);
    return count;
}

std::string Quote(std::string_view text) {
    std::string out = "\"";
    for (; !text.empty(); text.remove_prefix(FirstRune(text).Size)) {
        auto rune = FirstRune(text);
        auto value = rune.Value;
        auto category = utf8proc_category(static_cast<utf8proc_int32_t>(value));
        bool visible = value == ' ' || (category != UTF8PROC_CATEGORY_CN && category < UTF8PROC_CATEGORY_ZS);
        if (!rune.Valid)
            out += fmt::format("\\x{:02x}", static_cast<unsigned char>(text[0]));
        else if (value == '"' || value == '\\')
            (out += '\\') += static_cast<char>(value);
        else if (visible)
            out.append(text.substr(0, rune.Size));
        else if (value == '\n')
            out += "\\n";
        else if (value == '\r')
            out += "\\r";
        else if (value == '\t')
            out += "\\t";
        else if (value == '\a')
            out += "\\a";
        else if (value == '\b')
            out += "\\b";
        else if (value == '\f')
            out += "\\f";
        else if (value == '\v')
            out += "\\v";
        else if (value < 0x80)
            out += fmt::format("\\x{:02x}", static_cast<unsigned>(value));
        else if (value < 0x10000)
            out += fmt::format("\\u{:04x}", static_cast<unsigned>(value));
        else
            out += fmt::format("\\U{:08x}", static_cast<unsigned>(value));
    }
    return out += '"';
}

std::string ShellQuote(std::string_view text) { return "'" + ReplaceAll(text, "'", "'\\''") + "'"; }

Rune FirstRune(std::string_view text) {
    auto byte = [&](std::size_t i) { return i < text.size() ? static_cast<unsigned char>(text[i]) : 0u; };
    auto continues = [&](std::size_t i) { return (byte(i) & 0xC0) == 0x80; };
    const Rune broken{ReplacementRune, 1, false};
    unsigned first = byte(0);
    if (first < 0x80) return {first, 1, true};
    if (first < 0xC2 || first > 0xF4 || !continues(1)) return broken;
    if (first < 0xE0) return {(first & 0x1F) << 6 | (byte(1) & 0x3F), 2, true};
    if (!continues(2)) return broken;
    if (first < 0xF0) {
        char32_t value = (first & 0x0F) << 12 | (byte(1) & 0x3F) << 6 | (byte(2) & 0x3F);
        return value < 0x800 || (value >= 0xD800 && value < 0xE000) ? broken : Rune{value, 3, true};
    }
    if (!continues(3)) return broken;
    char32_t value = (first & 0x07) << 18 | (byte(1) & 0x3F) << 12 | (byte(2) & 0x3F) << 6 | (byte(3) & 0x3F);
    return value < 0x10000 || value > 0x10FFFF ? broken : Rune{value, 4, true};
}

std::string_view FirstCharacter(std::string_view text) {
    std::size_t size = 0;
    utf8proc_int32_t before = 0, state = 0;
    while (size < text.size()) {
        const auto rune = FirstRune(text.substr(size));
        const auto value = static_cast<utf8proc_int32_t>(rune.Value);
        if (size > 0 && utf8proc_grapheme_break_stateful(before, value, &state)) break;
        before = value;
        size += rune.Size;
    }
    return text.substr(0, size);
}

void AppendRune(std::string& to, char32_t rune) {
    if (rune < 0x80) {
        to += static_cast<char>(rune);
        return;
    }
    if (rune > 0x10FFFF || (rune >= 0xD800 && rune < 0xE000)) rune = ReplacementRune;
    utf8proc_uint8_t bytes[4];
    auto size = utf8proc_encode_char(static_cast<utf8proc_int32_t>(rune), bytes);
    to.append(reinterpret_cast<char*>(bytes), static_cast<std::size_t>(size));
}

bool IsUtf8(std::string_view text) {
    while (!text.empty()) {
        auto rune = FirstRune(text);
        if (!rune.Valid) return false;
        text.remove_prefix(rune.Size);
    }
    return true;
}

std::string ToUtf8(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (; !text.empty(); text.remove_prefix(FirstRune(text).Size)) AppendRune(out, FirstRune(text).Value);
    return out;
}

bool IsSpace(char32_t rune) {
    if (rune < 0x80) return rune == ' ' || (rune >= '\t' && rune <= '\r');
    if (rune == 0x85) return true;
    auto category = utf8proc_category(static_cast<utf8proc_int32_t>(rune));
    return category == UTF8PROC_CATEGORY_ZS || category == UTF8PROC_CATEGORY_ZL ||
           category == UTF8PROC_CATEGORY_ZP;
}

std::from_chars_result FractionFromChars(const char* from, const char* to, double& number) {
    // strtod also takes blanks, a plus and hexadecimal digits.
    const std::string digits(from, std::find_if(from, to, [](char c) { return c == 'x' || c == 'X'; }));
    char* end = nullptr;
    errno = 0;
    const double read = std::strtod(digits.c_str(), &end);
    const auto* stop = from + (end - digits.c_str());
    if (stop == from || *from == '+' || std::isspace(static_cast<unsigned char>(*from)))
        return {from, std::errc::invalid_argument};
    if (errno == ERANGE && (read == 0 || std::isinf(read))) return {stop, std::errc::result_out_of_range};
    number = read;
    return {stop, std::errc()};
}

bool IsDigits(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

int HexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

int Width(char32_t rune) { return utf8proc_charwidth(static_cast<utf8proc_int32_t>(rune)); }

int Width(std::string_view text) {
    int width = 0;
    for (; !text.empty(); text.remove_prefix(FirstRune(text).Size)) width += Width(FirstRune(text).Value);
    return width;
}

std::string Visible(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    while (!text.empty()) {
        const auto rune = FirstRune(text);
        if (text.starts_with("\r\n")) {
            out += '\n';
            text.remove_prefix(1);
        } else if (rune.Value == '\n' || rune.Value == '\t' || (rune.Value >= ' ' && rune.Value < 0x7f)) {
            out += text[0];
        } else if (rune.Value < 0x80) {
            (out += '^') += static_cast<char>(rune.Value ^ 0x40);
        } else if (rune.Value < 0xA0) {
            out += fmt::format("\\x{:02x}", static_cast<unsigned>(rune.Value));
        } else {
            AppendRune(out, rune.Value);
        }
        text.remove_prefix(rune.Size);
    }
    return out;
}

std::optional<bool> ParseBool(std::string_view text) {
    static constexpr std::string_view yes[] = {"1", "t", "T", "TRUE", "true", "True"};
    static constexpr std::string_view no[] = {"0", "f", "F", "FALSE", "false", "False"};
    if (IsOneOf(text, yes)) return true;
    if (IsOneOf(text, no)) return false;
    return std::nullopt;
}

}  // namespace base::text

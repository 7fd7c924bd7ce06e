#include "base/text_encoding.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "base/text.h"

namespace base::text {
namespace {

constexpr std::pair<std::string_view, Encoding> marks[] = {{"\xEF\xBB\xBF", Encoding::MarkedUtf8},
                                                           {"\xFF\xFE", Encoding::LittleUtf16},
                                                           {"\xFE\xFF", Encoding::BigUtf16}};

// What 0x80 to 0x9F stand for. As browsers have it, the five that are free stand for themselves: a Polish text
// that is taken for Windows-1252 comes back whole.
constexpr std::u32string_view windowsLetters =
    U"\u20AC\x81\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\x8D\u017D\x8F"
    U"\x90\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\x9D\u017E\u0178";
constexpr unsigned firstWindowsLetter = 0x80;

std::string_view markOf(Encoding encoding) {
    const auto* mark = std::ranges::find(marks, encoding, &std::pair<std::string_view, Encoding>::second);
    return mark == std::end(marks) ? "" : mark->first;
}

std::string_view withoutAsciiStart(std::string_view text) {
    for (std::uint64_t eight = 0; text.size() >= sizeof eight; text.remove_prefix(sizeof eight)) {
        std::memcpy(&eight, text.data(), sizeof eight);
        if ((eight & 0x8080808080808080) != 0) break;
    }
    while (!text.empty() && static_cast<unsigned char>(text.front()) < 0x80) text.remove_prefix(1);
    return text;
}

// How many more letters of UTF-8 are whole than broken, counted on from `more`. A text in UTF-8 may hold a
// broken letter. One in Windows-1252 may hold two that look like one of UTF-8 together: "ß" before a closing
// quote does, like a letter of West Africa.
int countWhole(std::string_view text, int more) {
    constexpr int clear = 100;
    for (text = withoutAsciiStart(text); !text.empty() && std::abs(more) < clear;
         text = withoutAsciiStart(text)) {
        const auto rune = FirstRune(text);
        if (!rune.Valid)
            more--;
        else if (rune.Value < 0x7C0 || rune.Value > 0x7FF)
            more++;
        text.remove_prefix(rune.Size);
    }
    return more;
}
Encoding guess(int more) { return more >= 0 ? Encoding::Utf8 : Encoding::Windows1252; }

unsigned unitAt(std::string_view text, std::size_t at, Encoding encoding) {
    const unsigned first = static_cast<unsigned char>(text[at]),
                   second = static_cast<unsigned char>(text[at + 1]);
    return encoding == Encoding::LittleUtf16 ? second << 8 | first : first << 8 | second;
}
constexpr bool isHigh(unsigned unit) { return unit >= 0xD800 && unit < 0xDC00; }
constexpr bool isLow(unsigned unit) { return unit >= 0xDC00 && unit < 0xE000; }

// Without a last letter that is cut through. What seems to be Windows-1252 may yet turn out to be UTF-8.
std::size_t wholeSize(std::string_view text, Encoding encoding) {
    if (encoding == Encoding::LittleUtf16 || encoding == Encoding::BigUtf16) {
        const auto even = text.size() / 2 * 2;
        return even > 0 && isHigh(unitAt(text, even - 2, encoding)) ? even - 2 : even;
    }
    for (std::size_t back = 1; back <= std::min<std::size_t>(text.size(), 3); back++) {
        const auto byte = static_cast<unsigned char>(text[text.size() - back]);
        if ((byte & 0xC0) == 0x80) continue;
        const std::size_t size = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
        return size > back ? text.size() - back : text.size();
    }
    return text.size();
}

std::string fromUtf16(std::string_view text, Encoding encoding) {
    std::string out;
    std::size_t at = 0;
    for (; at + 1 < text.size(); at += 2) {
        char32_t rune = unitAt(text, at, encoding);
        if (isHigh(rune) && at + 3 < text.size() && isLow(unitAt(text, at + 2, encoding))) {
            rune = 0x10000 + ((rune - 0xD800) << 10) + (unitAt(text, at + 2, encoding) - 0xDC00);
            at += 2;
        }
        AppendRune(out, rune);
    }
    if (at < text.size()) AppendRune(out, ReplacementRune);
    return out;
}

void appendUtf16(std::string& out, char32_t rune, Encoding encoding) {
    const auto add = [&](unsigned unit) {
        const char low = static_cast<char>(unit & 0xFF), high = static_cast<char>(unit >> 8);
        out += encoding == Encoding::LittleUtf16 ? low : high;
        out += encoding == Encoding::LittleUtf16 ? high : low;
    };
    if (rune < 0x10000) return add(rune);
    add(0xD800 + ((rune - 0x10000) >> 10));
    add(0xDC00 + ((rune - 0x10000) & 0x3FF));
}

std::string fromWindows(std::string_view text) {
    std::string out;
    out.reserve(text.size() + text.size() / 8);
    for (const unsigned char byte : text) {
        const auto place = byte - firstWindowsLetter;
        AppendRune(out,
                   byte >= firstWindowsLetter && place < windowsLetters.size() ? windowsLetters[place] : byte);
    }
    return out;
}

// None for a letter that it lacks.
std::optional<char> toWindows(char32_t rune) {
    if (const auto place = windowsLetters.find(rune); place != windowsLetters.npos)
        return static_cast<char>(firstWindowsLetter + place);
    const bool isItself = rune < firstWindowsLetter || (rune >= 0xA0 && rune <= 0xFF);
    return isItself ? std::optional(static_cast<char>(rune)) : std::nullopt;
}

std::string withoutMark(std::string_view text, Encoding encoding) {
    if (encoding == Encoding::Windows1252) return fromWindows(text);
    const bool isUtf16 = encoding == Encoding::LittleUtf16 || encoding == Encoding::BigUtf16;
    return isUtf16 ? fromUtf16(text, encoding) : std::string(text);
}

}  // namespace

std::string_view String(Encoding encoding) {
    switch (encoding) {
    case Encoding::LittleUtf16:
        return "UTF-16LE";
    case Encoding::BigUtf16:
        return "UTF-16BE";
    case Encoding::Windows1252:
        return "Windows-1252";
    default:
        return "UTF-8";
    }
}

Encoding EncodingOf(std::string_view text) {
    for (const auto& [mark, encoding] : marks)
        if (text.starts_with(mark)) return encoding;
    if (text.contains('\0')) return Encoding::Utf8;
    return guess(countWhole(text, 0));
}

std::string Decode(std::string_view text, Encoding encoding) {
    return withoutMark(text.substr(text.starts_with(markOf(encoding)) ? markOf(encoding).size() : 0), encoding);
}

Result<std::string> Encode(std::string_view text, Encoding encoding) {
    std::string out(markOf(encoding));
    if (encoding == Encoding::Utf8 || encoding == Encoding::MarkedUtf8) return out.append(text);
    for (; !text.empty(); text.remove_prefix(FirstRune(text).Size)) {
        const auto rune = FirstRune(text).Value;
        if (encoding != Encoding::Windows1252) {
            appendUtf16(out, rune, encoding);
        } else if (const auto byte = toWindows(rune)) {
            out += *byte;
        } else {
            return Error(fmt::format("{} has no \"{}\"", String(encoding), FirstCharacter(text)));
        }
    }
    return out;
}

std::string_view Decoder::Take(std::string_view piece) {
    auto text = piece;
    if (!rest.empty()) text = joined.assign(rest).append(piece);
    if (!std::exchange(begun, true))
        for (const auto& [mark, encoding] : marks)
            if (text.starts_with(mark)) {
                marked = encoding;
                text.remove_prefix(mark.size());
            }
    const auto whole = text.substr(0, wholeSize(text, Found()));
    rest = text.substr(whole.size());
    return decode(whole);
}

std::string_view Decoder::End() { return decode(joined = std::exchange(rest, "")); }

Encoding Decoder::Found() const { return marked.value_or(guess(moreWhole)); }

std::string_view Decoder::decode(std::string_view text) {
    if (!marked) moreWhole = countWhole(text, moreWhole);
    const auto found = Found();
    if (found == Encoding::Utf8 || found == Encoding::MarkedUtf8) return text;
    return decoded = withoutMark(text, found);
}

}  // namespace base::text

/*
 * Turns JSON text into values and back. The Reader walks one pointer through the text: Next looks
 * at the first byte of a value, and the reading methods consume it. The first failure is kept and
 * makes later calls give up, so callers can pass a plain false upwards. The Writer appends to a
 * string and keeps only the depth and whether a comma is due. Boost.JSON supplies the value types,
 * and its own source is compiled here through src.hpp, which a program may do in one place only.
 */
#include "base/json.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <boost/json/src.hpp>
#include <charconv>
#include <cmath>
#include <cstring>

#include "base/text.h"

namespace base::json {
namespace {

constexpr int maxDepth = 1000;  // each level costs stack, and nobody means more

// Bytes that may stand in a JSON text as they are: printable ASCII but the quote and the backslash.
constexpr auto plainBytes = [] {
    std::array<bool, 256> plain{};
    for (int c = 0x20; c < 0x80; c++) plain[static_cast<std::size_t>(c)] = c != '"' && c != '\\';
    return plain;
}();
// Where char is signed, a byte from 0x80 up would be a negative index without the cast.
bool isPlain(char c) { return plainBytes[static_cast<unsigned char>(c)]; }

// Gives the first byte that is not plain, or `end`. Both reading and writing of texts use it to
// take long runs in one step.
const char* afterPlain(const char* at, const char* end) {
    // Eight bytes at a time: a byte's high bit is set in `special` when it is not plain. A borrow can mark
    // a plain byte that follows a special one, never the first.
    constexpr std::uint64_t ones = 0x0101010101010101, highs = 0x8080808080808080;
    while (end - at >= 8) {
        std::uint64_t word;
        std::memcpy(&word, at, 8);
        auto quote = word ^ (ones * '"'), slash = word ^ (ones * '\\');
        auto special = (word | (word - ones * 0x20) | (quote - ones) | (slash - ones)) & highs;
        // The lowest marked byte is the first in memory on a little-endian machine. In ab"cdefg
        // the quote is byte 2, its high bit is bit 23, and 23 / 8 gives 2.
        if (special) return at + std::countr_zero(special) / 8;
        at += 8;
    }
    while (at != end && isPlain(*at)) at++;
    return at;
}

template <typename Float>
void appendNumber(std::string& out, Float value) {
    // JSON has no way to write infinity or NaN.
    if (!std::isfinite(value)) {
        out += "null";
        return;
    }
    char digits[64];
    auto size = std::abs(value);
    // Very large and very small numbers in exponent form, as JavaScript prints them.
    bool exponent = size != 0 && (size < Float(1e-6) || size >= Float(1e21));
    auto format = exponent ? std::chars_format::scientific : std::chars_format::fixed;
    auto end = std::to_chars(digits, digits + sizeof digits, value, format).ptr;
    std::string_view text(digits, static_cast<std::size_t>(end - digits));
    if (auto e = text.find('e'); e != text.npos && text[e + 2] == '0')
        out.append(text.substr(0, e + 2)).append(text.substr(e + 3));  // 1e-07 as 1e-7
    else
        out.append(text);
}

}  // namespace

// Reading

bool Reader::Fail(std::string text) {
    // The first failure is nearest to the cause; those that follow from it on the way out are
    // dropped. The result is false so that callers can return it directly.
    if (!failed) failure = std::move(text);
    failed = true;
    return false;
}
bool Reader::fail(std::string_view text) {
    if (failed) return false;
    const std::string_view before(start, at);
    const auto lines = std::ranges::count(before, '\n');
    if (lines == 0) return Fail(fmt::format("{} at byte {}", text, before.size()));
    // Somebody wrote this by hand and will look for the place.
    return Fail(fmt::format("{} in line {}, column {}", text, lines + 1, before.size() - before.rfind('\n')));
}

Error Reader::Failure() const { return endsEarly ? Error(ErrEndsEarly, failure) : Error(failure); }

// For text that stops too soon but was right so far. Failure gives it as ErrEndsEarly, so a caller
// can tell it from wrong text. The mark is set only when nothing failed earlier.
bool Reader::failAtEnd() {
    if (failed) return false;
    endsEarly = true;
    return Fail(std::string(ErrEndsEarly.Text));
}

// Space is skipped first, so that the message shows and locates the character that is in the way.
// When a failure is already recorded, this only passes on the false.
bool Reader::unexpected(const char* wanted) {
    if (failed) return false;
    skipSpace();
    if (at == end) return failAtEnd();
    return fail(fmt::format("invalid JSON: {} expected, found {}", wanted,
                            text::Quote(std::string_view(at, text::FirstRune({at, end}).Size))));
}

// Only looks and consumes nothing but space. The kind follows from one byte, so the value can
// still turn out wrong: "nux" is Null here and fails when it is read. After a failure it says
// Invalid, which stops the callers.
Kind Reader::Next() {
    skipSpace();
    if (failed || at == end) return Kind::Invalid;
    switch (*at) {
    case 'n':
        return Kind::Null;
    case 't':
    case 'f':
        return Kind::Bool;
    case '"':
        return Kind::String;
    case '[':
        return Kind::Array;
    case '{':
        return Kind::Object;
    default:
        return *at == '-' || (*at >= '0' && *at <= '9') ? Kind::Number : Kind::Invalid;
    }
}

bool Reader::AtEnd() {
    skipSpace();
    return !failed && (at == end || unexpected("the end"));
}

bool Reader::literal(std::string_view word) {
    std::string_view rest(at, end);
    // "tru" at the end of the text is cut off, while "trx" is wrong. The second gives false with
    // no failure recorded, and the caller has to add one.
    if (rest.size() < word.size() && word.starts_with(rest)) return failAtEnd();
    if (!rest.starts_with(word)) return false;
    at += word.size();
    return true;
}

// Also serves as a question: when something other than null comes next, it gives false, records no
// failure and leaves the value to be read.
bool Reader::Null() { return Next() == Kind::Null && literal("null"); }

bool Reader::Read(bool& out) {
    if (Next() != Kind::Bool) return unexpected("true or false");
    out = *at == 't';
    return literal(out ? "true" : "false") || unexpected("true or false");
}

// Checks the form that JSON allows and gives the text unconverted. Empty means a bad number; a
// failure is recorded only when the text ended where a digit was due, so callers report the rest.
std::string_view Reader::numberText() {
    auto from = at;
    auto digits = [&] {
        auto first = at;
        while (at != end && *at >= '0' && *at <= '9') at++;
        return at != first || (at == end && failAtEnd());
    };
    if (at != end && *at == '-') at++;
    bool zero = at != end && *at == '0';
    // No leading zeros: 01 has length 2 where 1 is allowed. With a sign the limit is 2, so -0
    // passes and -01 does not.
    if (!digits() || (zero && at - from > (*from == '-' ? 2 : 1))) return {};
    if (at != end && *at == '.') {
        at++;
        if (!digits()) return {};
    }
    if (at != end && (*at == 'e' || *at == 'E')) {
        at++;
        if (at != end && (*at == '+' || *at == '-')) at++;
        if (!digits()) return {};
    }
    return {from, at};
}

bool Reader::Read(std::int64_t& out) {
    if (Next() != Kind::Number) return unexpected("a whole number");
    auto number = text::Parse<std::int64_t>(numberText());
    if (!number) return fail("not a whole number of 64 bits");
    out = *number;
    return true;
}

bool Reader::Read(std::uint64_t& out) {
    if (Next() != Kind::Number) return unexpected("a whole number");
    auto number = text::Parse<std::uint64_t>(numberText());
    if (!number) return fail("not a whole number from 0 that fits 64 bits");
    out = *number;
    return true;
}

bool Reader::Read(double& out) {
    if (Next() != Kind::Number) return unexpected("a number");
    auto number = text::Parse<double>(numberText());
    if (!number) return fail("not a number, or too large");
    out = *number;
    return true;
}

// `out` points into the input when the text has neither escapes nor bytes beyond ASCII, and into
// `scratch` otherwise. It is valid only while both stay as they are. `at` must be on the quote, as
// no space is skipped here.
bool Reader::readString(std::string_view& out, std::string& scratch) {
    if (at == end || *at != '"') return unexpected("a text");
    auto from = ++at;
    at = afterPlain(at, end);
    if (at != end && *at == '"') {
        out = {from, at++};
        return true;
    }
    scratch.assign(from, at);
    auto hex4 = [&](char32_t& value) {
        if (end - at < 4) return failAtEnd();
        unsigned number = 0;
        auto result = std::from_chars(at, at + 4, number, 16);
        // from_chars stops at the first character that is no hexadecimal digit, so fewer than four
        // digits end short of at + 4.
        if (result.ptr != at + 4) return false;
        value = number;
        at += 4;
        return true;
    };
    for (;;) {
        if (at == end) return failAtEnd();
        if (*at == '"') break;
        // Invalid UTF-8 is no error: the value that FirstRune gives for it is written instead.
        if (static_cast<unsigned char>(*at) >= 0x80) {
            auto rune = text::FirstRune({at, end});
            if (rune.Valid)
                scratch.append(at, rune.Size);
            else
                text::AppendRune(scratch, rune.Value);
            at += rune.Size;
        } else if (*at != '\\') {
            // afterPlain stops only at a quote, a backslash, a byte from 0x80 up or a control
            // character, and the other three are dealt with above or below.
            return fail("invalid JSON: control character in a text");
        } else {
            if (end - at < 2) return failAtEnd();
            auto escape = at[1];
            at += 2;
            char32_t value = 0;
            switch (escape) {
            case '"':
            case '\\':
            case '/':
                scratch += escape;
                break;
            case 'b':
                scratch += '\b';
                break;
            case 'f':
                scratch += '\f';
                break;
            case 'n':
                scratch += '\n';
                break;
            case 'r':
                scratch += '\r';
                break;
            case 't':
                scratch += '\t';
                break;
            case 'u':
                if (!hex4(value)) return fail("invalid JSON: four hexadecimal digits expected");
                if (value >= 0xD800 && value < 0xDC00 && end - at >= 6 && at[0] == '\\' && at[1] == 'u') {
                    auto back = at;
                    char32_t low = 0;
                    at += 2;
                    if (hex4(low) && low >= 0xDC00 && low < 0xE000)
                        value = 0x10000 + ((value - 0xD800) << 10) + (low - 0xDC00);
                    else
                        at = back;  // a lone half: replaced below
                }
                text::AppendRune(scratch, value);
                break;
            default:
                return fail("invalid JSON: unknown escape in a text");
            }
        }
        auto plain = afterPlain(at, end);
        scratch.append(at, plain);
        at = plain;
    }
    at++;
    out = scratch;
    return true;
}

bool Reader::Read(std::string_view& out, std::string& scratch) {
    skipSpace();
    return readString(out, scratch);
}

bool Reader::Read(std::string& out) {
    std::string_view text;
    std::string scratch;
    if (!Read(text, scratch)) return false;
    // The text is in `scratch` only if it had to be decoded, and can then be moved. Otherwise it
    // still lies in the input and is copied.
    if (text.data() == scratch.data())
        out = std::move(scratch);
    else
        out.assign(text);
    return true;
}

bool Reader::open(char bracket) {
    skipSpace();
    if (failed || at == end || *at != bracket) return unexpected(bracket == '{' ? "an object" : "a list");
    // Reading nested values recurses, so this limit guards the stack. `close` has to take each
    // level back, or lists side by side would add up.
    if (++depth > maxDepth) return fail("JSON nested too deeply");
    at++;
    return true;
}

bool Reader::close() {
    depth--;
    return !failed;
}

// False means the end of the list or a failure; `close` tells them apart. After a comma it gives
// true without looking further, so in [1,] it is the reading of the element that fails at the
// bracket.
bool Reader::nextElement(bool first) {
    skipSpace();
    if (failed) return false;
    if (at != end && *at == ']') {
        at++;
        return false;
    }
    if (first) return true;
    if (at == end || *at != ',') return unexpected("\",\" or \"]\"");
    at++;
    skipSpace();
    return true;
}

// Consumes the key and its colon, and leaves `at` before the value. The key may lie in `scratch`,
// so it holds only until that is used again. A comma before the closing brace fails, as readString
// then finds no quote.
bool Reader::nextKey(bool first, std::string_view& key, std::string& scratch) {
    skipSpace();
    if (failed) return false;
    if (at != end && *at == '}') {
        at++;
        return false;
    }
    if (!first) {
        if (at == end || *at != ',') return unexpected("\",\" or \"}\"");
        at++;
        skipSpace();
    }
    if (!readString(key, scratch)) return false;
    skipSpace();
    if (at == end || *at != ':') return unexpected("\":\"");
    at++;
    return true;
}

bool Reader::Read(Value& out) {
    switch (Next()) {
    case Kind::Null:
        return Null() ? (out = nullptr, true) : unexpected("null");
    case Kind::Bool: {
        bool flag = false;
        if (!Read(flag)) return false;
        out = flag;
        return true;
    }
    case Kind::Number: {
        auto number = numberText();
        if (number.empty()) return fail("invalid JSON: not a number");
        // Whole numbers stay exact as long as an integer type holds them: 9223372036854775808 is
        // one too many for int64 and goes to uint64. Fractions and larger numbers become a double.
        if (auto whole = text::Parse<std::int64_t>(number))
            out = *whole;
        else if (auto large = text::Parse<std::uint64_t>(number))
            out = *large;
        else if (auto real = text::Parse<double>(number))
            out = *real;
        else
            return fail("the number is too large");
        return true;
    }
    case Kind::String: {
        std::string_view text;
        std::string scratch;
        if (!readString(text, scratch)) return false;
        out = text;
        return true;
    }
    case Kind::Array: {
        Array list;
        // Each element is read in its place in the list. `out` changes only once the whole list
        // has been read.
        if (!Elements([&] { return Read(list.emplace_back(nullptr)); })) return false;
        out = std::move(list);
        return true;
    }
    case Kind::Object: {
        Object object;
        // A key that comes twice finds the same member again, so the last value wins.
        if (!Members([&](std::string_view key) { return Read(object[key]); })) return false;
        out = std::move(object);
        return true;
    }
    default:
        return unexpected("a value");
    }
}

// Passes over one value but checks its form on the way, escapes in texts included. Numbers are not
// converted, so their range goes unchecked.
bool Reader::Skip() {
    switch (Next()) {
    case Kind::Null:
        return Null() || unexpected("null");
    case Kind::Bool: {
        bool flag = false;
        return Read(flag);
    }
    case Kind::Number:
        return !numberText().empty() || fail("invalid JSON: not a number");
    case Kind::String: {
        std::string_view text;
        std::string scratch;
        return readString(text, scratch);
    }
    case Kind::Array:
        return Elements([&] { return Skip(); });
    case Kind::Object:
        return Members([&](std::string_view) { return Skip(); });
    default:
        return unexpected("a value");
    }
}

bool Reader::Read(Raw& out) {
    skipSpace();
    // Space before the value is left out, while space inside it is kept as written.
    auto from = at;
    if (!Skip()) return false;
    out.Text.assign(from, at);
    return true;
}

// Writing

void Writer::Write(std::int64_t value) { fmt::format_to(std::back_inserter(out), "{}", value); }
void Writer::Write(std::uint64_t value) { fmt::format_to(std::back_inserter(out), "{}", value); }
void Writer::Write(double value) { appendNumber(out, value); }
void Writer::Write(float value) { appendNumber(out, value); }

void Writer::Write(std::string_view value) {
    out += '"';
    auto at = value.data(), end = at + value.size();
    while (at != end) {
        auto plain = afterPlain(at, end);
        if (options.EscapeHtml)
            plain = std::find_if(at, plain, [](char c) { return c == '<' || c == '>' || c == '&'; });
        out.append(at, plain);
        at = plain;
        if (at == end) break;
        auto rune = text::FirstRune({at, end});
        switch (rune.Value) {
        case '"':
            out += "\\\"";
            break;
        case '\\':
            out += "\\\\";
            break;
        case '\n':
            out += "\\n";
            break;
        case '\r':
            out += "\\r";
            break;
        case '\t':
            out += "\\t";
            break;
        default:
            if (rune.Value < 0x80)
                fmt::format_to(std::back_inserter(out), "\\u{:04x}", static_cast<unsigned>(rune.Value));
            else
                text::AppendRune(out, rune.Value);
        }
        at += rune.Size;
    }
    out += '"';
}

void Writer::Write(const Value& value) {
    switch (value.kind()) {
    case boost::json::kind::null:
        Null();
        break;
    case boost::json::kind::bool_:
        Write(value.get_bool());
        break;
    case boost::json::kind::int64:
        Write(value.get_int64());
        break;
    case boost::json::kind::uint64:
        Write(value.get_uint64());
        break;
    case boost::json::kind::double_:
        Write(value.get_double());
        break;
    case boost::json::kind::string:
        Write(std::string_view(value.get_string()));
        break;
    case boost::json::kind::array:
        BeginArray();
        for (const auto& element : value.get_array()) {
            Element();
            Write(element);
        }
        EndArray();
        break;
    case boost::json::kind::object:
        Write(value.get_object());
        break;
    }
}

void Writer::Write(const Object& value) {
    std::vector<const boost::json::key_value_pair*> members;
    members.reserve(value.size());
    for (const auto& member : value) members.push_back(&member);
    // Sorted by key, so that equal objects give the same text in whatever order their members were
    // added. Only pointers are sorted, and the members stay where they are.
    std::ranges::sort(members, {}, [](auto* member) { return std::string_view(member->key()); });
    BeginObject();
    for (auto* member : members) {
        Key(member->key());
        Write(member->value());
    }
    EndObject();
}

void Writer::Write(const Raw& value) {
    // Nothing at all after a key or a comma would be invalid JSON. Other text goes out unchanged,
    // with neither a check nor new indentation.
    if (value.Text.empty())
        Null();
    else
        out += value.Text;
}

void Writer::begin(char bracket) {
    out += bracket;
    depth++;
    first = true;
}

void Writer::finish(char bracket) {
    depth--;
    // An empty list or object stays on one line, as [] or {}. Otherwise the bracket gets the
    // indentation of the level outside: with an Indent of 2, elements at depth 2 have 4 spaces and
    // their closing bracket has 2.
    if (options.Indent > 0 && !first)
        out.append(1, '\n').append(static_cast<std::size_t>(depth * options.Indent), ' ');
    out += bracket;
    // The value just closed is itself an element or member of the level outside, so the next one
    // there needs a comma.
    first = false;
}

void Writer::separate() {
    if (!first) out += ',';
    first = false;
    if (options.Indent > 0) out.append(1, '\n').append(static_cast<std::size_t>(depth * options.Indent), ' ');
}

// To be called before each element of a list. Members of an object get their comma from Key
// instead, and the value after a key needs no call.
void Writer::Element() { separate(); }

void Writer::Key(std::string_view key) {
    separate();
    Write(key);
    out += options.Indent > 0 ? ": " : ":";
}

// Null when the key is missing and also when `value` is no object. The result points into `value`
// and lives no longer than it.
const Value* Find(const Value& value, std::string_view key) {
    return value.is_object() ? value.get_object().if_contains(key) : nullptr;
}

// Takes null, so the result of Find can be passed straight in. A missing value, one of another
// kind and an empty text all give an empty view.
std::string_view Text(const Value* value) {
    return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

}  // namespace base::json

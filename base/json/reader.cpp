/*
 * Reads JSON by pulling values one at a time from the bytes between a cursor `at` and `end`. Next
 * peeks at the first byte of a value and moves past nothing but blanks; the Read methods, Skip and
 * pushValue then consume what it announced. The first failure sticks: later ones return false and
 * leave its text alone, so a caller may pass false upwards without asking why. A text that merely
 * stops too soon is kept apart from one that is wrong, so that Failure can tell them apart.
 * Strings without escapes are handed out as views into the input.
 */
#include "base/json/json.h"

#include <fmt/format.h>

#include <algorithm>
#include <boost/json/value_stack.hpp>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>

#if __has_include(<xlocale.h>)
#include <xlocale.h>
#endif

#include "base/json/scan.h"
#include "base/text.h"

namespace base::json {
namespace {

constexpr int maxDepth = 1000;  // each level costs stack, and nobody means more

// The copy is there because strtod needs a terminating zero. 1e999 comes back infinite and gives
// nothing, while 1e-999 gives 0. An empty text gives nothing too, which is how readNumber's
// refusal reaches the callers.
std::optional<double> parseReal(std::string_view number) {
    if (auto value = text::Parse<double>(number)) return value;
    // Too large or too small, and only strtod says which: what is too small is 0.
    static const locale_t plain = ::newlocale(LC_ALL_MASK, "C", nullptr);
    auto value = ::strtod_l(std::string(number).c_str(), nullptr, plain);
    return number.empty() || std::isinf(value) ? std::nullopt : std::optional(value);
}

}  // namespace

// Returns false in every case, so a caller can fail and leave in one statement.
bool Reader::Fail(std::string text) {
    if (!failed) failure = std::move(text);
    failed = true;
    return false;
}
// Lines and columns count from 1, bytes from 0. In `[1 2]` the 2 is at byte 3. In a text whose
// second line is `  "a": x`, nine bytes stand before the x and the line feed is byte 1, so the
// column is 9 - 1 = 8.
bool Reader::fail(std::string_view text) {
    if (failed) return false;
    const std::string_view before(start, at);
    const auto lines = std::ranges::count(before, '\n');
    if (lines == 0) return Fail(fmt::format("{} at byte {}", text, before.size()));
    // Somebody wrote this by hand and will look for the place.
    return Fail(fmt::format("{} in line {}, column {}", text, lines + 1, before.size() - before.rfind('\n')));
}

Error Reader::Failure() const { return endsEarly ? Error(ErrEndsEarly, failure) : Error(failure); }

// endsEarly is set only together with the first failure, so it can't turn an earlier error into a
// text that ended too soon.
bool Reader::failAtEnd() {
    if (failed) return false;
    endsEarly = true;
    return Fail(std::string(ErrEndsEarly.Text));
}

// At the end of the input this becomes failAtEnd, whatever was wanted. Otherwise the whole first
// rune is quoted, not just its first byte, so that the message doesn't cut a character in two.
bool Reader::unexpected(const char* wanted) {
    if (failed) return false;
    skipSpace();
    if (at == end) return failAtEnd();
    return fail(fmt::format("{} expected, found {}", wanted,
                            text::Quote(std::string_view(at, text::FirstRune({at, end}).Size))));
}

// Decides by one byte and leaves the cursor on it: `nulx` is announced as Null, and only literal
// finds out. After a failure the answer is Invalid, which keeps callers from reading on.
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

// A rest that is a mere beginning of the word, such as `tru` or nothing at all, ends too early.
// Any other mismatch returns false without recording a failure or moving the cursor, so the caller
// has to report it. What follows the word is not looked at.
bool Reader::literal(std::string_view word) {
    std::string_view rest(at, end);
    if (rest.size() < word.size() && word.starts_with(rest)) return failAtEnd();
    if (!rest.starts_with(word)) return false;
    at += word.size();
    return true;
}

// False alone doesn't mean failure: when another kind of value stands here nothing is recorded,
// and the value can still be read.
bool Reader::Null() { return Next() == Kind::Null && literal("null"); }

bool Reader::Read(bool& out) {
    if (Next() != Kind::Bool) return unexpected("true or false");
    out = *at == 't';
    // When literal has already recorded an early end, unexpected returns false and that failure
    // stays.
    return literal(out ? "true" : "false") || unexpected("true or false");
}

// Takes the longest run that JSON allows as a number. An empty Text means refusal, and a failure
// is recorded only if the input ended where a digit was due; callers add their own, which does
// nothing in that case. Whole is true when there is neither fraction nor exponent.
Reader::number Reader::readNumber() {
    auto from = at;
    auto digits = [&] {
        auto first = at;
        while (at != end && *at >= '0' && *at <= '9') at++;
        return at != first || (at == end && failAtEnd());
    };
    if (at != end && *at == '-') at++;
    bool zero = at != end && *at == '0';
    // A leading zero must stand alone: `0` and `-0` have one and two bytes and pass, `01` and
    // `-01` have one more and are refused.
    if (!digits() || (zero && at - from > (*from == '-' ? 2 : 1))) return {};
    if (at == end || (*at != '.' && *at != 'e' && *at != 'E')) return {{from, at}, true};
    if (*at == '.') {
        at++;
        if (!digits()) return {};
    }
    if (at != end && (*at == 'e' || *at == 'E')) {
        at++;
        if (at != end && (*at == '+' || *at == '-')) at++;
        if (!digits()) return {};
    }
    return {{from, at}, false};
}

bool Reader::Read(std::int64_t& out) {
    if (Next() != Kind::Number) return unexpected("a whole number");
    auto number = text::Parse<std::int64_t>(readNumber().Text);
    if (!number) return fail("not a whole number of 64 bits");
    out = *number;
    return true;
}

bool Reader::Read(std::uint64_t& out) {
    if (Next() != Kind::Number) return unexpected("a whole number");
    auto number = text::Parse<std::uint64_t>(readNumber().Text);
    if (!number) return fail("not a whole number from 0 that fits 64 bits");
    out = *number;
    return true;
}

bool Reader::Read(double& out) {
    if (Next() != Kind::Number) return unexpected("a number");
    auto number = parseReal(readNumber().Text);
    if (!number) return fail("not a number, or too large");
    out = *number;
    return true;
}

// Expects the cursor on the opening quote. `out` is a view either of the input or of `scratch`, so
// it is valid only while both stay unchanged. Scratch is filled only when there is an escape to
// resolve or broken UTF-8 to replace.
bool Reader::readString(std::string_view& out, std::string& scratch) {
    if (at == end || *at != '"') return unexpected("a text");
    auto from = ++at;
    bool high = false;
    at = internal::nextSpecial(at, end, high);
    out = {from, at};
    if (high && !text::IsUtf8(out)) out = scratch = text::ToUtf8(out);
    if (at != end && *at == '"') {
        at++;
        return true;
    }
    // The first run may already be in scratch, repaired by the line that checks UTF-8. Otherwise
    // it is copied now, which also drops what an earlier call left there.
    if (out.data() != scratch.data()) scratch.assign(out);
    // Here the cursor is on a backslash or a control character. For `a\nb` the `a` is in scratch
    // already; one round adds the line feed and then the run `b`, and the closing quote ends the
    // loop.
    while (at != end && *at != '"') {
        if (*at != '\\') return fail("invalid JSON: control character in a text");
        if (!readEscape(scratch)) return false;
        from = at;
        at = internal::nextSpecial(at, end, high);
        if (high && !text::IsUtf8({from, at}))
            scratch += text::ToUtf8({from, at});
        else
            scratch += std::string_view(from, at);
    }
    if (at == end) return failAtEnd();
    at++;
    // Set only now, since appending may have moved the memory of scratch.
    out = scratch;
    return true;
}

// Expects the cursor on the backslash and leaves it behind the whole escape.
bool Reader::readEscape(std::string& out) {
    if (end - at < 2) return failAtEnd();
    auto escape = at[1];
    at += 2;
    switch (escape) {
    case '"':
    case '\\':
    case '/':
        out += escape;
        return true;
    case 'b':
        out += '\b';
        return true;
    case 'f':
        out += '\f';
        return true;
    case 'n':
        out += '\n';
        return true;
    case 'r':
        out += '\r';
        return true;
    case 't':
        out += '\t';
        return true;
    case 'u':
        break;
    default:
        return fail("invalid JSON: unknown escape in a text");
    }
    // from_chars stops at the first byte that is no hexadecimal digit, so anything short of four
    // digits shows in `ptr`. The cursor moves only on success.
    auto hex4 = [&](char32_t& value) {
        if (end - at < 4) return failAtEnd();
        unsigned number = 0;
        auto result = std::from_chars(at, at + 4, number, 16);
        if (result.ptr != at + 4) return false;
        value = number;
        at += 4;
        return true;
    };
    char32_t value = 0;
    if (!hex4(value)) return fail("invalid JSON: four hexadecimal digits expected");
    if (value >= 0xD800 && value < 0xDC00 && end - at >= 6 && at[0] == '\\' && at[1] == 'u') {
        auto back = at;
        char32_t low = 0;
        at += 2;
        if (hex4(low) && low >= 0xDC00 && low < 0xE000)
            value = 0x10000 + ((value - 0xD800) << 10) + (low - 0xDC00);
        else
            at = back;  // a lone half: replaced by AppendRune
    }
    text::AppendRune(out, value);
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
    // Equal pointers mean that the text was built in scratch, which can then be moved instead of
    // copied.
    if (text.data() == scratch.data())
        out = std::move(scratch);
    else
        out.assign(text);
    return true;
}

bool Reader::open(char bracket) {
    skipSpace();
    if (failed || at == end || *at != bracket) return unexpected(bracket == '{' ? "an object" : "a list");
    // The 1000th level is accepted, the next one fails with the cursor still on its bracket.
    if (++depth > maxDepth) return fail("JSON nested too deeply");
    at++;
    return true;
}

// The closing bracket is already consumed by nextElement or nextKey. These return false both at
// the bracket and on failure, and `failed` tells which it was.
bool Reader::close() {
    depth--;
    return !failed;
}

// True means that an element has to follow. After a comma the bracket isn't looked for again, so
// in `[1,]` the reading of the element meets `]` and refuses it.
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

// Leaves the cursor behind the colon. The key may be a view of `scratch`, and then lasts only
// until scratch is used again. After a comma a quote is required, which refuses `{"a":1,}`.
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
    // The stack knows how many members there are before it makes an object.
    unsigned char memory[4096];
    boost::json::value_stack stack({}, memory, sizeof memory);
    // The values are built in the storage of `out`, so the assignment at the end can take them
    // over. On failure `out` keeps its old value.
    stack.reset(out.storage());
    if (!pushValue(stack)) return false;
    out = stack.release();
    return true;
}

// On success exactly one value more is on the stack. Elements are pushed first and then folded
// into their container: `[1,[2,3]]` pushes 1, 2 and 3, makes an array of the last two, then an
// array of the two that remain.
bool Reader::pushValue(boost::json::value_stack& stack) {
    std::size_t count = 0;
    switch (Next()) {
    case Kind::Null:
        if (!Null()) return unexpected("null");
        stack.push_null();
        return true;
    case Kind::Bool: {
        bool flag = false;
        if (!Read(flag)) return false;
        stack.push_bool(flag);
        return true;
    }
    case Kind::Number: {
        auto number = readNumber();
        if (number.Text.empty()) return fail("invalid JSON: not a number");
        // Signed comes first, unsigned takes what lies above it up to 18446744073709551615, and
        // larger whole numbers become doubles. `1.0` isn't Whole and stays a double.
        if (number.Whole) {
            if (auto whole = text::Parse<std::int64_t>(number.Text)) {
                stack.push_int64(*whole);
                return true;
            }
            if (auto large = text::Parse<std::uint64_t>(number.Text)) {
                stack.push_uint64(*large);
                return true;
            }
        }
        auto real = parseReal(number.Text);
        if (!real) return fail("the number is too large");
        stack.push_double(*real);
        return true;
    }
    case Kind::String: {
        std::string_view text;
        std::string scratch;
        if (!readString(text, scratch)) return false;
        stack.push_string(text);
        return true;
    }
    case Kind::Array:
        if (!Elements([&] { return count++, pushValue(stack); })) return false;
        stack.push_array(count);
        return true;
    case Kind::Object:
        if (!Members([&](std::string_view key) {
                stack.push_key(key);
                count++;
                return pushValue(stack);
            }))
            return false;
        stack.push_object(count);
        return true;
    default:
        return unexpected("a value");
    }
}

// Walks over a value by the same grammar as pushValue but doesn't convert numbers, so `1e999`
// passes here and fails there.
bool Reader::Skip() {
    switch (Next()) {
    case Kind::Null:
        return Null() || unexpected("null");
    case Kind::Bool: {
        bool flag = false;
        return Read(flag);
    }
    case Kind::Number:
        return !readNumber().Text.empty() || fail("invalid JSON: not a number");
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
    // Taken after the blanks, so Text begins with the value itself and keeps the blanks inside it
    // as they were.
    auto from = at;
    if (!Skip()) return false;
    out.Text.assign(from, at);
    return true;
}

}  // namespace base::json

/*
 * Appends JSON to the string `out`, piece by piece. The methods for single values write just the
 * value; commas, line breaks and indentation come from separate, which Element and Key call first,
 * so one of these has to precede each member of a container. The shared state is `depth` and
 * `first`, which begin, separate and finish keep in step. Strings go through the same scan as in
 * the reader, and objects are written sorted by key, whatever order they hold.
 */
#include "base/json/json.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <charconv>
#include <cmath>

#include "base/json/scan.h"
#include "base/text.h"

namespace base::json {
namespace {

template <typename Whole>
void appendWhole(std::string& out, Whole value) {
    // The longest values, -9223372036854775808 and 18446744073709551615, take 20 characters, so
    // to_chars always has room.
    char digits[24];
    out += std::string_view(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

// JSON has no infinity or NaN, so they become null. The type is kept because to_chars writes the
// fewest digits that give back the same Float: 0.1f gives 0.1, but widened to double it would give
// 0.10000000149011612.
template <typename Float>
void appendNumber(std::string& out, Float value) {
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
    // to_chars writes a sign and at least two digits after the `e`, so the first digit is at e +
    // 2. 1e+21 has a 2 there and stays as it is.
    if (auto e = text.find('e'); e != text.npos && text[e + 2] == '0')
        out.append(text.substr(0, e + 2)).append(text.substr(e + 3));  // 1e-07 as 1e-7
    else
        out.append(text);
}

// In one step, since most texts and all keys come here.
void appendQuoted(std::string& out, std::string_view plain) {
    // `plain` goes in unchecked, so it must need no escape, and it must not point into `out`,
    // whose memory may move. With one byte in `out` and the text `ab`, from is 1 and size 5: the
    // quotes go to 1 and 4, the text between them.
    const auto from = out.size(), size = from + plain.size() + 2;
    // The library's own second argument is wrong where the text has to grow.
    out.resize_and_overwrite(size, [&](char* text, std::size_t) {
        text[from] = text[size - 1] = '"';
        plain.copy(text + from + 1, plain.size());
        return size;
    });
}

void appendEscape(std::string& out, char c) {
    constexpr std::string_view digits = "0123456789abcdef";
    const char escape[] = {'\\', 'u', '0', '0', digits[c >> 4 & 15], digits[c & 15]};
    out.append(escape, sizeof escape);
}

}  // namespace

void Writer::Write(std::int64_t value) { appendWhole(out, value); }
void Writer::Write(std::uint64_t value) { appendWhole(out, value); }
void Writer::Write(double value) { appendNumber(out, value); }
void Writer::Write(float value) { appendNumber(out, value); }

void Writer::Write(std::string_view value) {
    auto at = value.data(), end = at + value.size();
    bool high = false;
    auto special = internal::nextSpecial(at, end, high);
    // Plain ASCII without anything to escape needs no loop. With EscapeHtml the scan isn't enough,
    // as it doesn't stop at `<`, `>` or `&`.
    if (special == end && !high && !options.EscapeHtml) return appendQuoted(out, value);

    out += '"';
    // Each round writes the run up to `special` and then the escape of that one byte. The first
    // run was found above; `high` is set anew for each run, so only runs with bytes from 0x80 on
    // are checked as UTF-8.
    for (; at != end; special = internal::nextSpecial(at, end, high)) {
        if (high || options.EscapeHtml)
            appendPlain({at, special}, high);
        else
            out += std::string_view(at, special);
        at = special;
        if (at == end) break;
        switch (*at) {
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
            appendEscape(out, *at);
        }
        at++;
    }
    out += '"';
}

void Writer::appendPlain(std::string_view text, bool high) {
    // Owns the repaired text that `text` then points to, so it has to live until the last append.
    std::string sound;
    if (high && !text::IsUtf8(text)) text = sound = text::ToUtf8(text);
    if (options.EscapeHtml) {
        for (auto at = text.find_first_of("<>&"); at != text.npos; at = text.find_first_of("<>&")) {
            out += text.substr(0, at);
            appendEscape(out, text[at]);
            text.remove_prefix(at + 1);
        }
    }
    out += text;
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
    // Sorting takes most of the time that an object takes: so the first eight bytes of each key are compared
    // as one number, and few members need no memory of their own.
    struct member {
        std::uint64_t Start;
        const boost::json::key_value_pair* Pair;
    };
    // The first byte lands in the highest place, so comparing numbers compares bytes in order.
    // Short keys are filled with zeros: `ab` gives 0x6162000000000000, which is more than `a` and
    // less than `b`. The unsigned char keeps bytes from 0x80 on from being extended by their sign.
    auto startOf = [](std::string_view key) {
        std::uint64_t start = 0;
        for (unsigned char c : key.substr(0, 8)) start = start << 8 | c;
        for (auto i = key.size(); i < 8; i++) start <<= 8;
        return start;
    };
    boost::container::small_vector<member, 24> members;
    members.reserve(value.size());
    for (const auto& pair : value) {
        members.push_back({startOf(pair.key()), &pair});
    }
    std::ranges::sort(members, [](const member& a, const member& b) {
        // Equal starts settle nothing, as with `description` and `descriptor`, so the full keys
        // decide.
        return a.Start != b.Start ? a.Start < b.Start
                                  : std::string_view(a.Pair->key()) < std::string_view(b.Pair->key());
    });
    BeginObject();
    for (const auto& each : members) {
        Key(each.Pair->key());
        Write(each.Pair->value());
    }
    EndObject();
}

// Keeps the output valid whatever Text holds: empty becomes null, one complete JSON value goes in
// byte for byte without new indentation, and anything else is written as a string. AtEnd is needed
// because Skip alone would accept `1 2`.
void Writer::Write(const Raw& value) {
    if (value.Text.empty()) return Null();
    if (Reader in(value.Text); in.Skip() && in.AtEnd())
        out += value.Text;
    else
        Write(std::string_view(value.Text));
}

void Writer::begin(char bracket) {
    out += bracket;
    depth++;
    first = true;
}

void Writer::finish(char bracket) {
    depth--;
    // `first` is still true when nothing was written since begin, so an empty container stays `[]`
    // or `{}` on one line.
    if (options.Indent > 0 && !first)
        out.append(1, '\n').append(static_cast<std::size_t>(depth * options.Indent), ' ');
    out += bracket;
    // The container was itself a member, so the next one around it needs a comma.
    first = false;
}

// With Indent 2 at depth 1, a second member is preceded by a comma, a line feed and two blanks.
void Writer::separate() {
    if (!first) out += ',';
    first = false;
    if (options.Indent > 0) out.append(1, '\n').append(static_cast<std::size_t>(depth * options.Indent), ' ');
}

void Writer::Element() { separate(); }

void Writer::Key(std::string_view key) {
    separate();
    Write(key);
    out += options.Indent > 0 ? ": " : ":";
}

// Skips the scan that Key makes, so the key must contain nothing that needs an escape.
void Writer::PlainKey(std::string_view key) {
    separate();
    appendQuoted(out, key);
    out += options.Indent > 0 ? ": " : ":";
}

}  // namespace base::json

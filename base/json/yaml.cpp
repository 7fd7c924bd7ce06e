/*
 * Turns YAML into JSON values and back. Parse lets yaml-cpp build the nodes, and a converter
 * copies them recursively while counting values, text and depth; what exceeds a limit is thrown as
 * a YAML exception and, like a syntax error, becomes an Error in Parse. Write goes the other way:
 * write and writeAfter call each other down the value, and quoted decides which texts can stand
 * without quotes.
 */
#include "base/json/yaml.h"

#include <yaml-cpp/yaml.h>

#include <algorithm>
#include <array>

#include "base/text.h"

namespace base::yaml {
namespace {

// A few lines of aliases to aliases can stand for billions of values, and an alias can stand for itself.
constexpr int maxValues = 100'000;
// 16,777,216 bytes, counted over keys and values together, and again for each alias that repeats
// them.
constexpr std::size_t maxTextSize = 16u << 20;
constexpr int maxDepth = 100;

constexpr std::array<std::string_view, 5> nulls{"", "~", "null", "Null", "NULL"};
constexpr std::array<std::string_view, 6> booleans{"true", "True", "TRUE", "false", "False", "FALSE"};
// Some readers take these for booleans too.
constexpr std::array<std::string_view, 6> doubtful{"y", "n", "yes", "no", "on", "off"};

// The order matters: null and booleans first, then whole numbers, so that 12 doesn't become a
// double. `1.2.3` passes the test of its characters, but neither Parse takes it, and it stays a
// text.
json::Value plainValue(const std::string& text) {
    if (text::IsOneOf(text, nulls)) return nullptr;
    if (text::IsOneOf(text, booleans)) return text::Lower(text) == "true";
    // Only what looks like a number: not "nan", and not "1e5" within a version's name.
    if (text.find_first_not_of("+-.0123456789eE") != std::string::npos) return json::Value(text);
    if (auto number = text::Parse<std::int64_t>(text)) return *number;
    if (auto number = text::Parse<double>(text)) return *number;
    return json::Value(text);
}

// Holds the totals for one document, so each Parse needs a new one.
class converter {
public:
    explicit converter(std::span<const std::string_view> textKeys) : textKeys(textKeys) {}

    // `key` is the nearest mapping key above the node. Sequences pass it on, so with `codes` among
    // the textKeys `codes: [007]` keeps "007".
    json::Value Convert(const YAML::Node& node, std::string_view key, int depth) {
        if (++values > maxValues) throw YAML::Exception(node.Mark(), "too many values");
        if (depth > maxDepth) throw YAML::Exception(node.Mark(), "nested too deeply");
        switch (node.Type()) {
        case YAML::NodeType::Scalar: {
            // yaml-cpp tags an unquoted scalar `?` and a quoted one `!`. So 'null' in quotes stays
            // a text, as does a scalar with an explicit tag.
            const bool plain = node.Tag() == "?" || node.Tag().empty();
            return plain && !text::IsOneOf(key, textKeys) ? plainValue(scalar(node))
                                                          : json::Value(scalar(node));
        }
        case YAML::NodeType::Sequence: {
            json::Array out;
            for (const auto& element : node) out.push_back(Convert(element, key, depth + 1));
            return out;
        }
        case YAML::NodeType::Map: {
            json::Object out;
            for (const auto& member : node) {
                if (!member.first.IsScalar())
                    throw YAML::Exception(member.first.Mark(), "a key must be a plain text");
                const auto& name = scalar(member.first);
                // A repeated key keeps its first place and takes the last value.
                out.insert_or_assign(name, Convert(member.second, name, depth + 1));
            }
            return out;
        }
        default:
            return nullptr;
        }
    }

private:
    // An alias yields the same node again, so its text counts at each use, though yaml-cpp holds
    // it once.
    const std::string& scalar(const YAML::Node& node) {
        textSize += node.Scalar().size();
        if (textSize > maxTextSize) throw YAML::Exception(node.Mark(), "too much text");
        return node.Scalar();
    }

    // Only a view: the caller's keys have to outlive the conversion.
    const std::span<const std::string_view> textKeys;
    int values = 0;
    std::size_t textSize = 0;
};

std::string quoted(std::string_view text) {
    auto isWordCharacter = [](unsigned char c) {
        return std::isalnum(c) || c >= 0x80 || std::string_view(" _./()").contains(c);
    };
    // Deliberately narrow: a text that starts with a digit or holds a colon or a hyphen is quoted,
    // so `a-b` is written "a-b".
    const bool plain = !text.empty() && std::isalpha(static_cast<unsigned char>(text[0])) &&
                       !text.ends_with(' ') && std::ranges::all_of(text, isWordCharacter) && text::IsUtf8(text);
    const auto lower = text::Lower(text);
    if (plain && !text::IsOneOf(lower, nulls) && !text::IsOneOf(lower, booleans) &&
        !text::IsOneOf(lower, doubtful))
        return std::string(text);
    // A JSON string also reads as a double-quoted YAML text, so its escapes serve here too.
    return json::Write(std::string(text));
}

void write(std::string& out, const json::Value& value, std::size_t indent);

// A value after "key:" or "-".
void writeAfter(std::string& out, const json::Value& value, std::size_t indent) {
    // Members of a filled container start on a new line, while `{}`, `[]` and single values stay
    // behind the key.
    const bool nested =
        (value.is_object() && !value.get_object().empty()) || (value.is_array() && !value.get_array().empty());
    out += nested ? "\n" : " ";
    write(out, value, indent);
}

void write(std::string& out, const json::Value& value, std::size_t indent) {
    const std::string before(indent, ' ');
    if (value.is_object() && !value.get_object().empty()) {
        for (const auto& [key, member] : value.get_object()) {
            out += before + quoted(key) + ":";
            writeAfter(out, member, indent + 4);
        }
    } else if (value.is_array() && !value.get_array().empty()) {
        for (const auto& element : value.get_array()) {
            const auto start = out.size();
            // The element is written first and its dash added after. A single value starts without
            // blanks, so `    - ` is inserted at indent 4. A filled container starts with six
            // blanks there, and the fifth becomes the dash, which keeps its further lines aligned.
            // No single value begins with a blank, since quoted would put it in quotes.
            write(out, element, indent + 2);
            // The dash takes the place of the element's own first blanks.
            if (out[start] != ' ')
                out.insert(start, before + "- ");
            else
                out[start + indent] = '-';
        }
    } else {
        out += value.is_string() ? quoted(json::Text(&value)) : json::Write(value);
        out += "\n";
    }
}

}  // namespace

Result<json::Value> Parse(std::string_view text, std::span<const std::string_view> textKeys) {
    try {
        return converter(textKeys).Convert(YAML::Load(std::string(text)), "", 0);
    } catch (const YAML::Exception& error) {
        return Error(error.what());
    }
}

std::string Write(const json::Value& value) {
    std::string out;
    write(out, value, 0);
    return out;
}

}  // namespace base::yaml

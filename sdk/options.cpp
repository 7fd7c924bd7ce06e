/*
 * Moves model options between loose values and the typed members of Options. FromMap fills an
 * Options from a JSON map, while FormatParams turns the words a person typed into such a map. Both
 * look a name up through visitOption, which hands their visitor a pointer to the matching member,
 * and the type of that member picks the overload of assign or parse. An option added to the
 * JsonFields table with one of the three types is thus handled both ways without a change here.
 */
#include "sdk/options.h"

#include <fmt/format.h>

#include <cmath>

#include "base/log.h"
#include "base/text.h"

namespace sdk {
namespace {

// Calls visit(member) with the member of that name: a std::int64_t, a float or a list of texts.
// False when there is none.
template <typename Visit>
bool visitOption(std::string_view name, Visit visit) {
    auto tryField = [&](const auto& field) {
        if (field.Key != name) return false;
        visit(field.Member);
        return true;
    };
    // The fold over || stops at the first field that returns true, so visit runs at most once. It
    // is compiled for every field, though, so a visitor must accept all three member types.
    return JsonFields(Options()).Apply([&](const auto&... fields) { return (tryField(fields) || ...); });
}

base::Error wrongType(std::string_view name, std::string_view wanted) {
    return base::Error(fmt::format("option {} must be of {}", text::Quote(name), wanted));
}

base::Result<> assign(std::int64_t& out, std::string_view name, const json::Value& value) {
    // A double loses its fraction, so 128.9 becomes 128. The bound keeps the cast defined: 1e300
    // is refused, and so is NaN, for which the comparison is false.
    if (value.is_int64())
        out = value.get_int64();
    else if (value.is_double() && std::abs(value.get_double()) < 0x1p63)
        out = static_cast<std::int64_t>(value.get_double());
    else
        return wrongType(name, "type integer");
    return {};
}

base::Result<> assign(float& out, std::string_view name, const json::Value& value) {
    // A whole number is a number too: people write a temperature of 1, and that is how it arrives.
    if (!value.is_number()) return wrongType(name, "type float32");
    out = value.to_number<float>();
    return {};
}

base::Result<> assign(std::vector<std::string>& out, std::string_view name, const json::Value& value) {
    if (!value.is_array()) return wrongType(name, "type array");
    // Collected aside, so that a bad element halfway leaves the member as it was.
    std::vector<std::string> texts;
    for (const auto& element : value.get_array()) {
        if (!element.is_string()) return wrongType(name, "an array of strings");
        texts.emplace_back(json::Text(&element));
    }
    out = std::move(texts);
    return {};
}

base::Result<json::Value> parse(std::int64_t, const std::vector<std::string>& typed) {
    // The unnamed first parameter only selects the overload. Just the first word counts, but the
    // error shows them all; an empty list is parsed as "" and ends as "invalid int value []".
    auto number = text::Parse<std::int64_t>(typed.empty() ? "" : typed.front());
    if (!number) return base::Error(fmt::format("invalid int value [{}]", text::Join(typed, " ")));
    return json::Value(*number);
}

base::Result<json::Value> parse(float, const std::vector<std::string>& typed) {
    auto number = text::Parse<float>(typed.empty() ? "" : typed.front());
    if (!number || !std::isfinite(*number))
        return base::Error(fmt::format("invalid float value [{}]", text::Join(typed, " ")));
    // By its own digits: widened to a double as it is, 0.7 would be sent as 0.699999988079071.
    return json::Value(*text::Parse<double>(fmt::format("{}", *number)));
}

base::Result<json::Value> parse(const std::vector<std::string>&, const std::vector<std::string>& typed) {
    json::Array texts;
    for (const auto& text : typed) texts.emplace_back(text);
    return json::Value(std::move(texts));
}

}  // namespace

base::Result<> Options::FromMap(const json::Object& options) {
    for (const auto& [name, value] : options) {
        // Stays a success for unknown names and nulls, so TRY below lets the loop go on.
        base::Result<> result;
        bool known = visitOption(name, [&](auto member) {
            if (!value.is_null()) result = assign(this->*member, name, value);
        });
        if (!known) base::log::Warn("invalid option provided", {{"option", std::string_view(name)}});
        TRY(result);
    }
    return {};
}

base::Result<json::Object> FormatParams(const std::map<std::string, std::vector<std::string>>& typed) {
    json::Object options;
    for (const auto& [name, texts] : typed) {
        // Starts as the error and is replaced only if visitOption finds the name.
        base::Result<json::Value> value = base::Error(fmt::format("unknown parameter '{}'", name));
        visitOption(name, [&]<typename T>(T Options::*) { value = parse(T{}, texts); });
        options[name] = TRY(value);
    }
    return options;
}

}  // namespace sdk

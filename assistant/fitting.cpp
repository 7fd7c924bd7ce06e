/*
 * Brings a model's arguments closer to a tool's schema, then tells what still doesn't fit.
 * FittedArguments goes through the declared properties and calls fit, which descends into lists
 * and objects and replaces a value only where meant finds one reading of it. IgnoredArguments
 * expects arguments that were fitted before; it changes nothing and returns lines for the model.
 * Both judge a value with kindOf and isOf.
 */
#include "assistant/fitting.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace assistant {
namespace {

// The one kind that a value may have; empty when there are several or none is named.
std::string kindOf(const sdk::ToolProperty& wanted) {
    // A copy, as "null" is struck from it: string and null give "string", string and integer give
    // "".
    auto kinds = wanted.Type.Names;
    std::erase(kinds, "null");
    return kinds.size() == 1 && wanted.AnyOf.empty() ? kinds.front() : "";
}

// A double counts when it has no fraction: 3.0 is whole, 3.5 isn't.
bool isWhole(const json::Value& value) {
    if (!value.is_double()) return value.is_number();
    return value.get_double() == std::trunc(value.get_double());
}

bool isOf(const std::string& kind, const json::Value& value) {
    if (kind == "string") return value.is_string();
    if (kind == "boolean") return value.is_bool();
    if (kind == "integer") return isWhole(value);
    if (kind == "number") return value.is_number();
    if (kind == "array") return value.is_array();
    return kind == "object" && value.is_object();
}

// None when it could mean more than one thing.
std::optional<json::Value> meant(const std::string& kind, const json::Value& value) {
    // A tool may know better what true is: "1" in a tick box.
    if (kind == "string" && value.is_number()) return json::Value(json::Write(value));
    // Case and outer spaces don't matter: " Yes " and the number 1 become true, while 2 or "maybe"
    // give nothing.
    if (kind == "boolean") {
        const auto said = text::Lower(value.is_string() ? text::Trim(json::Text(&value)) : json::Write(value));
        if (said == "true" || said == "yes" || said == "1") return json::Value(true);
        if (said == "false" || said == "no" || said == "0") return json::Value(false);
        return std::nullopt;
    }
    // The kinds left are read out of a string as JSON, and the result must be of the wanted kind:
    // "5" becomes 5 for an integer, "5.5" doesn't.
    if (!value.is_string()) return std::nullopt;
    const auto typed = text::Trim(json::Text(&value));
    auto inside = json::Parse(typed);
    if (!inside || !isOf(kind, *inside)) return std::nullopt;
    return *std::move(inside);
}

// Changes the value in place. Null is left alone, as is anything whose schema allows several
// kinds.
void fit(json::Value& value, const sdk::ToolProperty& wanted) {
    const auto kind = kindOf(wanted);
    if (kind.empty() || value.is_null()) return;
    // Comes before the wrapping below, so that the string "[1,2]" becomes a list of two and not a
    // list holding one string.
    if (!isOf(kind, value))
        if (auto found = meant(kind, value)) value = *std::move(found);

    if (kind == "array" && wanted.Items.Text.starts_with('{')) {
        const auto items = json::Read<sdk::ToolProperty>(wanted.Items.Text).value_or(sdk::ToolProperty());
        if (!value.is_array()) {
            // Tried on a copy, so a failed attempt leaves the value untouched. For a list of
            // integers "5" becomes [5], but "x" stays "x". Items without a single kind are never
            // wrapped, since isOf is false for an empty kind.
            auto only = value;
            fit(only, items);
            if (isOf(kindOf(items), only)) value = json::Array{std::move(only)};
        } else {
            for (auto& item : value.get_array()) fit(item, items);
        }
    }
    if (kind != "object" || !value.is_object()) return;
    // Fits only members that are present; missing ones aren't added.
    for (const auto& [name, property] : wanted.Properties.All())
        if (auto* member = value.get_object().if_contains(name)) fit(*member, property);
}

// Searches the whole schema, lists and nested objects included, for a "properties" that has the
// name, at whatever depth.
bool takes(const json::Value& schema, std::string_view name) {
    if (schema.is_array())
        return std::ranges::any_of(schema.get_array(), [&](const auto& each) { return takes(each, name); });
    if (!schema.is_object()) return false;
    const auto* properties = json::Find(schema, "properties");
    if (properties && json::Find(*properties, name)) return true;
    return std::ranges::any_of(schema.get_object(),
                               [&](const auto& member) { return takes(member.value(), name); });
}

}  // namespace

// Works on its own copy. Arguments that the schema doesn't declare pass through unchanged.
Arguments FittedArguments(const sdk::ToolFunction& schema, Arguments arguments) {
    for (const auto& [name, property] : schema.Parameters.Properties.All())
        if (auto* value = arguments.if_contains(name)) fit(*value, property);
    return arguments;
}

std::string IgnoredArguments(const sdk::ToolFunction& schema, const Arguments& arguments) {
    if (schema.Name.starts_with("mcp__")) return "";  // a server's tool may take more than it says
    std::vector<std::string> known, unknown, lines;
    for (const auto& [name, property] : schema.Parameters.Properties.All()) {
        known.push_back(name);
        const auto kind = kindOf(property);
        const auto* value = arguments.if_contains(name);
        // Missing, null and fitting values need no line, nor do those for which no single kind is
        // known.
        if (!value || value->is_null() || kind.empty() || isOf(kind, *value)) continue;
        if (kind == "string" && value->is_bool()) continue;  // of a tick box it says enough
        lines.push_back(fmt::format("[{} takes {} only as {}.]", schema.Name, name, kind));
    }
    if (known.empty()) return "";  // a tool that takes anything
    // Anywhere: some tools also take the members of their only entry.
    const auto all = json::Parse(json::Write(schema.Parameters)).value_or(json::Value());
    for (const auto& [name, value] : arguments)
        // Models describe their commands unasked.
        if (name != "description" && !takes(all, name)) unknown.emplace_back(name);
    if (!unknown.empty())
        lines.push_back(fmt::format("[{} takes no {}, so that was ignored. It takes: {}.]", schema.Name,
                                    text::Join(unknown, ", "), text::Join(known, ", ")));
    return text::Join(lines, "\n");
}

}  // namespace assistant

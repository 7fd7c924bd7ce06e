#include "orchestrator/relay/tool_schema.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <map>
#include <string>
#include <vector>

namespace orchestrator {
namespace {

using sdk::ToolProperty, sdk::ToolPropertiesMap, sdk::ToolFunctionParameters;

// A list must say what it holds, if only that it may be anything. These answer whether one didn't.
bool giveItems(ToolProperty& schema);

bool giveItems(std::vector<ToolProperty>& schemas) {
    bool given = false;
    for (auto& schema : schemas) given |= giveItems(schema);
    return given;
}

bool giveItems(ToolPropertiesMap& properties) {
    bool given = false;
    for (std::size_t i = 0; i < properties.Len(); i++) {
        auto [name, property] = properties.All()[i];
        if (!giveItems(property)) continue;
        properties.Set(name, std::move(property));
        given = true;
    }
    return given;
}

template <typename Schema>
bool giveItemsIn(json::Raw& text) {
    auto schema = json::Read<Schema>(text.Text);
    if (!schema || !giveItems(*schema)) return false;
    text.Text = json::Write(*schema);
    return true;
}

bool giveItems(json::Unlisted& members) {
    bool given = false;
    for (auto& [key, value] : members) {
        if (key == "oneOf" || key == "allOf") given |= giveItemsIn<std::vector<ToolProperty>>(value);
        if (key == "additionalProperties") given |= giveItemsIn<ToolProperty>(value);
        if (key == "$defs" || key == "definitions") given |= giveItemsIn<ToolPropertiesMap>(value);
    }
    return given;
}

bool giveItems(ToolProperty& schema) {
    bool given = giveItems(schema.AnyOf);
    given |= giveItems(schema.Properties);
    given |= giveItems(schema.Others);
    if (schema.Items.Text.starts_with('{')) return giveItemsIn<ToolProperty>(schema.Items) || given;
    // One schema for each place is refused too, so every place may hold what any of them does.
    if (auto places = json::Read<std::vector<ToolProperty>>(schema.Items.Text)) {
        giveItems(*places);
        schema.Items.Text = json::Write(ToolProperty{.AnyOf = *std::move(places)});
        return true;
    }
    if (std::ranges::count(schema.Type.Names, "array") == 0) return given;
    schema.Items.Text = "{}";
    return true;
}

ToolPropertiesMap definitionsOf(const ToolFunctionParameters& parameters) {
    auto text = parameters.Defs.Text;
    for (const auto& [key, value] : parameters.Others)
        if (key == "definitions") text = value.Text;
    return json::Read<ToolPropertiesMap>(text).value_or(ToolPropertiesMap());
}

// What a schema only names; null when it doesn't.
const ToolProperty* namedBy(const ToolProperty& schema, const ToolPropertiesMap& definitions) {
    const auto ref = std::ranges::find(schema.Others, "$ref", &json::Unlisted::value_type::first);
    if (ref == schema.Others.end()) return nullptr;
    const auto place = json::Read<std::string>(ref->second.Text).value_or("");
    return definitions.Get(place.substr(place.rfind('/') + 1));
}

void fillIn(ToolProperty& choice, const ToolPropertiesMap& definitions) {
    const auto* named = namedBy(choice, definitions);
    if (!named) return;
    for (const auto& [name, property] : named->Properties.All()) choice.Properties.Set(name, property);
    choice.Required.insert(choice.Required.end(), named->Required.begin(), named->Required.end());
}

// Some clouds refuse a name that is required and not described.
void keepRequired(ToolFunctionParameters& parameters, const std::vector<ToolProperty>& choices, bool all) {
    auto& required = parameters.Required;
    for (const auto& choice : choices)
        for (const auto& name : choice.Required) {
            const auto needs = [&](const ToolProperty& other) {
                return std::ranges::count(other.Required, name) > 0;
            };
            if (parameters.Properties.Get(name) && std::ranges::count(required, name) == 0 &&
                (all || std::ranges::all_of(choices, needs)))
                required.push_back(name);
        }
}

// "Either these or those" is refused where it stands for the whole: then all of them are offered, and what each
// of them requires stays required.
void joinChoices(ToolFunctionParameters& parameters) {
    constexpr std::string_view refused[] = {"anyOf", "oneOf", "allOf", "not", "enum"};
    std::map<std::string, std::vector<ToolProperty>> meanings;  // of what several choices have
    const auto join = [&](const std::string& name, const ToolProperty& property) {
        auto& known = meanings[name];
        if (const auto* own = parameters.Properties.Get(name); own && known.empty()) known.push_back(*own);
        const auto isSame = [&](const auto& other) { return json::Write(other) == json::Write(property); };
        if (std::ranges::any_of(known, isSame)) return;
        known.push_back(property);
        parameters.Properties.Set(name, known.size() == 1 ? property : ToolProperty{.AnyOf = known});
    };
    const auto definitions = definitionsOf(parameters);
    std::erase_if(parameters.Others, [&](const auto& member) {
        if (std::ranges::count(refused, member.first) == 0) return false;
        if (auto choices = json::Read<std::vector<ToolProperty>>(member.second.Text)) {
            for (auto& choice : *choices) {
                fillIn(choice, definitions);
                for (const auto& [name, property] : choice.Properties.All()) join(name, property);
            }
            keepRequired(parameters, *choices, member.first == "allOf");
        }
        return true;
    });
}

constexpr int deepest = 5;  // a definition may hold itself

std::string plainType(const ToolProperty& schema) {
    static const std::map<std::string_view, std::string_view> known{
        {"string", "string"}, {"number", "number"}, {"integer", "integer"}, {"boolean", "boolean"},
        {"array", "array"},   {"object", "object"}, {"int", "integer"},     {"float", "number"},
        {"double", "number"}, {"bool", "boolean"},  {"list", "array"},      {"dict", "object"}};
    for (const auto& name : schema.Type.Names)
        if (const auto found = known.find(name); found != known.end()) return std::string(found->second);
    const bool isWord = !schema.Enum.empty() && std::ranges::all_of(schema.Enum, &json::Value::is_string);
    return schema.Properties.Len() > 0 ? "object" : isWord ? "string" : "";
}

std::vector<ToolProperty> choicesOf(const ToolProperty& schema) {
    for (const auto& [key, value] : schema.Others)
        if (key == "oneOf" || key == "allOf")
            if (auto choices = json::Read<std::vector<ToolProperty>>(value.Text)) return *std::move(choices);
    return schema.AnyOf;
}

ToolProperty plain(const ToolProperty& schema, const ToolPropertiesMap& definitions, int depth);

// Gives `out` the arguments of `schema`. One whose name some providers refuse is only told of, in `words`.
template <typename Schema>
void describePlainly(Schema& out, const Schema& schema, std::string& words,
                     const ToolPropertiesMap& definitions, int depth = 0) {
    static const RE2 usualName(R"([\w.-]{1,64})");
    out.Properties = *json::Read<ToolPropertiesMap>("{}");
    for (const auto& [name, property] : schema.Properties.All()) {
        auto argument = plain(property, definitions, depth + 1);
        if (RE2::FullMatch(name, usualName))
            out.Properties.Set(name, std::move(argument));
        else
            words += fmt::format(" It also takes \"{}\". {}", name, argument.Description);
    }
    for (const auto& name : schema.Required)
        if (out.Properties.Get(name) && std::ranges::count(out.Required, name) == 0)
            out.Required.push_back(name);
}

ToolProperty plain(const ToolProperty& schema, const ToolPropertiesMap& definitions, int depth) {
    const auto described = [&](ToolProperty other) {
        if (!schema.Description.empty()) other.Description = schema.Description;
        return other;
    };
    if (depth > deepest) return described({});
    if (const auto* named = namedBy(schema, definitions))
        return described(plain(*named, definitions, depth + 1));
    const auto type = plainType(schema);
    if (type.empty())
        for (const auto& choice : choicesOf(schema))
            if (auto first = plain(choice, definitions, depth + 1); !first.Type.empty())
                return described(first);

    auto out = described({});
    if (!type.empty()) out.Type = type;
    if (!schema.Enum.empty())
        out.Description +=
            fmt::format("{}One of: {}", out.Description.empty() ? "" : " ", json::Write(schema.Enum));
    if (type == "object") describePlainly(out, schema, out.Description, definitions, depth);
    if (type == "array") {
        const auto items = json::Read<ToolProperty>(schema.Items.Text);
        out.Items.Text = items ? json::Write(plain(*items, definitions, depth + 1)) : "{}";
    }
    return out;
}

}  // namespace

sdk::Tool plainTool(const sdk::Tool& tool) {
    const auto& function = tool.Function;
    sdk::Tool out{.Type = tool.Type, .Function = {.Name = function.Name, .Description = function.Description}};
    out.Function.Parameters.Type = "object";
    describePlainly(out.Function.Parameters, function.Parameters, out.Function.Description,
                    definitionsOf(function.Parameters));
    return out;
}

void repairToolSchema(sdk::Tool& tool) {
    auto& parameters = tool.Function.Parameters;
    parameters.Type = "object";
    if (parameters.Properties.IsNull()) parameters.Properties = *json::Read<ToolPropertiesMap>("{}");
    joinChoices(parameters);
    giveItems(parameters.Properties);
    giveItems(parameters.Others);
    giveItemsIn<ToolPropertiesMap>(parameters.Defs);
}

}  // namespace orchestrator

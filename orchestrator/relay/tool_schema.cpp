#include "orchestrator/relay/tool_schema.h"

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

// A choice may only name its definition.
void fillIn(ToolProperty& choice, const ToolPropertiesMap& definitions) {
    const auto ref = std::ranges::find(choice.Others, "$ref", &json::Unlisted::value_type::first);
    if (ref == choice.Others.end()) return;
    const auto place = json::Read<std::string>(ref->second.Text).value_or("");
    const auto* named = definitions.Get(place.substr(place.rfind('/') + 1));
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

constexpr std::pair<std::string_view, std::string_view> typeNames[] = {
    {"string", "string"}, {"number", "number"}, {"integer", "integer"}, {"boolean", "boolean"},
    {"array", "array"},   {"object", "object"}, {"null", "null"},       {"int", "integer"},
    {"float", "number"},  {"double", "number"}, {"bool", "boolean"},    {"list", "array"},
    {"dict", "object"},
};

void simplify(ToolProperty& schema);

void simplify(std::vector<ToolProperty>& schemas) {
    for (auto& schema : schemas) simplify(schema);
}

void simplify(ToolPropertiesMap& properties) {
    for (std::size_t i = 0; i < properties.Len(); i++) {
        auto [name, property] = properties.All()[i];
        simplify(property);
        properties.Set(name, std::move(property));
    }
}

template <typename Schema>
void simplifyIn(json::Raw& text) {
    auto schema = json::Read<Schema>(text.Text);
    if (!schema) return;
    simplify(*schema);
    text.Text = json::Write(*schema);
}

void simplify(json::Unlisted& members) {
    std::erase_if(members, [](auto& member) {
        auto& [key, value] = member;
        if (key == "oneOf" || key == "allOf")
            simplifyIn<std::vector<ToolProperty>>(value);
        else if (key == "$defs" || key == "definitions")
            simplifyIn<ToolPropertiesMap>(value);
        else
            return key != "$ref";
        return false;
    });
}

void simplify(std::vector<std::string>& required) {
    std::ranges::sort(required);
    const auto repeated = std::ranges::unique(required);
    required.erase(repeated.begin(), repeated.end());
}

void simplify(ToolProperty& schema) {
    std::vector<std::string> types;
    for (const auto& name : schema.Type.Names)
        if (const auto known =
                std::ranges::find(typeNames, name, &std::pair<std::string_view, std::string_view>::first);
            known != std::end(typeNames) && std::ranges::count(types, known->second) == 0)
            types.emplace_back(known->second);
    schema.Type = types;
    if (schema.Items.Text.starts_with('{')) simplifyIn<ToolProperty>(schema.Items);
    simplify(schema.AnyOf);
    simplify(schema.Properties);
    simplify(schema.Required);
    simplify(schema.Others);
}

}  // namespace

void simplifyToolSchema(sdk::Tool& tool) {
    auto& parameters = tool.Function.Parameters;
    simplify(parameters.Properties);
    simplify(parameters.Required);
    simplify(parameters.Others);
    simplifyIn<ToolPropertiesMap>(parameters.Defs);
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

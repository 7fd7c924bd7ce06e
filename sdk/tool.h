// Tools as they are offered to a model: name, description and the JSON schema of their arguments, whose
// properties keep the order in which they were declared.
#pragma once
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "base/json/json.h"
#include "internal/omap/map.h"

namespace sdk {

// The JSON-schema type names that a value may have. One name is written as a plain text, not as a list.
struct PropertyType {
    std::vector<std::string> Names;

    PropertyType() = default;
    PropertyType(std::vector<std::string> names) : Names(std::move(names)) {}  // NOLINT
    PropertyType(std::initializer_list<std::string> names) : Names(names) {}   // NOLINT
    PropertyType(const char* name) : Names{name} {}                            // NOLINT: `.Type = "string"`
    PropertyType(std::string name) { Names.push_back(std::move(name)); }       // NOLINT

    bool empty() const { return Names.empty(); }
    std::string String() const;  // "string", "[string null]"
    bool operator==(const PropertyType&) const = default;
};
bool ReadJson(json::Reader& in, PropertyType& out);
void WriteJson(json::Writer& out, const PropertyType& value);

struct ToolProperty;

// Properties by name, in the order they were declared: {{"path", {.Type = "string"}}, …}. One that nobody
// set is null, which is not the same as one without properties.
struct ToolPropertiesMap : omap::Map<ToolProperty> {
    ToolPropertiesMap() = default;
    ToolPropertiesMap(std::initializer_list<std::pair<std::string, ToolProperty>> properties);
    bool IsZero() const { return IsNull(); }
};
bool ReadJson(json::Reader& in, ToolPropertiesMap& out);

// The schema of one property; it nests. What we don't know of it goes on to the model as it came.
struct ToolProperty {
    std::vector<ToolProperty> AnyOf{};
    PropertyType Type{};
    json::Raw Items{};  // as it came: its members keep their order too
    std::string Description{};
    std::vector<json::Value> Enum{};
    ToolPropertiesMap Properties{};
    std::vector<std::string> Required{};
    json::Unlisted Others{};

    std::string ToTypeScriptType() const;  // "string | null", for people
};
constexpr auto JsonFields(const ToolProperty&) {
    return json::Fields{
        json::Field("anyOf", &ToolProperty::AnyOf, json::WhenSet),
        json::Field("type", &ToolProperty::Type, json::WhenSet),
        json::Field("items", &ToolProperty::Items, json::WhenSet),
        json::Field("description", &ToolProperty::Description, json::WhenSet),
        json::Field("enum", &ToolProperty::Enum, json::WhenSet),
        json::Field("properties", &ToolProperty::Properties, json::WhenSet),
        json::Field("required", &ToolProperty::Required, json::WhenSet),
        json::Rest(&ToolProperty::Others),
    };
}
bool ReadJson(json::Reader& in, ToolProperty& out);

struct ToolFunctionParameters {
    std::string Type{};  // "object"
    json::Raw Defs{};
    json::Raw Items{};
    std::vector<std::string> Required{};
    ToolPropertiesMap Properties{};
    json::Unlisted Others{};

    std::string String() const;  // its JSON, as for the records below
};
constexpr auto JsonFields(const ToolFunctionParameters&) {
    return json::Fields{
        json::Field("type", &ToolFunctionParameters::Type),
        json::Field("$defs", &ToolFunctionParameters::Defs, json::WhenSet),
        json::Field("items", &ToolFunctionParameters::Items, json::WhenSet),
        json::Field("required", &ToolFunctionParameters::Required, json::WhenSet),
        json::Field("properties", &ToolFunctionParameters::Properties),
        json::Rest(&ToolFunctionParameters::Others),
    };
}
bool ReadJson(json::Reader& in, ToolFunctionParameters& out);

struct ToolFunction {
    std::string Name{};
    std::string Description{};
    ToolFunctionParameters Parameters{};

    std::string String() const;
};
constexpr auto JsonFields(const ToolFunction&) {
    return json::Fields{
        json::Field("name", &ToolFunction::Name),
        json::Field("description", &ToolFunction::Description, json::WhenSet),
        json::Field("parameters", &ToolFunction::Parameters),
    };
}

struct Tool {
    std::string Type{};  // "function"
    json::Raw Items{};
    ToolFunction Function{};

    std::string String() const;
};
constexpr auto JsonFields(const Tool&) {
    return json::Fields{
        json::Field("type", &Tool::Type),
        json::Field("items", &Tool::Items, json::WhenSet),
        json::Field("function", &Tool::Function),
    };
}

using Tools = std::vector<Tool>;
std::string String(const Tools& tools);

}  // namespace sdk

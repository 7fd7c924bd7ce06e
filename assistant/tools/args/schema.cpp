#include "assistant/tools/args/schema.h"

namespace tools {
namespace {

sdk::ToolPropertiesMap mapOf(const std::vector<Property>& properties) {
    auto map = json::Read<sdk::ToolPropertiesMap>("{}").value();  // a new one would be written as null
    for (const auto& property : properties) map.Set(property.Name, property.Spec);
    return map;
}

sdk::ToolProperty ofType(const char* type, std::string description) {
    return {.Type = type, .Description = std::move(description)};
}

}  // namespace

sdk::ToolFunction Function(std::string name, std::string description, std::vector<std::string> required,
                           const std::vector<Property>& properties) {
    return {
        .Name = std::move(name),
        .Description = std::move(description),
        .Parameters = {.Type = "object", .Required = std::move(required), .Properties = mapOf(properties)},
    };
}

namespace schema {

sdk::ToolProperty String(std::string description) { return ofType("string", std::move(description)); }
sdk::ToolProperty Integer(std::string description) { return ofType("integer", std::move(description)); }
sdk::ToolProperty Number(std::string description) { return ofType("number", std::move(description)); }
sdk::ToolProperty Boolean(std::string description) { return ofType("boolean", std::move(description)); }

sdk::ToolProperty OneOf(std::string description, const std::vector<std::string>& words) {
    auto property = String(std::move(description));
    for (const auto& word : words) property.Enum.emplace_back(word);
    return property;
}

sdk::ToolProperty Array(std::string description, const sdk::ToolProperty& items) {
    auto property = ofType("array", std::move(description));
    property.Items.Text = json::Write(items);
    return property;
}

sdk::ToolProperty Object(std::string description, std::vector<std::string> required,
                         const std::vector<Property>& properties) {
    auto property = ofType("object", std::move(description));
    if (!properties.empty()) property.Properties = mapOf(properties);
    property.Required = std::move(required);
    return property;
}

}  // namespace schema

Described::Described(std::string name, std::string description, std::vector<std::string> required,
                     const std::vector<Property>& properties)
    : function(Function(std::move(name), std::move(description), std::move(required), properties)) {}

std::string Described::Name() const { return function.Name; }
std::string Described::Description() const { return function.Description; }
sdk::ToolFunction Described::Schema() const { return function; }

}  // namespace tools

/*
 * Reads and writes the tool schemas offered to a model, and shows their types as people write
 * them. The ReadJson overloads for properties and parameters share readSchema, which takes an
 * object apart member by member; nested properties come back through the same overloads, so each
 * level is read as leniently as the first.
 */
#include "sdk/tool.h"

#include <fmt/format.h>

#include "base/text.h"

namespace sdk {
namespace {

// Tool servers write such schemas by hand. A member that makes no sense, like "required": true, must not cost
// the model all the others.
template <typename Schema>
bool readSchema(json::Reader& in, Schema& out) {
    out = {};
    if (in.Next() != json::Kind::Object) return in.Skip();  // `true` stands for any value
    return in.Members([&](std::string_view key) {
        // Text that is not valid JSON still fails the whole read; only members that are well
        // formed but don't fit are forgiven.
        json::Raw value;
        if (!in.Read(value)) return false;
        // Wraps the member as an object of its own, such as {"required":true}, so that its failure
        // stays in its own reader.
        const auto member = fmt::format("{{{}:{}}}", json::Write(key), value.Text);
        json::Reader alone(member);
        (void)json::ReadFields(alone, out);
        return true;
    });
}

}  // namespace

std::string PropertyType::String() const {
    if (Names.size() <= 1) return Names.empty() ? "" : Names.front();
    return "[" + text::Join(Names, " ") + "]";
}

bool ReadJson(json::Reader& in, PropertyType& out) {
    if (in.Next() != json::Kind::String) return json::ReadValue(in, out.Names);
    // Drops names from an earlier read and makes the one place that the text is read into.
    out.Names.resize(1);
    return in.Read(out.Names.front());
}

void WriteJson(json::Writer& out, const PropertyType& value) {
    if (value.Names.size() == 1)
        out.Write(std::string_view(value.Names.front()));
    else
        json::WriteValue(out, value.Names);
}

ToolPropertiesMap::ToolPropertiesMap(std::initializer_list<std::pair<std::string, ToolProperty>> properties) {
    for (const auto& [name, property] : properties) Set(name, property);
}

bool ReadJson(json::Reader& in, ToolPropertiesMap& out) {
    if (in.Null()) {
        out = {};
        return true;
    }
    // The cast picks the overload for the base map. Without it this function would call itself
    // without end.
    return ReadJson(in, static_cast<omap::Map<ToolProperty>&>(out));
}

bool ReadJson(json::Reader& in, ToolProperty& out) { return readSchema(in, out); }
bool ReadJson(json::Reader& in, ToolFunctionParameters& out) { return readSchema(in, out); }

std::string ToolProperty::ToTypeScriptType() const {
    auto scriptName = [](std::string_view name) {
        if (name == "string" || name == "boolean" || name == "null") return name;
        if (name == "number" || name == "integer") return std::string_view("number");
        if (name == "array") return std::string_view("any[]");
        if (name == "object") return std::string_view("Record<string, any>");
        return std::string_view("any");
    };
    std::vector<std::string> types;
    // Choices in AnyOf replace the names in Type, and each is resolved by the same rules: an
    // integer and an array give "number | any[]".
    for (const auto& choice : AnyOf) types.push_back(choice.ToTypeScriptType());
    if (AnyOf.empty())
        for (const auto& name : Type.Names) types.emplace_back(scriptName(name));
    return types.empty() ? "any" : text::Join(types, " | ");
}

std::string ToolFunctionParameters::String() const { return json::Write(*this); }
std::string ToolFunction::String() const { return json::Write(*this); }
std::string Tool::String() const { return json::Write(*this); }
std::string String(const Tools& tools) { return json::Write(tools); }

}  // namespace sdk

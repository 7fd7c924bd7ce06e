// structured_output: takes a run's answer as data, for a host that wants no prose.
#include <fmt/format.h>

#include <algorithm>
#include <mutex>

#include "assistant/tools/args/schema.h"
#include "assistant/tools/plan/plan.h"
#include "base/text.h"

namespace tools {
namespace {

// As much of a schema as an answer is held against: its top level.
struct checkedProperty {
    json::Value Type;  // a name, or a list of them
};
constexpr auto JsonFields(const checkedProperty&) {
    return json::Fields{json::Field("type", &checkedProperty::Type)};
}

// Both parts start out empty, so a schema that lacks them demands nothing. The map is sorted by
// name, which also sets the order in which type problems are told.
struct checkedSchema {
    std::vector<std::string> Required;
    std::map<std::string, checkedProperty> Properties;
};
constexpr auto JsonFields(const checkedSchema&) {
    return json::Fields{
        json::Field("required", &checkedSchema::Required),
        json::Field("properties", &checkedSchema::Properties),
    };
}

// Brings both spellings of a type to one form: "string" gives one name, ["string","null"] gives
// two. Anything else gives an empty list, which problemsOf takes as no demand.
std::vector<std::string> typeNames(const json::Value& type) {
    if (type.is_string()) return {std::string(json::Text(&type))};
    std::vector<std::string> names;
    if (const auto* list = type.if_array()) {
        for (const auto& name : *list)
            if (name.is_string()) names.emplace_back(json::Text(&name));
    }
    return names;
}

// Number and integer share one test, so 2.5 passes for either. A type name not listed here holds
// for any value, so an unusual schema does not make every answer fail.
bool hasType(const json::Value& value, std::string_view type) {
    if (type == "string") return value.is_string();
    if (type == "boolean") return value.is_bool();
    if (type == "number" || type == "integer") return value.is_number();
    if (type == "object") return value.is_object();
    if (type == "array") return value.is_array();
    if (type == "null") return value.is_null();
    return true;
}

// Gathers every problem instead of stopping at the first, so the model can correct them in a
// single further call. An empty result means the answer fits.
std::vector<std::string> problemsOf(const Arguments& answer, const checkedSchema& wanted) {
    std::vector<std::string> problems;
    // Only the key has to be there; a required property whose value is null counts as given.
    for (const auto& name : wanted.Required)
        if (!answer.contains(name)) problems.push_back(text::Quote(name) + " is required");
    for (const auto& [name, property] : wanted.Properties) {
        const auto* value = answer.if_contains(name);
        const auto types = typeNames(property.Type);
        // A missing value was reported above if it was required, and is allowed otherwise. Null
        // passes whatever type is named.
        if (!value || value->is_null() || types.empty()) continue;
        // One fitting type out of the list is enough.
        if (std::ranges::none_of(types, [&](const auto& type) { return hasType(*value, type); }))
            problems.push_back(text::Quote(name) + " should be " + text::Join(types, " or "));
    }
    return problems;
}

// Reads the caller's schema twice from the same text: parameters is what the model gets to see,
// wanted is what its answer is checked against. The two can differ, as when the schema names no
// type.
class structuredOutputTool : public Described, public Classifier, public NeverConcurrent {
public:
    // Text that does not parse falls back to empty values rather than failing, so the tool still
    // works: it offers its default schema and checks nothing.
    structuredOutputTool(std::string_view outputSchema, std::shared_ptr<StructuredResult> result)
        : Described(
              "structured_output",
              "Return this run's final answer as structured data matching the caller's schema. This is how "
              "the run reports its result: whatever you write in prose is discarded, so put the answer here. "
              "Call it exactly once, when you have the whole answer."),
          parameters(
              json::Read<sdk::ToolFunctionParameters>(outputSchema).value_or(sdk::ToolFunctionParameters{})),
          wanted(json::Read<checkedSchema>(outputSchema).value_or(checkedSchema{})),
          result(std::move(result)) {}

    sdk::ToolFunction Schema() const override {
        auto offered = Described::Schema();
        // The caller's schema is offered only if it states a top-level type; otherwise the default
        // from Described stays.
        if (!parameters.Type.empty()) offered.Parameters = parameters;
        return offered;
    }

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "return the structured result"};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        // Returns before anything is stored, so a refused answer leaves an earlier accepted one in
        // place.
        if (const auto problems = problemsOf(arguments, wanted); !problems.empty())
            return base::Error(
                fmt::format("the result does not match the requested schema: {}. Call structured_output again "
                            "with the corrections",
                            text::Join(problems, "; ")));
        // Checking needs no lock, since wanted never changes. The mutex belongs to this tool
        // object and orders its own calls only; whoever else holds the result does not share it.
        std::lock_guard lock(mutex);
        // The result may be null, and then the answer is accepted but kept nowhere. A later
        // accepted call overwrites an earlier one, text and flag together.
        if (result) *result = {.Raw = json::Write(arguments), .Set = true};
        return ToolResult{.Content = "Result recorded. Stop now: the run's answer is complete."};
    }

private:
    const sdk::ToolFunctionParameters parameters;
    const checkedSchema wanted;

    std::mutex mutex;  // agents in the background have this tool too
    const std::shared_ptr<StructuredResult> result;
};

}  // namespace

std::shared_ptr<Tool> NewStructuredOutputTool(std::string_view outputSchema,
                                              std::shared_ptr<StructuredResult> result) {
    return std::make_shared<structuredOutputTool>(outputSchema, std::move(result));
}

}  // namespace tools

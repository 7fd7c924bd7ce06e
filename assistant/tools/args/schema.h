// What every tool stands on. Begin with Described; arguments.h reads a call, workspace.h opens its paths.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace tools {

using assistant::Arguments;
using assistant::Classification;
using assistant::Classifier;
using assistant::Risk;
using assistant::Tool;
using assistant::ToolContext;
using assistant::ToolResult;

struct Property {
    std::string Name;
    sdk::ToolProperty Spec;
};

// The model sees the properties in the order in which they are listed.
sdk::ToolFunction Function(std::string name, std::string description, std::vector<std::string> required,
                           const std::vector<Property>& properties);

// The kinds of properties: {"path", schema::String("The file to read.")}.
namespace schema {
sdk::ToolProperty String(std::string description = {});
sdk::ToolProperty Integer(std::string description = {});
sdk::ToolProperty Number(std::string description = {});
sdk::ToolProperty Boolean(std::string description = {});
sdk::ToolProperty OneOf(std::string description, const std::vector<std::string>& words);
sdk::ToolProperty Array(std::string description, const sdk::ToolProperty& items);
sdk::ToolProperty Object(std::string description, std::vector<std::string> required,
                         const std::vector<Property>& properties);
}  // namespace schema

// A tool that says its name, description and parameters once, to this constructor.
class Described : public Tool {
public:
    Described(std::string name, std::string description, std::vector<std::string> required = {},
              const std::vector<Property>& properties = {});

    std::string Name() const override;
    std::string Description() const override;
    sdk::ToolFunction Schema() const override;

private:
    const sdk::ToolFunction function;
};

// For tools whose answer doesn't depend on the call.
class AlwaysAsks : public assistant::ApprovalRequired {
public:
    bool RequiresApproval(const Arguments&) const override { return true; }
};
class AlwaysConcurrent : public assistant::ConcurrencySafe {
public:
    bool IsConcurrencySafe(const Arguments&) const override { return true; }
};
class NeverConcurrent : public assistant::ConcurrencySafe {
public:
    bool IsConcurrencySafe(const Arguments&) const override { return false; }
};

}  // namespace tools

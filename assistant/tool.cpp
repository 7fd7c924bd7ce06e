#include "assistant/tool.h"

#include "base/text.h"

namespace assistant {
namespace {

std::string trimmedName(const Tool& tool) { return std::string(text::Trim(tool.Name())); }

// The scope that the tool gives, without its name before it.
std::string ownScope(const Tool& tool, const Arguments& arguments) {
    auto* scoped = dynamic_cast<const ScopedTool*>(&tool);
    if (!scoped) return trimmedName(tool);
    auto scope = scoped->ApprovalScope(arguments);
    const auto prefix = trimmedName(tool) + '\0';
    return scope.starts_with(prefix) ? scope.substr(prefix.size()) : scope;
}

}  // namespace

std::string_view String(Risk risk) {
    switch (risk) {
    case Risk::Write:
        return "write";
    case Risk::Destructive:
        return "destructive";
    default:
        return "read-only";
    }
}

Arguments ArgumentsOf(const sdk::ToolCall& call) {
    Arguments out;
    for (const auto& [name, value] : call.Function.Arguments.All()) out.emplace(name, value);
    return out;
}

Classification Classify(const Tool& tool, const ToolContext& at, const Arguments& arguments) {
    Classification call;
    if (auto* classifier = dynamic_cast<const Classifier*>(&tool))
        call = classifier->Classify(at, arguments);
    else if (ToolRequiresApproval(tool, arguments))
        call.Risk = Risk::Write;
    if (call.Summary.empty()) call.Summary = tool.Name();
    if (call.Scope.empty()) call.Scope = ownScope(tool, arguments);
    return call;
}

bool ToolRequiresApproval(const Tool& tool, const Arguments& arguments) {
    auto* approval = dynamic_cast<const ApprovalRequired*>(&tool);
    return approval && approval->RequiresApproval(arguments);
}

bool IsConcurrencySafe(const Tool* tool, const ToolContext& at, const Arguments& arguments) {
    if (auto* lane = dynamic_cast<const ConcurrencyLane*>(tool); lane && !lane->Lane(arguments).empty())
        return true;
    if (auto* safe = dynamic_cast<const ConcurrencySafe*>(tool)) return safe->IsConcurrencySafe(arguments);
    auto* classifier = dynamic_cast<const Classifier*>(tool);
    return classifier && classifier->Classify(at, arguments).Risk == Risk::ReadOnly;
}

std::string SearchHint(const Tool& tool) {
    auto* deferred = dynamic_cast<const Deferred*>(&tool);
    auto hint = deferred ? deferred->SearchHint() : "";
    return hint.empty() ? tool.Description() : hint;
}

std::string ApprovalKey(const Tool& tool, const Arguments& arguments) {
    auto* scoped = dynamic_cast<const ScopedTool*>(&tool);
    const auto name = trimmedName(tool);
    if (!scoped) return name;
    const auto given = scoped->ApprovalScope(arguments);
    const auto scope = text::Trim(given);
    if (scope.empty() || scope == name || scope.starts_with(name + '\0')) return std::string(scope);
    return name + '\0' + std::string(scope);
}

}  // namespace assistant

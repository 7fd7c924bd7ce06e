#include "assistant/permissions/approvals.h"

#include <algorithm>
#include <mutex>

#include "base/text.h"

namespace assistant {

void ApprovalRequest::AddToolCall(std::string id, std::string tool, std::string scope, Arguments arguments) {
    Calls.push_back({std::move(id), std::move(tool), std::move(arguments), std::move(scope)});
}

void ApprovalState::Set(bool all, const std::vector<std::string>& granted) {
    std::unique_lock lock(mutex);
    allowAll = all;
    scopes = {granted.begin(), granted.end()};
}

void ApprovalState::GrantAll() {
    std::unique_lock lock(mutex);
    allowAll = true;
}

void ApprovalState::GrantScopes(const std::vector<std::string>& granted) {
    std::unique_lock lock(mutex);
    grantScopesLocked(granted);
}

bool ApprovalState::Apply(const Approval& approval) {
    std::unique_lock lock(mutex);
    allowAll = allowAll || approval.AllowAll;
    grantScopesLocked(approval.AllowScopes);
    return approval.AllowAll || !approval.AllowScopes.empty();
}

bool ApprovalState::AllGranted() const {
    std::shared_lock lock(mutex);
    return allowAll;
}

bool ApprovalState::Allows(std::string_view scope) const {
    std::shared_lock lock(mutex);
    return allowAll || scopes.contains(scope);
}

void ApprovalState::grantScopesLocked(const std::vector<std::string>& granted) {
    for (const auto& scope : granted)
        if (auto trimmed = text::Trim(scope); !trimmed.empty()) scopes.emplace(trimmed);
}

}  // namespace assistant

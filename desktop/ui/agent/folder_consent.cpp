/*
 * Turns the waiting entries of a folder into one approval request and remembers the reply by chat
 * and folder. Ask first drops what this chat has declined before, then prompts. A rejection or a
 * session's consent stays in memory, while "always" is recorded for the workspace.
 */
#include "desktop/ui/agent/folder_consent.h"

namespace ui {
namespace {

assistant::ApprovalRequest requestFor(const ConsentQuestion& question) {
    // Only a label for "always": it is never saved.
    const assistant::Rule label{.Source = assistant::RuleSource::LocalSettings,
                                .Tool = "what this folder asks"};
    assistant::ApprovalRequest request{.WorkingDir = question.Workspace};
    for (const auto& entry : question.Waiting)
        request.Calls.push_back({
            .ToolCallID = "folder_consent_" + std::to_string(request.Calls.size() + 1),
            .ToolName = "folder_consent",
            .Risk = assistant::Risk::Write,
            .Summary = entry.Summary(),
            .Suggestions = {label},
        });
    return request;
}

}  // namespace

assistant::Consent FolderConsent::AgreedIn(const std::string& chatID, const std::string& workspace) {
    std::lock_guard lock(mutex);
    const auto before = agreed.find({chatID, workspace});
    return before == agreed.end() ? assistant::Consent() : before->second;
}

ConsentAnswer FolderConsent::Ask(base::Context& ctx, assistant::ApprovalPrompter& person,
                                 ConsentQuestion question) {
    const std::pair place(question.ChatID, question.Workspace);
    std::unique_lock lock(mutex);
    if (const auto before = declined.find(place); before != declined.end())
        std::erase_if(question.Waiting, [&](const auto& entry) { return before->second.Covers(entry); });
    // Released while the person is asked, which can take minutes and would hold up the other
    // chats.
    lock.unlock();
    if (question.Waiting.empty()) return {};

    const auto approval = person.PromptApproval(ctx, requestFor(question));
    // Comes before the check for Reject, because an unanswered prompt can carry that decision too.
    // Silence is not remembered, so the next run asks again.
    if (!approval || approval->Unanswered) return {};
    if (approval->Decision == assistant::ApprovalDecision::Reject) {
        lock.lock();
        // Without a chat ID there is nothing to remember it by, and runs without one would share
        // their answers.
        if (!question.ChatID.empty()) declined[place].Add(question.Waiting);
        return {};
    }
    if (approval->Decision == assistant::ApprovalDecision::Session && !question.ChatID.empty()) {
        lock.lock();
        agreed[place].Add(question.Waiting);
    }
    if (approval->Decision == assistant::ApprovalDecision::Always)
        if (const auto recorded = assistant::RecordConsent(question.Workspace, question.Waiting); !recorded)
            return {question.Waiting, recorded.error()};
    return {question.Waiting};
}

}  // namespace ui

// Asks the person whether a batch of tool calls may run.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "assistant/permissions/approvals.h"
#include "cli/term/keys.h"
#include "cli/term/row.h"

namespace cli::tui::chat {

class ApprovalPrompt {
public:
    explicit ApprovalPrompt(assistant::ApprovalRequest request) : request(std::move(request)) {}

    std::optional<assistant::Approval> Press(const term::Key& key);  // none: it stays open

    // What a single call would do; the transcript shows several.
    term::Rows Detail(int width) const;
    term::Rows Choices(int width) const;

private:
    assistant::Approval answer(int choice) const;
    std::string alwaysLabel() const;

    assistant::ApprovalRequest request;
    int cursor = 0;
};

}  // namespace cli::tui::chat

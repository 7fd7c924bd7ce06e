#include "cli/tui/chat/dialogs/approval.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "cli/tui/chat/transcript/drawing.h"
#include "cli/tui/chat/transcript/tool_text.h"
#include "cli/tui/theme.h"

namespace cli::tui::chat {
namespace {

enum choice { once, always, deny, choiceCount };

std::string approvalScope(const assistant::ApprovalToolCall& call) {
    const auto scope = text::Trim(call.ApprovalScope);
    return std::string(scope.empty() ? text::Trim(call.ToolName) : scope);
}

std::vector<std::string> approvalScopes(const assistant::ApprovalRequest& request) {
    std::vector<std::string> scopes;
    for (const auto& call : request.Calls)
        if (auto scope = approvalScope(call); !scope.empty() && std::ranges::count(scopes, scope) == 0)
            scopes.push_back(std::move(scope));
    return scopes;
}

// Models send the list also as a text that holds it.
std::vector<json::Value> rawEditEntries(const json::Value& edits) {
    const auto list = edits.is_string() ? json::Parse(json::Text(&edits)).value_or(json::Value()) : edits;
    std::vector<json::Value> entries;
    if (list.is_array())
        std::ranges::copy_if(list.get_array(), std::back_inserter(entries), &json::Value::is_object);
    return entries;
}

// `side`: "old" or "new".
std::size_t editedRunes(const std::vector<json::Value>& entries, const std::string& side) {
    std::size_t runes = 0;
    for (const auto& entry : entries) {
        const auto* given = json::Find(entry, side + "_text");
        runes += text::CountRunes(
            json::Text(given && given->is_string() ? given : json::Find(entry, side + "Text")));
    }
    return runes;
}

// Each of its lines behind a line feed.
std::string editApprovalSummary(const assistant::Arguments& arguments) {
    if (const auto* edits = arguments.if_contains("edits")) {
        if (const auto entries = rawEditEntries(*edits); !entries.empty())
            return fmt::format("\nedits: {} (old: {} chars, new: {} chars)", entries.size(),
                               editedRunes(entries, "old"), editedRunes(entries, "new"));
        if (edits->is_string()) return fmt::format("\nedits: {} chars", text::CountRunes(json::Text(edits)));
    }
    std::string summary;
    for (const std::string_view key : {"old_text", "new_text"})
        if (const auto given = RawStringArg(arguments, key); !given.empty())
            summary += fmt::format("\n{}: {} chars", key, text::CountRunes(given));
    return summary;
}

term::Rows approvalToolCallDetail(const assistant::ApprovalToolCall& call, int width) {
    if (call.ToolName == "edit") {
        const auto path = RawStringArg(call.Args, "path");
        if (path.empty()) return {};
        auto rows = term::Break(term::Row(fmt::format("path: {}", path), theme::Faint), width);
        if (const auto summary = editApprovalSummary(call.Args); !summary.empty())
            term::Append(rows, term::WrapText(text::Trim(summary), width, theme::Faint));
        term::Append(rows, ReplacementRows(call.Args, width));
        return rows;
    }
    const bool shell = call.ToolName == "bash" || call.ToolName == "powershell";
    if (shell && ShellLine(call.ToolName, call.Args).empty()) return {};
    return CallRows(call.ToolName, call.Args, width);
}

}  // namespace

assistant::Approval ApprovalPrompt::answer(int chosen) const {
    if (chosen == deny) return {.Reason = "Tool execution denied."};
    return {.Allow = true,
            .AllowScopes = chosen == always ? approvalScopes(request) : std::vector<std::string>()};
}

std::optional<assistant::Approval> ApprovalPrompt::Press(const term::Key& key) {
    const auto& name = key.Name;
    if (name == "esc" || (key.Ctrl && name == "c")) return answer(deny);
    if (name == "enter") return answer(cursor);
    if (name == "1" || name == "2" || name == "3") return answer(name.front() - '1');
    if (name == "tab" || name == "down" || name == "right") cursor = (cursor + 1) % choiceCount;
    if (name == "up" || name == "left") cursor = (cursor + choiceCount - 1) % choiceCount;
    return std::nullopt;
}

term::Rows ApprovalPrompt::Detail(int width) const {
    if (request.Calls.size() != 1) return {};
    const auto& call = request.Calls.front();
    auto rows = term::Indent(2, approvalToolCallDetail(call, width - 2));
    if (rows.empty()) rows = term::WrapText(ToolDisplayName(call.ToolName) + " wants to run", width);
    rows.emplace_back();
    return rows;
}

std::string ApprovalPrompt::alwaysLabel() const {
    const auto scopes = approvalScopes(request);
    if (scopes.size() != 1) return "Always allow these requests";
    const auto& call = *std::ranges::find(request.Calls, scopes.front(), approvalScope);
    if (!ShellLine(call.ToolName, call.Args).empty()) return "Always allow this command";
    const auto tool = "Always allow " + ToolDisplayName(call.ToolName);
    if (!scopes.front().contains('\0')) return tool;
    return call.Paths.empty() ? "Always allow just this" : tool + " there";
}

term::Rows ApprovalPrompt::Choices(int width) const {
    const std::string labels[] = {"Approve once", alwaysLabel(), "Deny"};
    term::Rows rows;
    for (int at = 0; at < choiceCount; at++) {
        const auto style = at == cursor ? theme::Bold : term::Style();
        term::Append(rows,
                     term::Hang(term::Row("  ").Add(at == cursor ? "> " : "  ", style),
                                term::WrapText(fmt::format("{}. {}", at + 1, labels[at]), width - 4, style)));
    }
    return rows;
}

}  // namespace cli::tui::chat

#include "cli/tui/chat/transcript/drawing.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/files/edit_request.h"
#include "base/text.h"
#include "cli/tui/chat/transcript/tool_text.h"
#include "cli/tui/markdown/stream.h"
#include "cli/tui/theme.h"

namespace cli::tui::chat {
namespace {

using term::Row, term::Rows;

// Of thinking that goes on, only the end is shown.
constexpr std::size_t thinkingRows = 6, thinkingBytes = 2048;

constexpr struct {
    std::string_view Mark;
    term::Style Style;
    std::string_view Note;
} looks[] = {
    // In the order of ToolStatus.
    {"○ ", theme::Tool, " queued"},
    {"○ ", theme::Tool, " needs approval"},
    {"○ ", theme::Tool, ""},
    {"✓ ", theme::Tool, ""},
    {"✗ ", {.Bold = true, .Colour = theme::Failure.Colour}, ""},
    {"- ", theme::Notice, " denied"},
    {"- ", theme::Notice, " disabled"},
};

Rows indented(const Rows& rows) { return term::Indent(MarkWidth, rows); }

Rows thinkingEntryRows(const Entry& entry, int width, bool details) {
    Rows rows{Row(WithTokens("Thinking", entry.Tokens), theme::Faint)};
    if (!entry.Open && !details) return indented(rows);
    auto thought = text::Trim(entry.Content);
    // In large steps: each new beginning breaks the rows at other words.
    if (const auto steps = thought.size() / thinkingBytes; entry.Open && steps > 1)
        thought.remove_prefix(text::CutBytes(thought, (steps - 1) * thinkingBytes).size());
    auto body = term::WrapText(thought, width, theme::Faint);
    if (entry.Open && body.size() > thinkingRows) body.erase(body.begin(), body.end() - thinkingRows);
    term::Append(rows, std::move(body));
    return indented(rows);
}

Rows argumentRows(const assistant::Arguments& arguments, int width) {
    Rows rows;
    for (const auto& [key, value] : ArgumentTexts(arguments)) {
        if (value.contains('\n')) {
            rows.emplace_back(key + ":", theme::Faint);
            term::Append(rows, indented(term::BreakText(value, width - MarkWidth)));
        } else {
            term::Append(rows, term::Break(Row(key + ": " + value), width));
        }
    }
    return rows;
}

Rows diffRows(std::string_view result, int width) {
    Rows rows;
    for (const auto line : text::Split(result, "\n")) {
        term::Style style;
        if (line.starts_with('+')) style = theme::Added;
        if (line.starts_with('-')) style = theme::Removed;
        if (line.starts_with("@@")) style = theme::Faint;
        if (!line.empty()) term::Append(rows, term::BreakText(line, width, style));
    }
    return rows;
}

// The rest of a long line hangs behind its sign, so it can't pass for a line of the other kind.
Rows signedRows(std::string_view sign, std::string_view lines, int width, term::Style style) {
    Rows rows;
    if (lines.empty()) return rows;
    for (const auto line : text::Split(lines, "\n"))
        term::Append(rows, term::Hang(Row(sign, style), term::BreakText(line, width - MarkWidth, style)));
    return rows;
}

// What stands below a call after Ctrl+O. `labelled`: its label is whole, and tells of the one argument.
Rows callDetailRows(const Entry& call, int width, bool labelled) {
    const auto result = text::TrimAny(call.Content.empty() ? call.Err : call.Content, "\r\n");
    if (call.Tool == "edit" && call.Status == ToolStatus::Done && result.contains("\n@@ "))
        return diffRows(result, width);
    auto rows = labelled ? Rows() : argumentRows(call.Args, width);
    if (!result.empty()) term::Append(rows, term::BreakText(result, width, theme::Faint));
    return rows;
}

Rows toolEntryRows(const Entry& call, int width, bool details) {
    const auto& look = looks[std::to_underlying(call.Status)];
    const auto name = ToolDisplayName(call.Tool), label = ToolInvocationLabel(call.Tool, call.Args);
    const auto whole = Row(name, look.Style).Add(label.substr(name.size()));
    const auto shown = term::Cut(whole, width - term::Width(look.Note), "…");
    Rows rows{Row(shown).Add(look.Note, theme::Faint)};

    if (details) {
        const bool labelled = call.Args.size() == 1 && shown == whole && !label.contains("...");
        term::Append(rows, callDetailRows(call, width, labelled));
    } else if (call.InFull) {
        term::Append(rows, CallRows(call.Tool, call.Args, width));
    } else if (call.Status == ToolStatus::Error) {
        const auto error = text::Trim(call.Err.empty() ? call.Content : call.Err);
        rows.push_back(
            term::Cut(Row(error.substr(0, error.find_first_of("\r\n")), theme::Failure), width, "…"));
    }
    return term::Hang(Row(look.Mark, look.Style), rows);
}

// "Read 2, List 1 (1 failed)"
std::string groupSummary(const std::vector<Entry>& calls) {
    std::vector<std::string> tools, counts;
    for (const auto& call : calls) {
        if (std::ranges::count(tools, call.Tool) > 0) continue;
        tools.push_back(call.Tool);
        counts.push_back(fmt::format("{} {}", ToolDisplayName(call.Tool),
                                     std::ranges::count(calls, call.Tool, &Entry::Tool)));
    }
    auto summary = text::Join(counts, ", ");
    for (const auto& [status, word] : {std::pair(ToolStatus::Denied, "denied"),
                                       {ToolStatus::Disabled, "disabled"},
                                       {ToolStatus::Error, "failed"}})
        if (const auto count = std::ranges::count(calls, status, &Entry::Status); count > 0)
            summary += fmt::format(" ({} {})", count, word);
    return summary;
}

// Done when any call is.
ToolStatus groupStatus(const std::vector<Entry>& calls) {
    for (const auto status : {ToolStatus::Done, ToolStatus::Error, ToolStatus::Denied})
        if (std::ranges::count(calls, status, &Entry::Status) > 0) return status;
    return ToolStatus::Disabled;
}

Rows toolGroupRows(const Entry& group, int width, bool details) {
    if (!details) {
        const auto& look = looks[std::to_underlying(groupStatus(group.Tools))];
        const auto label = Row(fmt::format("{} tool calls:", group.Tools.size()), look.Style);
        return term::Hang(Row(look.Mark, look.Style),
                          term::Wrap(Row(label).Add(" " + groupSummary(group.Tools)), width));
    }
    Rows rows;
    for (const auto& call : group.Tools) term::Append(rows, toolEntryRows(call, width, details));
    return rows;
}

// A long line goes on below its last column.
Rows reportRows(std::string_view report, int width) {
    Rows rows;
    for (const auto line : text::Split(text::TrimAny(report, "\n"), "\n")) {
        const auto gap = line.rfind("  ", static_cast<std::size_t>(width / 2));
        auto column = gap == line.npos ? 0 : line.find_first_not_of(' ', gap);
        if (column > static_cast<std::size_t>(width / 2)) column = 0;
        const Row start(line.substr(0, column));
        term::Append(rows, term::Hang(start, term::WrapText(line.substr(column), width - start.Width())));
    }
    return indented(rows);
}

Rows summaryRows(const Entry& entry, int width, bool details) {
    auto rows = term::WrapText("Earlier conversation summarized", width, theme::Notice);
    if (details) term::Append(rows, markdown::Render(entry.Content, width));
    return indented(rows);
}

}  // namespace

Rows EntryRows(const Entry& entry, int width, bool details) {
    width = std::max(width - MarkWidth, 1);
    switch (entry.Role) {
    case Role::User:
        return term::Hang(Row("> ", theme::User), term::WrapText(entry.Content, width, theme::User));
    case Role::Assistant:
        return AnswerRows(markdown::Render(entry.Content, width), true);
    case Role::Thinking:
        return thinkingEntryRows(entry, width, details);
    case Role::Tool:
        return toolEntryRows(entry, width, details);
    case Role::ToolGroup:
        return toolGroupRows(entry, width, details);
    case Role::Error:
        return term::Hang(Row("✗ ", theme::Failure),
                          term::WrapText(text::Trim(entry.Content), width, theme::Failure));
    case Role::System:
        return indented(term::WrapText(text::Trim(entry.Content), width, theme::Notice));
    case Role::Slash:
        return indented(markdown::Render(entry.Content, width));
    case Role::Report:
        return reportRows(entry.Content, width);
    case Role::CompactionSummary:
        return summaryRows(entry, width, details);
    }
    std::unreachable();
}

Rows AnswerRows(const Rows& rows, bool first) {
    return first && !rows.empty() ? term::Hang(Row("● ", theme::Assistant), rows) : indented(rows);
}

Rows CallRows(std::string_view tool, const assistant::Arguments& arguments, int width) {
    if (auto replaced = tool == "edit" ? ReplacementRows(arguments, width) : Rows(); !replaced.empty()) {
        auto rows = term::Break(Row("path: ").Add(RawStringArg(arguments, "path")), width);
        term::Append(rows, std::move(replaced));
        return rows;
    }
    const auto line = ShellLine(tool, arguments);
    return line.empty() ? argumentRows(arguments, width) : term::BreakText(text::TrimAny(line, "\n"), width);
}

Rows ReplacementRows(const assistant::Arguments& arguments, int width) {
    const auto request = tools::ParseEditArgs(arguments).value_or(tools::EditRequest());
    Rows rows;
    if (request.ReplaceAll) rows = term::WrapText("all occurrences:", width, theme::Bold);
    for (const auto& edit : request.Edits) {
        if (&edit != &request.Edits.front()) rows.emplace_back();
        term::Append(rows, signedRows("- ", edit.OldText, width, theme::Removed));
        term::Append(rows, signedRows("+ ", edit.NewText, width, theme::Added));
    }
    return rows;
}

std::string WithTokens(std::string_view label, std::int64_t tokens) {
    if (tokens <= 0) return std::string(label);
    return fmt::format("{} ↓ {} token{}", label, tokens, tokens == 1 ? "" : "s");
}

}  // namespace cli::tui::chat

/*
 * Puts calls into words and reads their outcome from the text of their results. Labels and command
 * lines take arguments through RawStringArg, which treats a blank text like a missing one;
 * ArgumentTexts serves calls that have none of the preferred arguments. ShellFailure and
 * IsDeniedToolResult go by fixed phrases, so they depend on how the tools word their results.
 */
#include "cli/tui/chat/transcript/tool_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/text_forms.h"

namespace cli::tui::chat {
namespace {

constexpr std::size_t labelRunes = 100;

constexpr std::pair<std::string_view, std::string_view> displayNames[] = {
    {"bash", "Bash"},
    {"list", "List"},
    {"read", "Read"},
    {"edit", "Edit"},
    {"web_fetch", "Web Fetch"},
    {"web_search", "Web Search"},
    {"powershell", "PowerShell"},
    {"", "Tool"},
};

std::string shortened(std::string_view text) { return text::Abridge(text, labelRunes, "..."); }

}  // namespace

std::string ToolDisplayName(std::string_view tool) {
    for (const auto& [name, shown] : displayNames)
        if (name == tool) return std::string(shown);
    return std::string(tool);
}

std::string_view RawStringArg(const assistant::Arguments& arguments, std::string_view key) {
    const auto value = json::Text(arguments.if_contains({key.data(), key.size()}));
    // Trimmed only for the test: the value itself keeps its outer blanks.
    return text::Trim(value).empty() ? std::string_view() : value;
}

std::string ToolInvocationLabel(std::string_view tool, const assistant::Arguments& arguments) {
    const auto name = ToolDisplayName(tool);
    // The first of these with text stands for the call: of a blank query, a url and a name, the
    // url is shown.
    for (const std::string_view key : {"query", "url", "command", "path", "name"}) {
        const auto value = RawStringArg(arguments, key);
        if (value.empty()) continue;
        const bool shell = tool == "bash" || tool == "powershell";
        return fmt::format("{}({})", name, text::Quote(shell ? shortened(value) : value));
    }
    // Without any of them, all arguments are listed: bash_kill(force: true, id: a). The joined
    // text is cut too, since many short values can also grow long.
    std::vector<std::string> all;
    for (const auto& [key, value] : ArgumentTexts(arguments))
        all.push_back(key + ": " + text::ReplaceAll(text::CutRunes(value, labelRunes), "\n", " "));
    return all.empty() ? name : fmt::format("{}({})", name, shortened(text::Join(all, ", ")));
}

std::string ShellLine(std::string_view tool, const assistant::Arguments& arguments) {
    const std::string command(RawStringArg(arguments, "command"));
    if (command.empty()) return "";
    if (tool == "bash") return "$ " + command;
    return tool == "powershell" ? "PS> " + command : "";
}

std::vector<std::pair<std::string, std::string>> ArgumentTexts(const assistant::Arguments& arguments) {
    std::vector<std::pair<std::string, std::string>> texts;
    for (const auto& argument : arguments) {
        const auto& value = argument.value();
        texts.emplace_back(std::string(argument.key()),
                           value.is_string() ? std::string(json::Text(&value)) : json::Write(value));
    }
    // By key, so the label does not depend on the order in which the arguments came.
    std::ranges::sort(texts);
    return texts;
}

std::string_view ShellFailure(std::string_view tool, std::string_view result) {
    if (tool != "bash") return {};
    // Only the last paragraph counts, so the same words earlier in the output are no failure. Of
    // "out", "Exit code: 8" and "[The shell is now in b]" the last is dropped, which leaves "Exit
    // code: 8". With other text behind it, "Exit code: 1" gives nothing.
    auto paragraphs = text::Split(result, "\n\n");
    if (paragraphs.size() > 1 && paragraphs.back().starts_with("[Th"))
        paragraphs.pop_back();  // where the shell is
    if (paragraphs.empty()) return {};
    const auto last = text::Trim(paragraphs.back());
    for (const auto* start : {"Exit code: ", "Error: command ", "Error: the shell's folder "})
        if (last.starts_with(start)) return last.substr(0, last.find('\n'));
    return {};
}

bool IsDeniedToolResult(std::string_view result) {
    const auto lower = text::Lower(result);
    return lower.contains("tool execution denied") || lower.contains("tool approval canceled");
}

}  // namespace cli::tui::chat

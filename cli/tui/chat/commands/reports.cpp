/*
 * Builds the answers of the commands that just tell something, as strings for the chat to show.
 * Nothing here changes the conversation, the agents or the skills: each function reads what it is
 * handed or looks it up, then appends to a report. Empty input gets a sentence of its own instead
 * of a bare heading, and a null skill catalog counts as an empty one.
 */
#include "cli/tui/chat/commands/reports.h"

#include <fmt/format.h>

#include "assistant/tools/team/agents.h"
#include "base/text.h"

namespace cli::tui::chat {
namespace {

// The catalog's own folder wins, since that is where its skills were looked for. The default
// folder comes next, and if that can't be found either, a phrase takes its place so that the
// sentence still reads whole.
std::string skillsDirForDisplay(const assistant::SkillCatalog* skills) {
    if (skills && !skills->Dir().empty()) return skills->Dir();
    return assistant::SkillsDir().value_or("the Kovo Wenlo skills directory");
}

}  // namespace

// Sizes are bytes of content, so one Chinese character counts 3. `tokens` is printed as given and
// not worked out from these sums.
std::string DescribeContext(const std::vector<Entry>& entries, std::string_view systemPrompt,
                            std::int64_t tokens) {
    std::size_t own = 0, replies = 0, output = 0, calls = 0;
    // Unfolding yields the calls inside a tool group as entries of their own. Without it their
    // output would be missing from the sums.
    for (const auto* entry : Unfolded(entries)) {
        if (entry->Role == Role::User) own += entry->Content.size();
        if (entry->Role == Role::Assistant) replies += entry->Content.size();
        // Other roles, such as thinking, add to no sum and so not to the total either.
        if (entry->Role != Role::Tool) continue;
        output += entry->Content.size();
        calls++;
    }
    const auto total = own + replies + output;
    auto report = fmt::format(
        "What is in this conversation:\n"
        "\n  your messages       {:7} chars\n"
        "  model replies       {:7} chars\n"
        "  tool output         {:7} chars ({} calls)\n"
        "  total               {:7} chars\n"
        "\nWith the system prompt and the tools, the next request holds roughly {} tokens.\n",
        own, replies, output, calls, total, tokens);
    // Strictly more than half: with 10 for the messages and replies, 11 of tool output brings the
    // advice and 10 does not.
    if (output > own + replies)
        report +=
            "\nMost of the context is tool output. /compact will summarise the older parts, and stale file "
            "reads are cleared automatically before that happens.";
    // Kept apart from the total above, which covers the entries alone.
    if (!systemPrompt.empty())
        report += fmt::format("\nSystem prompt and project instructions: {} chars.", systemPrompt.size());
    return report;
}

std::string DescribeAgents(const std::string& workingDir) {
    const auto agents = tools::AvailableAgents(workingDir);
    std::string report =
        "The agent in this terminal works alone. Tasks in the window can hand work to these types:\n";
    for (const auto& agent : agents.Value) {
        report += fmt::format("\n  {} ({})", agent.Type, agent.Source.empty() ? "built-in" : agent.Source);
        if (agent.ReadOnly) report += " read-only";
        if (!agent.Model.empty()) report += " model=" + agent.Model;
        report += "\n    " + agent.WhenToUse;
    }
    // Loaded agents and errors can come together, so one broken definition doesn't hide the
    // others.
    if (!agents.Errors.empty()) report += "\n\nDefinitions that could not be loaded:";
    for (const auto& error : agents.Errors) report += "\n  " + error.Text();
    return report +
           "\n\nDefine your own in .kovowenlo/agents/<name>.md: frontmatter for name, description, tools and "
           "model; the body is its prompt.";
}

// The prompt is shown even when it is off. It goes in as an argument and not as part of the
// format, so braces in it stay as they are.
std::string DescribeSystemPrompt(std::string_view prompt, bool disabled) {
    prompt = text::Trim(prompt);
    return fmt::format(
        "Built-in system prompt is {}.\n\n{}\n\n"
        "Warning: Changing the system prompt during a session breaks the prompt cache.",
        disabled ? "off" : "on", prompt.empty() ? "(empty)" : prompt);
}

std::string DescribeSkills(const assistant::SkillCatalog* skills) {
    const auto list = skills ? skills->List() : std::vector<assistant::Skill>();
    if (list.empty())
        return "No skills found. Add directories containing SKILL.md under " + skillsDirForDisplay(skills) +
               ".";
    std::string report = "Available skills:\n";
    for (const auto& skill : list)
        report += fmt::format("- `{}`: {}\n", skill.Name,
                              skill.Description.empty() ? "No description provided." : skill.Description);
    return report + "\nType `/<name>` to load a skill into the conversation.";
}

std::string SkillsImportSummary(const assistant::SkillImportResult& result) {
    std::vector<std::string> lines;
    // The count picks the plural: 1 gives "1 skill", 2 gives "2 skills".
    if (const auto count = result.Imported.size(); count > 0)
        lines.push_back(
            fmt::format("Imported {} skill{} from {}.", count, count == 1 ? "" : "s", result.SourceDir));
    if (!result.Existing.empty())
        lines.push_back("Already present (left unchanged): " + text::Join(result.Existing, ", ") + ".");
    for (const auto& failure : result.Failures)
        lines.push_back(fmt::format("Skipped {}: {}.", failure.Name, failure.Err.Text()));
    // Reached with no lines just when nothing was imported, already present or skipped. A run that
    // only failed therefore lists its failures and doesn't claim that no skills were found.
    if (lines.empty()) return fmt::format("No {} skills found at {}.", result.Source, result.SourceDir);
    return text::Join(lines, "\n");
}

}  // namespace cli::tui::chat

#include "assistant/prompt/system_prompt.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/prompt/project_rules.h"
#include "assistant/prompt/surroundings.h"
#include "assistant/prompt/texts.h"
#include "assistant/registry.h"
#include "assistant/settings/repository.h"
#include "assistant/skills/catalog.h"
#include "assistant/task_context.h"
#include "base/files/files.h"
#include "base/text.h"
#include "base/text_forms.h"
#include "config/version.h"

namespace assistant {
namespace {

constexpr std::size_t maxHeldBackTools = 60;
constexpr std::size_t maxSummarySize = 140;
constexpr int defaultKeptResults = 6;

// What the conditions in the texts can ask about: the offered tools, the system, "micro-compaction".
using facts = std::vector<std::string>;

// "always", "a", "a or b", "a and b".
bool holds(std::string_view condition, const facts& known) {
    auto isKnown = [&](std::string_view name) { return std::ranges::find(known, name) != known.end(); };
    if (condition == "always") return true;
    if (condition.contains(" and ")) return std::ranges::all_of(text::Split(condition, " and "), isKnown);
    return std::ranges::any_of(text::Split(condition, " or "), isKnown);
}

// A file of texts/ as the model reads it. There, a line that starts with two blanks goes on from the one
// before it, and a line "[CONDITION]" decides about the lines up to the next such line.
std::string render(std::string_view file, const facts& known = {}) {
    const auto unwrapped = text::ReplaceAll(file, "\n  ", " ");
    std::vector<std::string> lines;
    bool wanted = true;
    for (const auto line : text::Split(unwrapped, "\n")) {
        if (line.starts_with('[') && line.ends_with(']'))
            wanted = holds(line.substr(1, line.size() - 2), known);
        else if (wanted)
            lines.emplace_back(line);
    }
    return text::Join(lines, "\n");
}

std::string headed(std::string_view heading, std::string_view body) {
    return body.empty() ? "" : fmt::format("{}\n{}", heading, body);
}

std::string identitySection(const PromptOptions& options) {
    std::string opening = "You are the Kovo Wenlo agent, running locally on the user's own machine.";
    if (const auto model = text::Trim(options.Model); !model.empty())
        opening += fmt::format(" You are powered by the model {}.", model);
    return JoinSections({opening, render(texts::way_of_working)});
}

std::string machineSection(const facts& known) {
    std::vector<std::string> lines{"Here is the environment you are running in:", "<env>"};
    lines.push_back(fmt::format("Platform: {}", config::RunningSystem));
    if (const auto version = OsVersionString(); !version.empty()) lines.push_back("OS version: " + version);
    lines.push_back(fmt::format("Architecture: {}", config::RunningProcessor));
    const auto shell = LoginShellName();
    lines.push_back(shell.empty() || shell == "bash"
                        ? "Shell: bash"
                        : fmt::format("Shell: bash (the user's login shell is {})", shell));
    if (const auto home = files::Home()) lines.push_back("Home directory: " + *home);
    lines.push_back("</env>");
    lines.push_back(render(texts::environment, known));
    return text::Join(lines, "\n");
}

std::string summaryOf(std::string_view description) {
    auto line = text::OneLine(description);
    if (const auto end = line.find(". ", 1); end != line.npos) line.resize(end + 1);
    return text::FitBytes(line, maxSummarySize);
}

std::string moreToolsSection(const PromptOptions& options) {
    if (!options.Tools) return "";
    const auto [groups, tools] = options.Tools->HeldBack(options.ToolGroups);
    std::vector<std::string> lines;
    for (const auto& group : groups)
        lines.push_back(fmt::format("- {} ({}): {}", group.Name, text::Join(group.Tools, ", "), group.Summary));
    for (std::size_t i = 0; i < std::min(tools.size(), maxHeldBackTools); i++)
        lines.push_back(fmt::format("- {}: {}", tools[i].Name, summaryOf(tools[i].Hint)));
    if (tools.size() > maxHeldBackTools)
        lines.push_back(fmt::format("- and {} more; tool_search finds them by what they do",
                                    tools.size() - maxHeldBackTools));
    return headed(render(texts::more_tools), text::Join(lines, "\n"));
}

std::string contextManagementSection(const PromptOptions& options) {
    const int kept = options.KeepRecentToolResults > 0 ? options.KeepRecentToolResults : defaultKeptResults;
    const auto section = render(texts::managing_context, {options.MicroCompaction ? "micro-compaction" : ""});
    return text::ReplaceAll(section, "{kept}", std::to_string(kept));
}

std::string skillsSection(const PromptOptions& options) {
    if (!options.Skills) return "";
    const bool runsRecipes = options.Tools && options.Tools->Get("browser_run_recipe");
    return options.Skills->SystemContext(runsRecipes ? SiteRecipes::Run : SiteRecipes::DoNotRun);
}

std::string systemText(const PromptOptions& options) {
    auto known = options.Tools ? options.Tools->OfferedNames(options.ToolGroups, {}) : options.OfferedTools;
    const bool hasTools = !known.empty();
    known.emplace_back(config::RunningSystem);

    return JoinSections({
        options.Base,
        identitySection(options),
        render(texts::tone),
        machineSection(known),
        hasTools ? render(texts::using_tools, known) : "",
        headed("# Working the machine, the browser and other applications", render(texts::computer_use, known)),
        moreToolsSection(options),
        render(texts::care),
        contextManagementSection(options),
        skillsSection(options),
        options.Extra,
        options.Closing,
    });
}

std::string folderLine(const PromptOptions& options) {
    const auto& folder = options.WorkingDir;
    return "Working directory: " + (text::Trim(folder).empty() ? "(not set)" : folder);
}

std::string dateLine(const PromptOptions& options) {
    const auto today = options.Now.IsZero() ? base::Time::Now().Local() : options.Now;
    return "Today's date: " + text::OneLine(today.Format("%A, %e %B %Y"));  // %e pads with a blank
}

std::string modeSection(const PromptOptions& options) {
    const std::string mode(String(options.Mode));
    return JoinSections({"Permission mode: " + mode, render(texts::modes, {mode})});
}

std::string workspaceSection(const PromptOptions& options) {
    std::vector<std::string> lines{folderLine(options)};
    if (!options.AdditionalDirs.empty())
        lines.push_back("Additional working directories: " + text::Join(options.AdditionalDirs, ", "));
    lines.push_back(fmt::format("Is a git repository: {}", IsGitRepository(options.WorkingDir) ? "Yes" : "No"));
    lines.push_back(dateLine(options));
    return text::Join(lines, "\n");
}

// Without the last line, rules that have lost their end would seem to have been told already.
std::string underHeading(const std::string& rules) {
    if (rules.empty()) return "";
    return JoinSections({render(texts::project_instructions), rules, EndOfSection("# Project instructions")});
}

std::string projectRulesSection(const PromptOptions& options) {
    const std::string given(text::Trim(options.ProjectRules));
    const auto rules = given.empty() ? DiscoverProjectRules(options.WorkingDir) : given;
    return underHeading(rules);
}

std::string contextText(base::Context& ctx, const PromptOptions& options, const std::string& rules) {
    return JoinSections({
        render(texts::task_context),
        workspaceSection(options),
        modeSection(options),
        options.IncludeFolderListing ? FolderListing(options.WorkingDir) : "",
        rules,
        options.Context,
        options.IncludeGitStatus ? headed("# Repository state", GitContext(ctx, options.WorkingDir)) : "",
    });
}

}  // namespace

std::string ProjectInstructions(const std::string& workspace) {
    return underHeading(DiscoverProjectRules(workspace));
}

Prompt BuildPrompt(base::Context& ctx, const PromptOptions& options) {
    const auto rules = projectRulesSection(options);
    return {systemText(options),
            contextText(ctx, options, rules),
            folderLine(options),
            {dateLine(options), modeSection(options), options.Context},
            rules};
}

std::string Prompt::ContextFor(const std::vector<sdk::Message>& conversation) const {
    if (!HasTaskContext(conversation) || !IsTold(conversation, Folder)) return Context;
    auto changed = Changing;
    std::erase_if(changed, [&](const auto& section) { return IsTold(conversation, section); });
    changed.push_back(ToTell(conversation, "# Project instructions", Rules));
    return headed("From Kovo Wenlo, not from the user: this has changed, or matters now.\n",
                  JoinSections(changed));
}

std::string BuildSystemPrompt(base::Context& ctx, const PromptOptions& options) {
    const auto prompt = BuildPrompt(ctx, options);
    return JoinSections({prompt.System, prompt.Context});
}

std::string JoinSections(const std::vector<std::string>& sections) {
    std::string out;
    for (const auto& section : sections)
        if (const auto trimmed = text::Trim(section); !trimmed.empty())
            out.append(out.empty() ? "" : "\n\n").append(trimmed);
    return out;
}

}  // namespace assistant

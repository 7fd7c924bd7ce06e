/*
 * Runs a table of checks over a workspace. Each check loads one area with the loader for it and
 * adds rows through findings to a vector that Diagnose owns. The order of the table is the order
 * of the rows, which FormatDiagnostics then turns into text. A check returns nothing, so a load
 * that failed shows only as a row, and the checks after it still run.
 */
#include "assistant/diagnosis/diagnosis.h"

#include <fmt/format.h>

#include "assistant/prompt/memories.h"
#include "assistant/prompt/project_rules.h"
#include "assistant/run/checkpoints.h"
#include "assistant/settings/agent_definitions.h"
#include "assistant/settings/consent.h"
#include "assistant/settings/hooks.h"
#include "assistant/settings/output_styles.h"
#include "assistant/settings/plugins.h"
#include "assistant/skills/catalog.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant {
namespace {

using namespace diagnostic_status;

// Only compared with the count here: without an index, 8 memories bring no hint and 9 do.
constexpr std::size_t memoriesInAPrompt = 8;

// Takes the rows of one area.
struct findings {
    // A reference: the checks take findings by value, and each copy still adds to the one vector
    // of Diagnose.
    std::vector<Diagnostic>& Rows;
    const char* Area;

    void Add(const char* status, std::string detail) { Rows.push_back({Area, status, std::move(detail)}); }
    // A row for each error, so an empty list adds nothing and callers needn't test for one.
    void Warn(const std::vector<base::Error>& errors, const std::string& before = {}) {
        for (const auto& error : errors) Add(Warning, before + error.Text());
    }
};

// Adds one row in each case. The blank path is caught first, so that it gets its own message and
// not the one about a directory with no name.
void diagnoseWorkspace(findings found, const std::string& workspace) {
    if (text::Trim(workspace).empty())
        return found.Add(Problem, "no workspace is set, so file tools have nothing to work in");
    if (!files::IsFolder(workspace)) return found.Add(Problem, workspace + " is not a readable directory");
    found.Add(Ok, workspace);
}

// The errors come first, then a row for the mode in effect. That row is there also when a settings
// file was broken, since Value is used whether or not Errors is empty.
void diagnosePermissions(findings found, const std::string& workspace) {
    const auto policy = LoadPolicy(workspace);
    found.Warn(policy.Errors, "settings problem: ");
    const auto mode = policy.Value->Mode();
    const auto detail = fmt::format("mode {}, {} rule(s) loaded", String(mode), policy.Value->Rules().size());
    // Bypassing is a Warning even if everything loaded well; its rule count is still told.
    if (mode != Mode::BypassPermissions) return found.Add(Ok, detail);
    found.Add(Warning, detail + " — nothing will ask for approval in this mode");
}

// A row for each entry that waits, and none when nothing does.
void diagnoseConsent(findings found, const std::string& workspace) {
    for (const auto& entry : WaitingForConsent(workspace, LoadConsent(workspace)))
        found.Add(Warning, "ignored until you agree to it: " + entry.Summary());
}

void diagnoseRules(findings found, const std::string& workspace) {
    const auto size = DiscoverProjectRules(workspace).size();
    if (size > 0) return found.Add(Ok, fmt::format("{} bytes of project instructions loaded", size));
    found.Add(Info, "no AGENTS.md, CLAUDE.md or .cursorrules found; the agent has only its built-in guidance");
}

// After the errors comes one row. Waiting hooks decide its status even when others are trusted: 2
// trusted and 1 waiting give a single Warning that names both counts, not an Ok beside it.
void diagnoseHooks(findings found, const std::string& workspace) {
    const auto hooks = LoadHooks(workspace);
    found.Warn(hooks.Errors);
    if (!hooks.NeedApproval.empty())
        return found.Add(Warning,
                         fmt::format("{} trusted, {} awaiting your approval (they will not run until approved)",
                                     hooks.Hooks.size(), hooks.NeedApproval.size()));
    if (hooks.Hooks.empty()) return found.Add(Info, "none configured");
    found.Add(Ok, fmt::format("{} trusted", hooks.Hooks.size()));
}

// A failed load leaves one Warning and no count. Otherwise the count comes first and the catalog's
// own diagnostics follow.
void diagnoseSkills(findings found, const std::string& workspace) {
    const auto skills = LoadDefaultSkills(workspace);
    if (!skills) return found.Add(Warning, "could not be loaded: " + skills.error().Text());
    found.Add(Info, fmt::format("{} available", skills->List().size()));
    found.Warn(skills->Diagnostics());
}

void diagnoseAgents(findings found, const std::string& workspace) {
    const auto agents = LoadAgentDefinitions(workspace);
    found.Add(Info, fmt::format("{} user-defined type(s) beyond the built-ins", agents.Value.size()));
    found.Warn(agents.Errors);
}

// Without plugins the area has no row at all, unlike most others, which say that they found
// nothing.
void diagnosePlugins(findings found, const std::string& workspace) {
    std::vector<std::string> names;
    for (const auto& plugin : LoadPlugins(workspace)) names.push_back(plugin.Name);
    if (!names.empty()) found.Add(Info, text::Join(names, ", "));
}

void diagnoseCommands(findings found, const std::string& workspace) {
    found.Add(Info, fmt::format("{} prompt command(s) available", LoadSlashCommands(workspace).size()));
}

// Builds one line from parts: 1 gives "1 memory", 0 gives "0 memories". An index that isn't empty
// silences the hint to write one, however many memories there are. The team's folder is named
// whenever it is set.
void diagnoseMemory(findings found, const std::string& workspace) {
    const auto count = LoadAllMemories(workspace).size();
    auto detail = fmt::format("{} memor{}", count, count == 1 ? "y" : "ies");
    if (!LoadMemoryIndex(workspace).empty())
        detail += ", MEMORY.md present";
    else if (count > memoriesInAPrompt)
        detail += " — consider writing a MEMORY.md index; there are more memories than fit in a prompt";
    if (const auto team = TeamMemoryDir(); !team.empty()) detail += ", team memory at " + team;
    found.Add(Info, detail);
}

// No configured name means no row. A name whose style loads as empty text counts as missing.
void diagnoseOutputStyle(findings found, const std::string& workspace) {
    const auto name = ResolvedOutputStyle(workspace);
    if (name.empty()) return;
    if (!LoadOutputStyle(workspace, name).empty()) return found.Add(Info, name);
    found.Add(Warning,
              text::Quote(name) + " is configured but no such style exists; the default is being used");
}

// NewCheckpointStore may give null; the area then has no row.
void diagnoseCheckpoints(findings found, const std::string& workspace) {
    if (const auto store = NewCheckpointStore(workspace))
        found.Add(Info, fmt::format("{} saved (undo available via the checkpoint tool)", store->List().size()));
}

// Looks only whether the files exist and doesn't read them, so a broken one is listed like a good
// one.
void diagnoseMCP(findings found, const std::string& workspace) {
    const auto folder = files::Clean(workspace);
    std::vector<std::string> sources;
    for (const auto& path : {folder + "/.mcp.json", fmt::format("{}/{}/mcp.json", folder, config::FolderName)})
        if (files::Exists(path))
            sources.push_back(std::string(files::Base(path)) +
                              " (project scope, needs your approval before use)");
    // If the user's folder can't be determined, that source is left out without a warning.
    if (const auto own = config::UserConfigDir(); own && files::Exists(*own + "/mcp.json"))
        sources.emplace_back("user mcp.json");
    found.Add(Info, sources.empty() ? "no server configuration found" : text::Join(sources, ", "));
}

// A new area needs an entry here to be run. InTerminal is false unless given, so an entry without
// it is reported for the window alone.
constexpr struct {
    const char* Name;
    void (*Diagnose)(findings, const std::string&);
    bool InTerminal = false;
} areas[] = {
    {"workspace", diagnoseWorkspace, true},
    {"permissions", diagnosePermissions},
    {"consent", diagnoseConsent},
    {"rules", diagnoseRules, true},
    {"hooks", diagnoseHooks},
    {"skills", diagnoseSkills, true},
    {"agents", diagnoseAgents},
    {"plugins", diagnosePlugins},
    {"commands", diagnoseCommands},
    {"memory", diagnoseMemory},
    {"output style", diagnoseOutputStyle},
    {"checkpoints", diagnoseCheckpoints},
    {"mcp", diagnoseMCP},
};

}  // namespace

// The window gets all areas, the terminal only those marked for it. Each findings is made for one
// call and refers to rows, which outlives it.
std::vector<Diagnostic> Diagnose(const std::string& workspace, Agent agent) {
    std::vector<Diagnostic> rows;
    for (const auto& area : areas)
        if (agent == Agent::Window || area.InTerminal) area.Diagnose({rows, area.Name}, workspace);
    return rows;
}

std::string FormatDiagnostics(const std::vector<Diagnostic>& rows) {
    if (rows.empty()) return "Nothing to report.";
    std::vector<std::string> lines;
    for (const auto& row : rows) {
        // Problems stand out in capitals and Info shrinks to a dash; "ok" and "warning" stay as
        // they are.
        const auto label = row.Status == Problem ? "PROBLEM" : row.Status == Info ? "-" : row.Status;
        // The widths pad but don't cut: with "workspace" and "ok" the detail starts after 14 + 1 +
        // 8 + 1 = 24 characters, while a longer area would push its own line to the right.
        lines.push_back(fmt::format("{:<14} {:<8} {}", row.Area, label, row.Detail));
    }
    return text::Join(lines, "\n");
}

}  // namespace assistant

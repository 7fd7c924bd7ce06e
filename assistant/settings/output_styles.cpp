/*
 * Gathers output styles from a built-in table and from Markdown files, and picks the one that the
 * settings name. LoadOutputStyle searches the table first and then the files, whose order
 * styleFiles sets; ResolvedOutputStyle only yields a name and doesn't check that such a style
 * exists. Nothing is cached, so an edited file counts at the next call.
 */
#include "assistant/settings/output_styles.h"

#include <algorithm>

#include "assistant/settings/plugins.h"
#include "assistant/settings/settings.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::size_t maxStyleSize = 65536;

constexpr std::pair<std::string_view, std::string_view> builtIn[] = {
    {"concise",
     "Communication style: be maximally concise. Lead with the answer or result; skip preamble, recaps and "
     "restatements of the question. One-line answers are ideal when they suffice. Never pad."},
    {"explanatory",
     "Communication style: explain as you go. When you make a choice — a library, an approach, a fix — say "
     "briefly WHY, and what you considered instead. The user wants to follow the reasoning, not just receive "
     "the diff."},
    {"learning",
     "Communication style: teach while working. The user wants to learn from watching you: name the concepts "
     "you touch, point at the exact lines that matter, and after finishing, summarise what someone should "
     "remember from this change. Prefer showing one worked detail over listing many shallow ones."},
};

// Of two with one name the first counts.
std::vector<MarkdownFile> styleFiles(const std::string& workspace) {
    // The project's folder comes before the person's, and plugins come last, so a plugin can't
    // replace a style of either.
    std::vector<AgentFolder> folders{ProjectsFolder(workspace, "output-styles"),
                                     PersonsFolder("output-styles")};
    std::ranges::move(PluginOutputStyleDirs(workspace), std::back_inserter(folders));
    std::vector<MarkdownFile> out;
    for (const auto& folder : folders) std::ranges::move(folder.Files(), std::back_inserter(out));
    return out;
}

}  // namespace

std::vector<std::string> OutputStyleNames(const std::string& workspace) {
    std::vector<std::string> out;
    for (const auto& [name, text] : builtIn) out.emplace_back(name);
    for (const auto& file : styleFiles(workspace)) out.push_back(file.Name);
    std::ranges::sort(out);
    return out;
}

std::string LoadOutputStyle(const std::string& workspace, std::string_view name) {
    name = text::Trim(name);
    const auto lower = text::Lower(name);
    if (name.empty() || lower == "default") return "";
    // Built-in names ignore case and win: a file "concise.md" is listed but never loaded. Names of
    // files must match exactly.
    for (const auto& [known, text] : builtIn)
        if (lower == known) return std::string(text);
    for (const auto& [known, path] : styleFiles(workspace)) {
        // The name is only compared with names already found and never joined to a path, so "../x"
        // leads nowhere.
        if (known != name) continue;
        if (const auto info = files::Stat(path); !info || !info->IsRegular) continue;
        const auto file = files::ReadStart(path, maxStyleSize + 1);  // one more: CutBytes sees where to cut
        if (!file) continue;
        const auto text = text::Trim(text::CutBytes(*file, maxStyleSize));
        // A blank file doesn't end the search; the next one with the same name gets its chance.
        if (!text.empty()) return "Communication style (from the user's own style file):\n" + std::string(text);
    }
    return "";
}

std::string ResolvedOutputStyle(const std::string& workspace) {
    std::string out;
    for (const auto& [scope, path] : SettingsFilesFor(workspace).Value) {
        if (scope == RuleSource::PolicySettings) continue;  // how the agent talks is the person's own affair
        const auto settings = ReadSettings(path);
        const auto style = settings ? settings->OutputStyle.Value.value_or("") : "";
        // Later files override earlier ones, but a blank value, like an unreadable file, leaves
        // the earlier choice standing.
        if (!text::Trim(style).empty()) out = text::Trim(style);
    }
    return out;
}

}  // namespace assistant

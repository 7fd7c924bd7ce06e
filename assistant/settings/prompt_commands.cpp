/*
 * Collects prompt commands from four sources and turns what a person typed into the prompt to
 * send. LoadSlashCommands lays the sources over each other in a map by name, with Markdown files
 * parsed by parseCommand; UsableSlashCommands filters that list for offering. ExpandSlashCommand
 * splits the input with ReadSlash, looks the name up in the full list and puts the arguments into
 * the template.
 */
#include "assistant/settings/prompt_commands.h"

#include <algorithm>
#include <map>

#include "assistant/settings/plugins.h"
#include "assistant/settings/repository.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxCommandSize = 16384;
constexpr std::string_view placeholder = "$ARGUMENTS";

// Looks in the workspace itself, not in folders above it, and a folder with one of these names
// doesn't count.
bool hasProjectFile(const std::string& workspace) {
    static constexpr std::string_view names[] = {
        "go.mod",    "package.json",   "Cargo.toml",       "pyproject.toml", "setup.py",
        "setup.cfg", "tox.ini",        "pytest.ini",       "Makefile",       "Gemfile",
        "pom.xml",   "build.gradle",   "build.gradle.kts", "mix.exs",        "composer.json",
        "deno.json", "CMakeLists.txt", "Package.swift",    "pubspec.yaml",
    };
    if (text::Trim(workspace).empty()) return false;
    return std::ranges::any_of(names, [&](std::string_view name) {
        const auto info = files::Stat(files::Join(workspace, name));
        return info && !info->IsFolder;
    });
}

// The last value of each command is the check for where it is offered. A file that replaces a
// built-in command has no such check, so a project's own "review" is offered outside a repository
// too.
std::vector<SlashCommand> builtIn() {
    return {
        {"review", "Review the current changes before they ship",
         "Review the uncommitted changes in this repository (git status and git diff) as a careful colleague "
         "would. $ARGUMENTS\n\n"
         "For each issue found, name the file and line, say WHY it is a problem, and propose the fix. Check "
         "specifically: correctness and edge cases, security (injection, secrets, permissions), error "
         "handling, tests covering the change, and consistency with the codebase's own conventions. End with a "
         "verdict: ship, ship after the named fixes, or rework.",
         "builtin", IsGitRepository},
        {"commit", "Commit the current work with a proper message",
         "Commit the current work. $ARGUMENTS\n\n"
         "Run git status and git diff first and READ them: commit exactly the files belonging to this change, "
         "nothing else. Write the message the way this repository's git log writes them — match its tense and "
         "style, and explain WHY the change exists, not just what it touches. If the changes are really "
         "several unrelated changes, make several commits. Never push unless asked.",
         "builtin", IsGitRepository},
        {"test", "Run the project's tests and fix what fails",
         "Run this project's test suite (find the real command: check AGENTS.md, package.json scripts, "
         "Makefile, CI config). $ARGUMENTS\n\n"
         "If anything fails, fix the code — not the test, unless the test is genuinely wrong, and say so when "
         "it is. Re-run until green, then summarise what failed and what you changed.",
         "builtin", hasProjectFile},
    };
}

// "# What it is for" as the first line describes the command.
std::optional<SlashCommand> parseCommand(std::string_view name, std::string_view content,
                                         const std::string& source) {
    content = text::Trim(content);
    if (content.empty()) return std::nullopt;
    // The result for a file without a usable heading: the whole trimmed content is the template.
    // The steps below change it only once a heading is found.
    SlashCommand out{text::Lower(name), "Custom command from " + source + " scope", std::string(content),
                     source};
    // The content is already trimmed, so a lone heading has no line break left and stays the
    // template instead of leaving an empty one.
    const auto lines = text::Cut(content, "\n");
    if (!lines || !content.starts_with('#')) return out;
    auto heading = lines->first;
    // "## Ship it" becomes "Ship it". In a line of only "#" and spaces the search finds nothing
    // and returns the largest size, which min cuts back to the line's length.
    heading.remove_prefix(std::min(heading.find_first_not_of("# "), heading.size()));
    heading = text::Trim(heading);
    if (heading.empty()) return out;
    out.Description = heading;
    out.Template = text::Trim(lines->second);
    if (out.Template.empty()) return std::nullopt;
    return out;
}

}  // namespace

std::vector<SlashCommand> ReadCommandFiles(const AgentFolder& folder, const std::string& source) {
    std::vector<SlashCommand> out;
    for (const auto& [name, path] : folder.Files()) {
        // A file over the limit fails as a whole; it isn't cut, so no half prompt gets through.
        const auto content = files::ReadRegular(path, maxCommandSize);
        if (!content) continue;
        if (auto command = parseCommand(name, *content, source)) out.push_back(*std::move(command));
    }
    return out;
}

std::vector<SlashCommand> LoadSlashCommands(const std::string& workspace) {
    std::map<std::string, SlashCommand> byName;
    auto add = [&](std::vector<SlashCommand> commands) {
        for (auto& command : commands) {
            // Copied, because the command takes its own name along when it is moved into the map.
            auto name = command.Name;
            byName.insert_or_assign(std::move(name), std::move(command));
        }
    };
    // The order is the precedence, as later sources replace earlier ones: a project's "deploy"
    // beats the person's. Plugin commands carry their plugin's name as a prefix, so they rarely
    // meet the others.
    add(builtIn());
    add(PluginCommands(workspace));
    add(ReadCommandFiles(PersonsFolder("commands"), "user"));
    add(ReadCommandFiles(ProjectsFolder(workspace, "commands"), "project"));
    std::vector<SlashCommand> out;
    // The map hands the commands out sorted by name.
    for (auto& [name, command] : byName) out.push_back(std::move(command));
    return out;
}

std::vector<SlashCommand> UsableSlashCommands(const std::string& workspace) {
    auto out = LoadSlashCommands(workspace);
    // A command without a check is kept everywhere.
    std::erase_if(out,
                  [&](const SlashCommand& command) { return command.Usable && !command.Usable(workspace); });
    return out;
}

std::optional<Slash> ReadSlash(std::string_view typed) {
    typed = text::Trim(typed);
    if (!typed.starts_with('/')) return std::nullopt;
    // With no space after the name, the end is that of the text: "/test" gives "test" and no
    // words. A lone "/" gives an empty name, not a failure.
    const auto end = std::min(typed.find_first_of(" \t\r\n"), typed.size());
    return Slash{std::string(typed.substr(1, end - 1)), std::string(text::Trim(typed.substr(end)))};
}

std::optional<std::string> ExpandSlashCommand(const std::string& workspace, std::string_view typed) {
    const auto slash = ReadSlash(typed);
    if (!slash) return std::nullopt;
    const auto name = text::Lower(slash->Name);
    const auto& arguments = slash->Words;

    // The full list, not the usable one: a command typed in full is expanded even where it isn't
    // offered.
    const auto commands = LoadSlashCommands(workspace);
    const auto found = std::ranges::find(commands, name, &SlashCommand::Name);
    if (found == commands.end()) return std::nullopt;
    // Each placeholder is replaced, by nothing if there are no arguments; trimming then removes
    // the space this leaves at the ends.
    if (found->Template.contains(placeholder))
        return std::string(text::Trim(text::ReplaceAll(found->Template, placeholder, arguments)));
    if (arguments.empty()) return found->Template;
    // Arguments for a template with no place for them are appended, so that they aren't lost.
    return found->Template + "\n\nAdditional instructions: " + arguments;
}

}  // namespace assistant

/*
 * Works out what to suggest for the text in the composer and puts the chosen row into it. The
 * constructor tries slash commands and skills first, and looks for an "@" mention at the cursor
 * when those don't apply. An empty list means that nothing is to be suggested, while a single row
 * without a value explains why nothing matched. The chosen row's index lives in the composer, so
 * it outlasts this object, whose list fits just the text it was built from.
 */
#include "cli/tui/chat/composer/completions.h"

#include <algorithm>
#include <deque>
#include <span>

#include "assistant/skills/invocation.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "base/text_forms.h"
#include "cli/tui/theme.h"

namespace cli::tui::chat {
namespace {

using completions = std::vector<Completion>;

// Files are cut to 8 when they are gathered. Commands are all kept, and 5 at a time are drawn.
constexpr std::size_t mostFiles = 8, shownCommands = 5;
constexpr std::string_view skillsImport = "/skills import";

// The added row has no value, which is how `usable` knows that it can't be chosen. It also keeps
// the list from being empty, so a mistyped command isn't taken for a case where files should be
// looked up.
completions orSay(completions list, std::string whyNone) {
    if (list.empty()) list.push_back({.Label = std::move(whyNone)});
    return list;
}

Completion command(std::string_view name, std::string_view description) {
    return {std::string(name), std::string(name), std::string(description)};
}

Completion skillsImportEntry() { return command(skillsImport, "import skills from Codex, Claude, or Pi"); }

// Trailing space is kept on purpose: it tells "/skills " from "/skills", and those two get
// different lists.
std::string_view withoutLeadingSpace(std::string_view text) {
    const auto trimmed = text::Trim(text);
    return trimmed.empty() ? trimmed : text.substr(static_cast<std::size_t>(trimmed.data() - text.data()));
}

// The first word, once something follows it.
std::string_view finishedWord(std::string_view typed) {
    // "/ship" gives nothing because it may still grow, while "/ship " and "/ship now" both give
    // "/ship".
    const auto words = text::Words(typed);
    if (words.empty() || (words.size() == 1 && typed.ends_with(words.front()))) return {};
    return words.front();
}

bool hasSystemArgument(std::string_view typed) {
    const auto invoked = SlashCommandInvocation(finishedWord(typed));
    return invoked && invoked->Name == "/system";
}

completions systemCompletions(std::string_view argument) {
    completions list{{"/system on", "on", "enable the built-in system prompt"},
                     {"/system off", "off", "disable the built-in system prompt"}};
    // The argument arrives trimmed and in lower case, so "/SYSTEM Of" filters by "of" and leaves
    // "off".
    std::erase_if(list, [&](const auto& row) { return !row.Label.starts_with(argument); });
    return orSay(list, "No matching options");
}

completions skillSourceCompletions(std::string_view source) {
    completions list{command("/skills import codex", "import from ~/.codex/skills"),
                     command("/skills import claude", "import from ~/.claude/skills"),
                     command("/skills import pi", "import from ~/.pi/agent/skills")};
    // Skips "/skills import" and the blank behind it, 15 characters, so that "c" is compared with
    // "codex" and "claude".
    std::erase_if(
        list, [&](const auto& row) { return !row.Value.substr(skillsImport.size() + 1).starts_with(source); });
    return orSay(list, "No matching skill sources");
}

// None in the prompt behind a skill's name: files can be mentioned there.
completions slashCompletions(std::string_view typed, const assistant::SkillCatalog* skills) {
    typed = withoutLeadingSpace(typed);
    // Returning an empty list, without a reason row, is what lets the constructor go on to file
    // mentions.
    if (!typed.starts_with('/') || SkillSlashInvocation(skills, finishedWord(typed))) return {};
    const auto lower = text::Lower(typed);
    // The result points into `lower`, so it can't be used after this function returns.
    const auto behind = [&](std::string_view start) {
        return text::Trim(std::string_view(lower).substr(start.size()));
    };
    if (hasSystemArgument(typed)) return systemCompletions(behind("/system"));
    // Goes before the next check, because the full "/skills import" fits both: without a blank
    // behind it the command itself is offered, and with one the sources are.
    if (lower.starts_with("/skills ") && skillsImport.starts_with(lower)) return {skillsImportEntry()};
    if (lower.starts_with(skillsImport)) return skillSourceCompletions(behind(skillsImport));

    completions list;
    for (const auto& builtIn : MatchingSlashCommands(typed))
        list.push_back(command(builtIn.Name, builtIn.Description));
    if (lower == "/skills") list.push_back(skillsImportEntry());
    for (const auto& skill : skills ? skills->List() : std::vector<assistant::Skill>()) {
        const auto name = "/" + skill.Name;
        // A skill named like a built-in command is left out, since typing that name would run the
        // command.
        if (name.starts_with(lower) && !SlashCommandInvocation(name))
            list.push_back(
                command(name, skill.Description.empty() ? "No description provided." : skill.Description));
    }
    return orSay(list, "No matching commands");
}

// Counts in runes, back to just behind the nearest space. The result equals the cursor when no
// word touches it from the left.
std::size_t wordStart(const Draft& draft) {
    auto at = draft.Cursor;
    while (at > 0 && !text::IsSpace(draft.Runes[at - 1])) at--;
    return at;
}

// Of a folder in `root`, folders first; none when there is no such folder.
std::vector<files::Entry> entriesOf(const std::string& root, std::string_view folder) {
    const auto path = files::Join(root, folder);
    // The added slashes keep a neighbour such as /work2 from passing as part of /work. The root
    // "/" needs its own case, because adding a slash to it would give "//".
    const bool inside = root == "/" || (path + "/").starts_with(root + "/");
    if (folder.starts_with('/') || !inside) return {};
    return files::ListAtMost(path).value_or(std::vector<files::Entry>());
}

struct found {
    std::string Path;  // from the root
    files::Entry Entry;
};

// What begins so in the folder itself; else the nearest below it. Folders that programs fill are left out
// there.
std::vector<found> beginningWith(const std::string& root, const std::string& folder,
                                 const std::string& prefix) {
    constexpr std::size_t mostFolders = 300;
    constexpr std::string_view filled[] = {"node_modules", "build", "dist", "target", "vendor"};
    std::vector<found> all;
    std::deque<std::string> folders{folder};
    // Stops after the first level that holds a match, or after 300 folders. For "ut", the top
    // level has none, so its subfolders are read next and src/util.c is found.
    for (std::size_t seen = 0; !folders.empty() && all.empty() && seen < mostFolders;) {
        // A level at a time: what lies nearer is likelier to be meant.
        for (auto level = folders.size(); level > 0 && seen < mostFolders; level--, seen++) {
            const auto at = std::move(folders.front());
            folders.pop_front();
            for (auto& entry : entriesOf(root, at)) {
                const bool hidden = entry.Name.starts_with('.');
                // Hidden entries show up once the prefix itself starts with a dot. `prefix` must
                // already be in lower case.
                if (text::Lower(entry.Name).starts_with(prefix) && !(hidden && prefix.empty()))
                    all.push_back({at + entry.Name, entry});
                // An empty prefix never descends, so a bare "@" lists one folder. The exclusions
                // apply to subfolders alone: a folder that the person typed out is still read,
                // even if it is hidden or named "build".
                if (entry.IsFolder && !hidden && !prefix.empty() && !text::IsOneOf(entry.Name, filled))
                    folders.push_back(at + entry.Name + "/");
            }
        }
    }
    // False sorts before true, so folders lead. The cut comes after the sort, so the 8 kept are
    // the first in this order.
    std::ranges::stable_sort(all, {}, [](const found& each) {
        return std::pair(!each.Entry.IsFolder, text::Lower(each.Entry.Name));
    });
    all.resize(std::min(all.size(), mostFiles));
    return all;
}

completions mentionCompletions(const Draft& draft, const std::string& workingDir) {
    const auto start = wordStart(draft);
    // The "@" must open the word, so "me@" is no mention.
    if (start == draft.Cursor || draft.Runes[start] != U'@') return {};
    const auto root = files::Absolute(workingDir);
    if (!root) return orSay({}, "No working directory");

    const auto query = FromRunes(draft.Runes.substr(start + 1, draft.Cursor - start - 1));
    // Without a slash, `rfind` gives npos, and adding 1 wraps to 0: the folder is empty and the
    // whole query is the prefix. "./src/U" splits into "./src/" and "u".
    const auto folder = query.substr(0, query.rfind('/') + 1),
               prefix = text::Lower(query.substr(folder.size()));
    completions list;
    for (const auto& [path, entry] : beginningWith(*root, folder, prefix)) {
        // Cleaning turns "./src/util.c" into "src/util.c". A folder's slash is put on afterwards,
        // and a later Enter relies on it to see a finished mention.
        const auto shown = files::Clean(path) + (entry.IsFolder ? "/" : "");
        list.push_back({shown, "@" + shown, entry.IsFolder ? "directory" : "file", entry.IsFolder});
    }
    return orSay(list, "No matching files");
}

}  // namespace

std::optional<Invocation> SkillSlashInvocation(const assistant::SkillCatalog* skills, std::string_view text) {
    // Built-in commands win over skills of the same name.
    if (SlashCommandInvocation(text)) return std::nullopt;
    auto invoked = assistant::InvokedSkill(skills, text);
    if (!invoked) return std::nullopt;
    return Invocation{std::move(invoked->Name), std::move(invoked->Words)};
}

// The members are set in the order they are declared: `list` reads `typed`, and `ofCommands` reads
// `list`. Changing the order in the class would read them before they are set.
Completions::Completions(Composer& composer, const assistant::SkillCatalog* skills,
                         const std::string& workingDir)
    : composer(composer),
      typed(composer.Text()),
      list(slashCompletions(typed, skills)),
      ofCommands(!list.empty()) {
    if (!ofCommands) list = mentionCompletions(composer.Now(), workingDir);
}

term::Rows Completions::Rows(int width) const {
    // `chosen` takes 1 from the list's size, which would wrap for an empty list.
    if (list.empty()) return {};
    const auto count = std::min(list.size(), text::Trim(typed).starts_with('/') ? shownCommands : list.size());
    // Slides the window just far enough to hold the chosen row: with 5 rows shown and index 6
    // chosen, it starts at 7 - 5 = 2 and the choice is the last row.
    const auto shown = std::span(list).subspan(std::max(chosen() + 1, count) - count, count);
    int column = 0;
    for (const auto& row : shown) column = std::max(column, term::Width(row.Label));

    term::Rows rows;
    for (const auto& row : shown) {
        // Comparing addresses works because `shown` is a view of `list` and not a copy. The 4
        // extra columns are 2 for the marker and 2 between label and description.
        auto line = term::Pad(term::Row(&row == &list[chosen()] ? "› " : "  ").Add(row.Label), column + 4);
        rows.push_back(term::Cut(line.Add(text::OneLine(row.Description), theme::Faint), width));
    }
    return rows;
}

bool Completions::Move(int direction) {
    if (!usable()) return false;
    // Adding the size first keeps a step back from going below zero: with 12 rows, 0 + 12 - 1
    // gives 11, the last row.
    composer.Completion = (chosen() + list.size() + direction) % list.size();
    return true;
}

bool Completions::Apply() {
    if (!usable()) return false;
    const auto& row = list[chosen()];
    const auto& draft = composer.Now();
    if (ofCommands) {
        // A command takes the place of the whole text, including leading blanks and what stands
        // behind the cursor.
        composer.Replace(0, draft.Runes.size(), row.Value);
        return true;
    }
    composer.Replace(wordStart(draft), draft.Cursor, "@" + row.Value);
    if (row.Directory) return true;  // its contents are offered next
    // Either way the cursor ends behind one space: an existing one is stepped over, and otherwise
    // one is inserted.
    if (draft.Cursor < draft.Runes.size() && text::IsSpace(draft.Runes[draft.Cursor]))
        composer.MoveHorizontal(1);
    else
        composer.Insert(" ");
    return true;
}

bool Completions::ApplyOnEnter() {
    if (!usable()) return false;
    const auto trimmed = text::Trim(typed);
    if (!ofCommands) {
        // Enter sends what is complete. Who wants more of it chooses with the arrows, or presses Tab.
        const auto& draft = composer.Now();
        const auto mention = FromRunes(draft.Runes.substr(wordStart(draft), draft.Cursor - wordStart(draft)));
        const bool whole = mention.ends_with('/') || mention == "@" + list[chosen()].Value;
        // In a skill's prompt, Enter never completes a file. Elsewhere a finished mention such as
        // "@src/" is changed only if the arrows have moved the choice off the first row.
        return !trimmed.starts_with('/') && (!whole || composer.Completion > 0) && Apply();
    }
    // "/system of" is already a command with an argument, but the argument may be half typed, so
    // it goes on to the comparison below.
    if (SlashCommandInvocation(typed) && !hasSystemArgument(typed)) return false;
    // Case is ignored, so "/system ON" counts as complete and is left alone.
    return !text::EqualFold(list[chosen()].Value, trimmed) && Apply();
}

}  // namespace cli::tui::chat

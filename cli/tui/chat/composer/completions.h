// What is suggested while the person types: commands, skills, and after an "@" the working folder's files.
#pragma once
#include <string>
#include <vector>

#include "cli/term/row.h"
#include "cli/tui/chat/composer/composer.h"
#include "cli/tui/chat/composer/slash_commands.h"

namespace assistant {
class SkillCatalog;
}

namespace cli::tui::chat {

// The skill that the text calls with a slash, its name without that. `skills` may be null.
std::optional<Invocation> SkillSlashInvocation(const assistant::SkillCatalog* skills, std::string_view text);

struct Completion {
    std::string Value;  // empty: the row only tells why there is nothing to choose
    std::string Label;
    std::string Description{};
    bool Directory = false;
};

// The list for what the composer holds now. Made anew for every key and frame: files come and go.
class Completions {
public:
    Completions(Composer& composer, const assistant::SkillCatalog* skills, const std::string& workingDir);

    const std::vector<Completion>& List() const { return list; }
    std::vector<term::Row> Rows(int width) const;

    // These tell whether they did anything.
    bool Move(int direction);
    bool Apply();
    bool ApplyOnEnter();  // only what is half typed: a whole command is to be sent

private:
    bool usable() const { return !list.empty() && !list.front().Value.empty(); }
    std::size_t chosen() const { return std::min(composer.Completion, list.size() - 1); }

    Composer& composer;
    const std::string typed;
    std::vector<Completion> list;
    bool ofCommands = false;  // else of files
};

}  // namespace cli::tui::chat

// What the commands that only tell something say.
#pragma once
#include <string>
#include <vector>

#include "assistant/skills/catalog.h"
#include "assistant/skills/import.h"
#include "cli/tui/chat/transcript/entry.h"

namespace cli::tui::chat {

// These two are laid out with blanks.
// `tokens`: of all that the next request would hold.
std::string DescribeContext(const std::vector<Entry>& entries, std::string_view systemPrompt,
                            std::int64_t tokens);
std::string DescribeAgents(const std::string& workingDir);

std::string DescribeSystemPrompt(std::string_view prompt, bool disabled);
std::string DescribeSkills(const assistant::SkillCatalog* skills);  // Markdown; `skills` may be null
std::string SkillsImportSummary(const assistant::SkillImportResult& result);

}  // namespace cli::tui::chat

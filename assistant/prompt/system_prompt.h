// What the model is told ahead of every conversation. Begin with BuildPrompt; its words are in texts/.
#pragma once
#include <string>
#include <vector>

#include "assistant/permissions/decision.h"
#include "base/context.h"
#include "base/time.h"
#include "sdk/message.h"

namespace assistant {

class Registry;
class SkillCatalog;

struct PromptOptions {
    std::string Model;
    std::string WorkingDir;
    std::vector<std::string> AdditionalDirs;
    base::Time Now;                         // the date to show; zero: today's
    std::string Base;                       // a section before all others
    std::vector<std::string> OfferedTools;  // only counts without Tools
    const Registry* Tools = nullptr;
    std::vector<std::string> ToolGroups;  // of Tools, that are offered
    const SkillCatalog* Skills = nullptr;
    std::string Extra;  // a section after the skills
    assistant::Mode Mode = Mode::Default;
    bool IncludeGitStatus = false;  // takes up to 3 s
    bool IncludeFolderListing = false;
    bool MicroCompaction = false;   // tells the model that old tool output is cleared
    int KeepRecentToolResults = 0;  // 0 or less: 6
    std::string Closing;            // the last section
    std::string Context;            // a section of the context message
    std::string ProjectRules;       // blank: those that are found for WorkingDir
};

// Two texts, because the first stays the same from task to task, and the provider can keep it cached.
struct Prompt {
    std::string System;   // who the agent is and how it works
    std::string Context;  // where this task runs; sent in a message of the user's

    // What of the Context has to go with the next message of this conversation.
    std::string ContextFor(const std::vector<sdk::Message>& conversation) const;
    std::string Folder;
    std::vector<std::string> Changing;  // the sections that are told again when they differ
    std::string Rules;                  // and the project's, which may also go
};

// What can't be read, or not before the Context ends, is left out.
Prompt BuildPrompt(base::Context& ctx, const PromptOptions& options);
// Both as one text.
std::string BuildSystemPrompt(base::Context& ctx, const PromptOptions& options);

// What AGENTS.md and its like say, under a heading; empty where there is none.
std::string ProjectInstructions(const std::string& workspace);

// Each trimmed, with one empty line between them; blank ones leave no gap.
std::string JoinSections(const std::vector<std::string>& sections);

}  // namespace assistant

// What the chat is given by its host. It knows the engine, the skills and the account only through these.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "assistant/chat_client.h"
#include "assistant/event.h"
#include "assistant/permissions/approvals.h"
#include "assistant/registry.h"
#include "assistant/run/context/compactor.h"
#include "assistant/skills/catalog.h"
#include "assistant/skills/import.h"
#include "cli/tui/chat/dialogs/model_option.h"

namespace cli::tui::chat {

using SharedTools = std::shared_ptr<const assistant::Registry>;
using SharedSkills = std::shared_ptr<const assistant::SkillCatalog>;

// Every pointer and function may be missing. The functions are called on the chat's own thread, which waits for
// them; only those of the account are called in the background.
struct Options {
    // The conversation to begin with.
    std::string ChatID;
    std::vector<sdk::Message> Messages;
    std::vector<sdk::ImageData> Images;  // go with the first message
    std::string WorkingDir;
    std::string RootDir;  // where a new chat begins; empty: WorkingDir

    // What every run is made of.
    std::string Model;  // blank: none is chosen yet
    std::string SystemPrompt;
    std::function<std::string()> StandingInstructions;  // of AGENTS.md; asked for each run, since it may change
    std::string Format;
    assistant::ModelOptions Options;
    sdk::ThinkValue Think;
    std::shared_ptr<assistant::ChatClient> Client;
    SharedTools Tools;
    bool ToolsDisabled = false;
    SharedSkills Skills;
    std::shared_ptr<assistant::Compactor> Compactor;
    assistant::EventSinks EventSinks;                               // besides the chat's own
    std::shared_ptr<assistant::ApprovalPrompter> ApprovalPrompter;  // instead of the chat's own
    bool AllowAllTools = false;                                     // begin with full access
    // A new approval takes no key for so long: one that was on its way was meant for something else.
    std::chrono::milliseconds UnreadFor{500};

    bool MultiModal = false;  // the model takes pictures and sounds
    std::int64_t ContextWindowTokens = 0;
    double CompactionThreshold = 0;  // from this share of the room on, the footer tells how full it is; 0: 0.9

    // Choosing another model.
    bool OpenModelPicker = false;  // at the start, also when there is a Model
    std::function<base::Result<std::vector<ModelOption>>(base::Context&)> ModelOptions;
    std::function<bool(base::Context&, const std::string& model)> TakesUnlisted;  // one that ModelOptions lacks
    std::function<SharedTools(base::Context&, const std::string& model)> ToolRegistryForModel;
    std::function<std::string(base::Context&, const std::string& model, const SharedTools&, bool toolsDisabled)>
        SystemPromptForModel;
    std::function<bool(base::Context&, const std::string& model)> MultiModalForModel;
    std::function<std::int64_t(base::Context&, const std::string& model, std::int64_t fallback)>
        ContextWindowTokensForModel;
    std::function<base::Result<>(base::Context&, const std::string& model)> OnModelSelected;

    // Skills of other agents. Without these, those of assistant/skills are used.
    std::function<base::Result<assistant::SkillImportResult>(const std::string& source)> ImportSkills;
    std::function<base::Result<SharedSkills>()> ReloadSkills;

    // The account.
    std::function<base::Result<>(base::Context&, const std::string& model)> CheckCloudModel;
    std::function<base::Result<bool>(base::Context&)> PollCloudAuth;  // whether the person has signed in
    std::function<void(const std::string& address)> OpenBrowser;

    // What the functions above had to warn of since this was last asked. It is shown in the transcript.
    std::function<std::vector<std::string>()> TakeWarnings;
};

}  // namespace cli::tui::chat

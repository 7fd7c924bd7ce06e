// What the next run will be made of: the host's Options, as the person has changed them since.
#pragma once
#include <memory>
#include <string>

#include "cli/tui/chat/options.h"

namespace cli::tui::chat {

class Setup {
public:
    explicit Setup(Options given);

    const Options& Now() const { return options; }
    std::string SystemPrompt() const;  // empty while it is switched off
    bool SystemPromptDisabled() const { return systemPromptDisabled; }
    sdk::Tools ToolSchemas() const;
    std::int64_t Tokens() const { return tokens; }  // that every request has besides its messages
    // Shared with the runs. It holds what was allowed for the rest of the chat, and full access.
    const std::shared_ptr<assistant::ApprovalState>& Approvals() const { return approvals; }

    void SwitchModel(base::Context& ctx, std::string model);
    void RefreshContextWindow(base::Context& ctx);
    void ToggleTools(base::Context& ctx);
    base::Result<> ReloadSkills(base::Context& ctx);  // nothing changes when it fails
    void DisableSystemPrompt(bool disabled);
    void SetThink(sdk::ThinkValue think) { options.Think = std::move(think); }
    void MoveTo(const std::string& folder);  // an empty one is no move
    void DropImages() { options.Images.clear(); }
    void Reset();  // the folder and the approvals, for a new chat

private:
    void refreshTools(base::Context& ctx);
    void refreshPrompt(base::Context& ctx);
    void estimate();

    Options options;
    bool systemPromptDisabled = false;
    std::int64_t tokens = 0;
    std::shared_ptr<assistant::ApprovalState> approvals;
};

}  // namespace cli::tui::chat

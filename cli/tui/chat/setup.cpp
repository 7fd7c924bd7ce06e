#include "cli/tui/chat/setup.h"

#include "base/text.h"

namespace cli::tui::chat {

Setup::Setup(Options given) : options(std::move(given)) {
    if (options.RootDir.empty()) options.RootDir = options.WorkingDir;
    const auto folder = options.WorkingDir;
    Reset();
    MoveTo(folder);
    estimate();
}

std::string Setup::SystemPrompt() const {
    if (systemPromptDisabled) return "";
    const auto standing = options.StandingInstructions ? options.StandingInstructions() : "";
    return std::string(text::Trim(options.SystemPrompt + "\n\n" + standing));
}

sdk::Tools Setup::ToolSchemas() const { return options.Tools ? options.Tools->Tools() : sdk::Tools(); }

void Setup::estimate() {
    tokens = assistant::ApproximateTokens(SystemPrompt()) + assistant::ApproximateTokens(options.Format);
    if (const auto tools = ToolSchemas(); !tools.empty())
        tokens += assistant::ApproximateTokens(sdk::String(tools));
}

void Setup::refreshTools(base::Context& ctx) {
    if (options.ToolRegistryForModel && !options.Model.empty())
        options.Tools = options.ToolRegistryForModel(ctx, options.Model);
}

void Setup::refreshPrompt(base::Context& ctx) {
    if (options.SystemPromptForModel)
        options.SystemPrompt =
            options.SystemPromptForModel(ctx, options.Model, options.Tools, options.ToolsDisabled);
    estimate();
}

void Setup::SwitchModel(base::Context& ctx, std::string model) {
    options.Model = std::move(model);
    options.ContextWindowTokens = 0;
    refreshTools(ctx);
    refreshPrompt(ctx);
    if (options.MultiModalForModel) options.MultiModal = options.MultiModalForModel(ctx, options.Model);
    RefreshContextWindow(ctx);
}

void Setup::RefreshContextWindow(base::Context& ctx) {
    if (!options.ContextWindowTokensForModel || options.Model.empty()) return;
    const auto window = options.ContextWindowTokensForModel(ctx, options.Model, options.ContextWindowTokens);
    if (window > 0) options.ContextWindowTokens = window;
    // Also when it isn't known: the window of the model before says nothing about this one.
    if (auto* compactor = dynamic_cast<assistant::SimpleCompactor*>(options.Compactor.get()))
        compactor->SetContextWindowTokens(options.ContextWindowTokens);
}

void Setup::ToggleTools(base::Context& ctx) {
    options.ToolsDisabled = !options.ToolsDisabled;
    if (!options.ToolsDisabled) refreshTools(ctx);
    refreshPrompt(ctx);
}

base::Result<> Setup::ReloadSkills(base::Context& ctx) {
    if (options.ReloadSkills)
        options.Skills = TRY(options.ReloadSkills());
    else
        options.Skills =
            std::make_shared<assistant::SkillCatalog>(TRY(assistant::LoadDefaultSkills(options.WorkingDir)));
    refreshTools(ctx);
    refreshPrompt(ctx);
    return {};
}

void Setup::DisableSystemPrompt(bool disabled) {
    systemPromptDisabled = disabled;
    estimate();
}

void Setup::MoveTo(const std::string& folder) {
    if (!text::Trim(folder).empty()) options.WorkingDir = folder;
}

void Setup::Reset() {
    options.WorkingDir = options.RootDir;
    approvals = std::make_shared<assistant::ApprovalState>();  // a run that is still ending keeps the old one
    approvals->Set(options.AllowAllTools, {});
}

}  // namespace cli::tui::chat

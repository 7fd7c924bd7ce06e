// A replay's way to the chat's tab.
#pragma once
#include "assistant/tools/browser/core/chat.h"
#include "assistant/tools/browser/recipes/replay.h"

namespace tools {

// For one call of a tool.
class LiveRecipeDriver : public RecipeDriver {
public:
    explicit LiveRecipeDriver(const BrowserChat& chat) : chat(chat) {}

    // Presses what the model chose at that step of the recipe, and logs it as the decision. Its label.
    base::Result<std::string> Press(base::Context& ctx, const browser::Target& target,
                                    const assistant::RecipeStep& decide);

    std::string Address(base::Context& ctx) override { return chat.CurrentAddress(ctx); }
    bool AtAddress(base::Context& ctx, const std::string& part, browser::Duration limit) override;
    base::Result<std::string> Do(base::Context& ctx, const assistant::RecipeStep& step,
                                 const browser::Target& target) override;
    browser::Identity Identify(base::Context& ctx, const browser::Target& target,
                               browser::Purpose purpose) override;
    bool TargetShows(base::Context& ctx, const browser::Target& target, browser::Duration limit) override;
    base::Result<> Open(base::Context& ctx, const std::string& address) override;
    std::string Options(base::Context& ctx, const assistant::RecipeStep& decide) override;
    bool PersonHolds() override;
    void Record(base::Context& ctx, const assistant::RecipeStep& own, const browser::Identity& identity,
                const std::string& before) override;
    bool Shows(base::Context& ctx, const std::string& text, browser::Duration limit) override;
    std::string State(base::Context& ctx) override;

private:
    base::Result<browser::TabPtr> agentTab(base::Context& ctx);

    const BrowserChat& chat;
    std::optional<int> generation;  // of the browser in which this call began to act
};

}  // namespace tools

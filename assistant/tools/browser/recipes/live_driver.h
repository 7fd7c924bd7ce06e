// A replay's way to the chat's tab.
#pragma once
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/recipes/replay.h"

namespace tools {

// For one call of a tool.
class LiveRecipeDriver : public RecipeDriver {
public:
    explicit LiveRecipeDriver(const BrowserChat& chat) : chat(chat), acting(chat) {}

    // Presses what the model chose at that step of the recipe, and logs it as the decision. Its label. The
    // target has to be Guarded.
    base::Result<std::string> Press(base::Context& ctx, const browser::Target& target,
                                    const assistant::RecipeStep& decide);

    std::string Address(base::Context& ctx) override { return chat.CurrentAddress(ctx); }
    bool AtAddress(base::Context& ctx, const std::string& part, browser::Duration limit) override;
    base::Result<std::string> Do(base::Context& ctx, const assistant::RecipeStep& step,
                                 const browser::Target& target, const assistant::RecipeStep* own) override;
    browser::Identity Identify(base::Context& ctx, const browser::Target& target,
                               browser::Purpose purpose) override;
    bool TargetShows(base::Context& ctx, const browser::Target& target, browser::Duration limit) override;
    base::Result<> Open(base::Context& ctx, const std::string& address,
                        const assistant::RecipeStep& own) override;
    base::Result<> Finish(base::Context& ctx) override;
    std::string Options(base::Context& ctx, const assistant::RecipeStep& decide) override;
    bool PersonHolds() override;
    std::string Dialog() override;
    void Note(base::Context& ctx, const assistant::RecipeStep& own) override;
    bool WasInVain(base::Context& ctx) override;
    bool Shows(base::Context& ctx, const std::string& text, browser::Duration limit) override;
    std::string State(base::Context& ctx) override;

private:
    const BrowserChat& chat;
    Acting acting;
    bool wasInVain = false;
    std::optional<browser::Watch>
        since;  // the last press whose page is expected to change; after `acting`, whose tab it watches
};

}  // namespace tools

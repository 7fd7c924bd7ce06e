#include "desktop/ui/engine/cloud_models.h"

#include <algorithm>

#include "base/text.h"
#include "config/environment.h"
#include "desktop/ui/engine/serverless_status.h"
#include "internal/refname/refname.h"
#include "sdk/client.h"

namespace ui {
namespace {

using Clock = base::Context::Clock;

constexpr std::chrono::seconds lengthPatience{3}, visionPatience{10}, freshFor{60};
constexpr std::size_t maxStatusBytes = 8u << 20;

}  // namespace

std::int64_t CloudModels::ServerlessContextLength(base::Context& ctx, std::string_view model) {
    constexpr std::string_view tag = ":cloud";
    model = text::Trim(model);
    if (model.ends_with(tag)) model.remove_suffix(tag.size());
    if (model.empty()) return 0;
    const auto found = find(ctx, model, lengthPatience);
    return found ? found->ContextLength : 0;
}

bool CloudModels::ModelAcceptsImages(base::Context& ctx, const std::string& model, std::optional<bool> told) {
    if (text::Trim(model).empty()) return false;
    if (told) return *told;
    if (const auto named = refname::StripCloudSourceTag(model); named.Cloud) {
        const auto found = named.Name.empty() ? std::nullopt : find(ctx, named.Name, visionPatience);
        return found && std::ranges::any_of(found->Capabilities,
                                            [](const auto& word) { return text::EqualFold(word, "vision"); });
    }
    const auto shown = sdk::Client{.Base = config::ConnectableHost()}.Show(ctx, {.Model = model});
    return shown && std::ranges::count(shown->Capabilities, "vision") > 0;
}

// While the engine does not answer, what it said before holds.
std::optional<sdk::ServerlessModel> CloudModels::find(base::Context& ctx, std::string_view name,
                                                      std::chrono::seconds patience) {
    std::unique_lock lock(mutex);
    if (Clock::now() < freshUntil)
        if (auto known = findLocked(name)) return known;
    lock.unlock();
    auto status = FetchServerlessStatus(ctx, name, patience, maxStatusBytes);
    lock.lock();
    if (status && !status->ModelDetails.empty()) {
        models = std::move(status->ModelDetails);
        freshUntil = Clock::now() + freshFor;
    }
    return findLocked(name);
}

std::optional<sdk::ServerlessModel> CloudModels::findLocked(std::string_view name) const {
    const auto found =
        std::ranges::find_if(models, [&](const auto& each) { return text::EqualFold(each.Name, name); });
    return found == models.end() ? std::nullopt : std::optional(*found);
}

}  // namespace ui

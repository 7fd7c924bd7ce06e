#include "desktop/ui/engine/vision.h"

#include <algorithm>

#include "base/text.h"
#include "config/environment.h"
#include "desktop/ui/engine/serverless_status.h"
#include "internal/refname/refname.h"
#include "sdk/client.h"

namespace ui {
namespace {

constexpr std::chrono::seconds patience{10}, freshFor{60};
constexpr std::size_t maxStatusBytes = 1u << 20;

}  // namespace

bool Vision::ModelAcceptsImages(base::Context& ctx, const std::string& model, std::optional<bool> told) {
    if (text::Trim(model).empty()) return false;
    if (told) return *told;
    if (const auto named = refname::StripCloudSourceTag(model); named.Cloud)
        return !named.Name.empty() && cloudModelHasVision(ctx, named.Name);
    const auto shown = sdk::Client{.Base = config::ConnectableHost()}.Show(ctx, {.Model = model});
    return shown && std::ranges::count(shown->Capabilities, "vision") > 0;
}

bool Vision::cloudModelHasVision(base::Context& ctx, const std::string& name) {
    const auto all = cloudModels(ctx).value_or(std::vector<sdk::ServerlessModel>());
    const auto found =
        std::ranges::find_if(all, [&](const auto& each) { return text::EqualFold(each.Name, name); });
    return found != all.end() && std::ranges::any_of(found->Capabilities, [](const auto& word) {
               return text::EqualFold(word, "vision");
           });
}

base::Result<std::vector<sdk::ServerlessModel>> Vision::cloudModels(base::Context& ctx) {
    using Clock = base::Context::Clock;
    if (std::lock_guard lock(mutex); Clock::now() < freshUntil) return models;
    auto status = TRY(FetchServerlessStatus(ctx, patience, maxStatusBytes));
    std::lock_guard lock(mutex);
    models = std::move(status.ModelDetails);
    freshUntil = Clock::now() + freshFor;
    return models;
}

}  // namespace ui

#include "desktop/ui/engine/context_lengths.h"

#include "base/text.h"
#include "desktop/ui/engine/serverless_status.h"

namespace ui {
namespace {

constexpr std::chrono::seconds patience{3};
constexpr std::size_t maxStatusBytes = 8u << 20;

}  // namespace

ContextLengths::lengths ContextLengths::known(base::Context& ctx) {
    if (std::lock_guard lock(mutex); !snapshot.empty()) return snapshot;
    const auto status = FetchServerlessStatus(ctx, patience, maxStatusBytes);
    std::lock_guard lock(mutex);
    if (status && snapshot.empty())
        for (const auto& model : status->ModelDetails) snapshot.emplace_back(model.Name, model.ContextLength);
    return snapshot;
}

std::int64_t ContextLengths::ServerlessContextLength(base::Context& ctx, std::string_view model) {
    constexpr std::string_view tag = ":cloud";
    model = text::Trim(model);
    if (model.ends_with(tag)) model.remove_suffix(tag.size());
    if (model.empty()) return 0;
    for (const auto& [name, length] : known(ctx))
        if (text::EqualFold(name, model)) return length;
    return 0;
}

}  // namespace ui

#include "desktop/ui/agent/prompt_manifest.h"

#include "base/log.h"
#include "base/text.h"
#include "config/manifest.h"
#include "config/prompt_manifest.h"
#include "desktop/ui/agent/texts.h"

namespace ui {
namespace {

constexpr std::size_t longestGuide = 16'000;  // characters
constexpr config::ManifestLimits limits{.Time = std::chrono::seconds(6), .Size = 64u << 10};
constexpr std::chrono::minutes freshFor{60}, retryAfter{5};

// None: nothing has changed.
base::Result<std::optional<CachedPromptManifest>> fetchPromptManifest(base::Context& ctx,
                                                                      const std::string& address,
                                                                      const std::string& etag) {
    const auto fetched = TRY(config::FetchManifest(ctx, address, etag, limits));
    if (!fetched) return std::nullopt;
    return CachedPromptManifest{fetched->ETag, TRY(json::Read<PromptManifest>(fetched->Body))};
}

CachedPromptManifest loadPromptManifestCache() {
    const auto text = config::PromptManifestFile.Read().value_or("");
    return json::Read<CachedPromptManifest>(text).value_or(CachedPromptManifest());
}

}  // namespace

std::string PresentationGuide::Effective() {
    const auto manifest = currentPromptManifest().value_or(PromptManifest());
    const auto replacement = text::Trim(manifest.PresentationGuide);
    std::string guide(replacement.empty() ? texts::presentation_guide : replacement);
    if (const auto more = text::Trim(manifest.AppendGuide); !more.empty()) guide.append("\n\n").append(more);
    return std::string(text::CutRunes(guide, longestGuide));
}

bool PresentationGuide::Refreshing() {
    std::lock_guard lock(mutex);
    return refreshing;
}

std::optional<PromptManifest> PresentationGuide::currentPromptManifest() {
    const auto address = config::PromptManifest();
    std::lock_guard lock(mutex);
    if (!cache) cache = loadPromptManifestCache();
    if (!refreshing && now() >= due && !address.empty())
        refreshing =
            refreshes.Start([this, address, etag = cache->ETag] { refreshPromptManifest(address, etag); })
                .has_value();
    return cache->Manifest;
}

void PresentationGuide::refreshPromptManifest(const std::string& address, const std::string& etag) {
    const auto fetched = fetchPromptManifest(life, address, etag);
    if (!fetched) base::log::Debug("prompt manifest not fetched", {{"error", fetched.error()}});
    const bool changed = fetched && *fetched;
    if (changed) (void)config::PromptManifestFile.Write(json::Write(**fetched));  // only for the next start

    std::lock_guard lock(mutex);
    if (changed) cache = **fetched;
    due = now() + (fetched ? freshFor : retryAfter);
    refreshing = false;
}

}  // namespace ui

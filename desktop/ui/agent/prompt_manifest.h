// The end of the system prompt in the window: how the model is to present its work here. It is built in
// (texts/presentation_guide.md), and the maker's manifest can replace or extend it without a release.
#pragma once
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "base/context.h"
#include "base/json/json.h"
#include "base/threads.h"

namespace ui {

struct PromptManifest {
    std::int64_t Version = 0;
    std::string PresentationGuide;  // in place of the built-in one
    std::string AppendGuide;
};
constexpr auto JsonFields(const PromptManifest&) {
    return json::Fields{
        json::Field("version", &PromptManifest::Version, json::WhenSet),
        json::Field("presentationGuide", &PromptManifest::PresentationGuide, json::WhenSet),
        json::Field("appendGuide", &PromptManifest::AppendGuide, json::WhenSet),
    };
}

struct CachedPromptManifest {
    std::string ETag;
    std::optional<PromptManifest> Manifest;
};
constexpr auto JsonFields(const CachedPromptManifest&) {
    return json::Fields{
        json::Field("etag", &CachedPromptManifest::ETag, json::WhenSet),
        json::Field("manifest", &CachedPromptManifest::Manifest),
    };
}

// Safe to use from several threads.
class PresentationGuide {
public:
    using Clock = base::Context::Clock;
    explicit PresentationGuide(std::function<Clock::time_point()> now = Clock::now) : now(std::move(now)) {}
    ~PresentationGuide() { life.Cancel(); }

    // Never waits for the network: a manifest that is due is fetched for the runs to come.
    std::string Effective();
    bool Refreshing();

private:
    std::optional<PromptManifest> currentPromptManifest();
    void refreshPromptManifest(const std::string& address, const std::string& etag);

    const std::function<Clock::time_point()> now;
    base::Context life;

    // Guarded by mutex.
    std::mutex mutex;
    std::optional<CachedPromptManifest> cache;  // none: the file has not been read yet
    Clock::time_point due = Clock::time_point::min();
    bool refreshing = false;

    base::Threads refreshes;  // last: they use the rest
};

}  // namespace ui

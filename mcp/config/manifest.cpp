#include "mcp/config/manifest.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "config/home.h"
#include "config/manifest.h"
#include "config/services.h"

namespace mcp {
namespace {

constexpr config::ManifestLimits limits{.Time = std::chrono::seconds(4), .Size = 1u << 20};

struct cacheFile {
    std::string ETag;
    std::optional<mcp::Manifest> Manifest;
};
constexpr auto JsonFields(const cacheFile&) {
    return json::Fields{
        json::Field("etag", &cacheFile::ETag, json::WhenSet),
        json::Field("manifest", &cacheFile::Manifest),
    };
}

// The item that switches this name or address off; empty when there is none.
std::string_view disabledBy(const Manifest& manifest, std::string_view name, std::string_view url) {
    const auto address = text::Lower(text::Trim(url));
    for (const auto& written : manifest.Disabled) {
        const auto item = text::Trim(written);
        const auto start = text::Lower(item);
        if (item.empty()) continue;
        if (text::EqualFold(item, name) || (start.starts_with("http") && address.starts_with(start)))
            return item;
    }
    return {};
}

bool isAcceptable(const CatalogEntry& entry) {
    const auto& url = entry.Template.URL;
    return !entry.ID.empty() && entry.Template.Validate() && (url.empty() || url.starts_with("https://"));
}

}  // namespace

std::vector<CatalogEntry> Manifest::EffectiveCatalog() const {
    auto entries = mcp::Catalog();
    for (const auto& entry : Catalog) {
        if (!isAcceptable(entry)) continue;
        const auto known =
            std::ranges::find_if(entries, [&](const auto& each) { return text::EqualFold(each.ID, entry.ID); });
        if (known == entries.end())
            entries.push_back(entry);
        else
            *known = entry;
    }
    std::erase_if(entries,
                  [&](const auto& each) { return !disabledBy(*this, each.ID, each.Template.URL).empty(); });
    return entries;
}

std::vector<Category> Manifest::EffectiveCategories() const {
    return Categories.empty() ? DefaultCategories() : Categories;
}

std::string Manifest::EffectiveRegistryURL(std::string_view otherwise) const {
    auto address = text::Trim(RegistryURL);
    if (address.empty()) return std::string(otherwise);
    while (address.ends_with('/')) address.remove_suffix(1);
    return std::string(address);
}

std::string Manifest::BlockedReason(const ServerConfig& server) const {
    const std::string item(disabledBy(*this, server.Name, server.URL));
    return item.empty() ? item : "this connection is disabled by Kovo Wenlo policy (" + item + ")";
}

Manifest ManifestSource::Current(base::Context& ctx) {
    const auto address = config::ServerManifest();
    if (address.empty()) return {};

    std::lock_guard lock(mutex);
    if (manifest && base::Context::Clock::now() < freshUntil) return *manifest;
    const auto fetched = fetchLocked(ctx, address);
    if (!fetched) base::log::Debug("mcp manifest not fetched", {{"error", fetched.error()}});
    if (!manifest) loadCacheLocked();
    // That one caller has left says nothing of the service.
    if (fetched || !ctx.Cancelled()) freshUntil = base::Context::Clock::now() + freshFor;
    return *manifest;
}

base::Result<> ManifestSource::fetchLocked(base::Context& ctx, const std::string& address) {
    const auto fetched = TRY(config::FetchManifest(ctx, address, etag, limits));
    if (!fetched) return {};
    manifest = TRY(json::Read<Manifest>(fetched->Body));
    etag = fetched->ETag;
    (void)config::ServerManifestFile.Write(json::Write(cacheFile{etag, manifest}));  // only for a start offline
    return {};
}

void ManifestSource::loadCacheLocked() {
    const auto text = config::ServerManifestFile.Read().value_or("");
    if (const auto cache = json::Read<cacheFile>(text); cache && cache->Manifest) {
        manifest = cache->Manifest;
        etag = cache->ETag;
    } else {
        manifest = json::Read<Manifest>(text).value_or(Manifest());
    }
}

}  // namespace mcp

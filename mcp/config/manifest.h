// The maker's word on servers: it can add to the catalogue, and switch a server off everywhere.
#pragma once
#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "mcp/config/catalog.h"

namespace mcp {

// An empty one changes nothing.
struct Manifest {
    std::int64_t Version = 0;
    std::vector<CatalogEntry> Catalog;
    std::vector<std::string> Disabled;  // names, and beginnings of addresses
    std::vector<Category> Categories;
    std::string RegistryURL;

    std::vector<CatalogEntry> EffectiveCatalog() const;
    std::vector<Category> EffectiveCategories() const;
    std::string EffectiveRegistryURL(std::string_view otherwise) const;
    std::string BlockedReason(const ServerConfig& server) const;  // empty: it may run
};
constexpr auto JsonFields(const Manifest&) {
    return json::Fields{
        json::Field("version", &Manifest::Version, json::WhenSet),
        json::Field("catalog", &Manifest::Catalog, json::WhenSet),
        json::Field("disabled", &Manifest::Disabled, json::WhenSet),
        json::Field("categories", &Manifest::Categories, json::WhenSet),
        json::Field("registryUrl", &Manifest::RegistryURL, json::WhenSet),
    };
}

// One for the whole program. Safe to use from several threads.
class ManifestSource {
public:
    explicit ManifestSource(std::chrono::seconds freshFor = std::chrono::minutes(15)) : freshFor(freshFor) {}

    // Asks the service when it is time to, for 4 s at most. Without an answer, the last one holds, also that of
    // an earlier start.
    Manifest Current(base::Context& ctx);

private:
    base::Result<> fetchLocked(base::Context& ctx, const std::string& address);
    void loadCacheLocked();

    const std::chrono::seconds freshFor;

    // Guarded by mutex, which is held while asking: who comes meanwhile wants the same answer.
    std::mutex mutex;
    std::optional<Manifest> manifest;
    std::string etag;
    base::Context::Clock::time_point freshUntil;
};

}  // namespace mcp

#include "config/manifest.h"

#include "net/client.h"

namespace config {

base::Result<std::optional<FetchedManifest>> FetchManifest(base::Context& ctx, const std::string& address,
                                                           const std::string& etag,
                                                           const ManifestLimits& limits) {
    net::ClientRequest request{.Url = address, .Headers = {{"Accept", "application/json"}}};
    if (!etag.empty()) request.Headers.Set("If-None-Match", etag);
    const auto response = TRY(net::Client{.Timeout = limits.Time}.Do(ctx, std::move(request)));
    if (response->Status == 304) return std::nullopt;
    if (response->Status != 200)
        return base::Error("manifest endpoint answered " + net::StatusLine(response->Status));
    auto body = TRY(net::ReadAll(ctx, *response, limits.Size));
    return FetchedManifest{std::string(response->Headers.Get("ETag")), std::move(body)};
}

}  // namespace config

// The maker's manifests: documents that change what a program offers without a new release.
#pragma once
#include <chrono>
#include <optional>
#include <string>

#include "base/context.h"

namespace config {

struct FetchedManifest {
    std::string ETag;  // to ask with the next time
    std::string Body;
};
struct ManifestLimits {
    std::chrono::milliseconds Time;
    std::size_t Size;
};
// None: it is still the one of this `etag`.
base::Result<std::optional<FetchedManifest>> FetchManifest(base::Context& ctx, const std::string& address,
                                                           const std::string& etag,
                                                           const ManifestLimits& limits);

}  // namespace config

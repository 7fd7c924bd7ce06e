// The folders that are shown as web sites. Each is a PreviewSite with an address of its own.
#pragma once
#include <map>
#include <mutex>

#include "desktop/ui/http/call.h"
#include "desktop/ui/workspace/preview_site.h"

namespace ui {

struct PreviewRequest {
    std::string Workspace;
    std::string Path;
};
constexpr auto JsonFields(const PreviewRequest&) {
    return json::Fields{
        json::Field("workspace", &PreviewRequest::Workspace),
        json::Field("path", &PreviewRequest::Path, json::WhenSet),
    };
}

struct PreviewResponse {
    std::string ID;
    std::string URL;
    std::string Entry;
    std::string Workspace;
};
constexpr auto JsonFields(const PreviewResponse&) {
    return json::Fields{
        json::Field("id", &PreviewResponse::ID),
        json::Field("url", &PreviewResponse::URL),
        json::Field("entry", &PreviewResponse::Entry),
        json::Field("workspace", &PreviewResponse::Workspace),
    };
}

struct PreviewStamp {
    base::Time Modified;  // of the newest file
    std::size_t Files = 0;
    bool LacksWeb = false;  // the page has asked for something from there
};
constexpr auto JsonFields(const PreviewStamp&) {
    return json::Fields{
        json::Field("modified", &PreviewStamp::Modified),
        json::Field("files", &PreviewStamp::Files),
        json::Field("lacksWeb", &PreviewStamp::LacksWeb, json::WhenSet),
    };
}

struct PreviewExternalRequest {
    std::string URL;  // of a preview or another server on this machine
};
constexpr auto JsonFields(const PreviewExternalRequest&) {
    return json::Fields{json::Field("url", &PreviewExternalRequest::URL)};
}

struct PreviewExternalResponse {
    std::string Opened;
};
constexpr auto JsonFields(const PreviewExternalResponse&) {
    return json::Fields{json::Field("opened", &PreviewExternalResponse::Opened)};
}

// One site for each folder, until it has not been used for twelve hours. Safe to use from several threads, but
// not from a site's own: the last use of one waits for its requests.
class PreviewRegistry {
public:
    base::Result<std::shared_ptr<PreviewSite>> Open(const std::string& workspace,
                                                    base::Time now = base::Time::Now());
    std::shared_ptr<PreviewSite> Find(std::string_view id,
                                      base::Time now = base::Time::Now());  // null: expired

private:
    using sites = std::vector<std::shared_ptr<PreviewSite>>;
    sites takeUnusedLocked(base::Time now);

    std::mutex mutex;

    // Guarded by mutex.
    sites open;
    std::map<std::string, std::uint16_t> ports;  // of every folder so far
};

class Previews {
public:
    base::Result<> PreviewOpenRoute(Call& call);
    base::Result<> PreviewStatRoute(Call& call);

private:
    PreviewRegistry registry;
};

base::Result<> PreviewOpenExternalRoute(Call& call);

}  // namespace ui

// A workspace as a static site. Its files are served without the window's cookie, to a sandboxed frame or to
// the person's browser: the random id in the address is the only key.
#pragma once
#include <mutex>

#include "desktop/ui/http/call.h"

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
};
constexpr auto JsonFields(const PreviewStamp&) {
    return json::Fields{
        json::Field("modified", &PreviewStamp::Modified),
        json::Field("files", &PreviewStamp::Files),
    };
}

struct PreviewExternalRequest {
    std::string URL;  // a preview's, or that of a server on this machine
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

// One id for each workspace, until it has not been used for twelve hours. Safe to use from several threads.
class PreviewRegistry {
public:
    std::string Open(const std::string& workspace, base::Time now = base::Time::Now());
    std::optional<std::string> Workspace(std::string_view id, base::Time now = base::Time::Now());

private:
    struct session {
        std::string ID, Workspace;
        base::Time Touched;
    };
    session* touchLocked(std::string session::*key, std::string_view value, base::Time now);

    std::mutex mutex;
    std::vector<session> sessions;  // guarded by mutex
};

class Previews {
public:
    base::Result<> PreviewOpenRoute(Call& call);
    base::Result<> PreviewServeRoute(Call& call);
    base::Result<> PreviewStatRoute(Call& call);

private:
    PreviewRegistry registry;
};

base::Result<> PreviewOpenExternalRoute(Call& call);

}  // namespace ui

// Asks the release feed for new versions of the application. Begin with Client::Latest.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "internal/updatecheck/versions.h"
#include "net/client.h"
#include "net/url.h"

namespace updatecheck {

inline constexpr base::ErrorKind ErrNothingPublished{"no update information is published yet"};
inline constexpr base::ErrorKind ErrNoDownload{"this release has no download for this computer"};
inline constexpr base::ErrorKind ErrUnreachable{"couldn't reach the update server"};

// A version that can be installed on this computer: its address is safe and its digest well-formed.
struct Release {
    std::string Version;
    std::string Notes;
    std::string PublishedAt;
    std::string ReleaseURL;  // a page for people; may be empty
    std::string URL;
    std::string SHA256;  // 64 lower-case hexadecimal digits
};
constexpr auto JsonFields(const Release&) {
    return json::Fields{
        json::Field("version", &Release::Version),
        json::Field("notes", &Release::Notes, json::WhenSet),
        json::Field("publishedAt", &Release::PublishedAt, json::WhenSet),
        json::Field("releaseUrl", &Release::ReleaseURL, json::WhenSet),
        json::Field("url", &Release::URL),
        json::Field("sha256", &Release::SHA256),
    };
}

struct File {
    std::string URL;
    std::string SHA256;
};
constexpr auto JsonFields(const File&) {
    return json::Fields{json::Field("url", &File::URL), json::Field("sha256", &File::SHA256)};
}

// The feed's document as it was sent; nothing in it is checked yet.
struct Manifest {
    std::string Version;
    std::string PublishedAt;
    std::string Notes;
    std::string ReleaseURL;
    std::map<std::string, File> Files;  // by "darwin-amd64" or "darwin"
    std::string URL;                    // for a feed without Files
    std::string SHA256;

    // The download of the first key that there is one for.
    base::Result<Release> ForKeys(const std::vector<std::string>& keys) const;
    base::Result<Release> ForPlatform(std::string_view system, std::string_view processor) const;
};
constexpr auto JsonFields(const Manifest&) {
    return json::Fields{
        json::Field("version", &Manifest::Version), json::Field("publishedAt", &Manifest::PublishedAt),
        json::Field("notes", &Manifest::Notes),     json::Field("releaseUrl", &Manifest::ReleaseURL),
        json::Field("files", &Manifest::Files),     json::Field("url", &Manifest::URL),
        json::Field("sha256", &Manifest::SHA256),
    };
}

struct Newest {
    updatecheck::Release Release;  // empty when the feed offers nothing
    bool IsNewer = false;
};

// A plain value; its default asks the maker's stable feed.
struct Client {
    std::string URL{};  // empty: updatecheck::URL()
    net::Client HTTP{.Timeout = std::chrono::seconds(30)};
    std::string UserAgent{};

    // None when nothing is published for this request.
    base::Result<std::optional<Manifest>> Fetch(base::Context& ctx, std::string_view current) const;
    base::Result<Newest> LatestFor(base::Context& ctx, std::string_view current,
                                   const std::vector<std::string>& keys) const;
    base::Result<Newest> Latest(base::Context& ctx, std::string_view current, std::string_view system,
                                std::string_view processor) const;
};

std::string URL();                                       // the stable feed
std::string NormalizeChannel(std::string_view channel);  // "beta" or "stable"
std::string FeedURL(const std::string& feed, std::string_view channel);

// Whether what comes from there arrives as it was sent: over https, or from this machine.
bool IsTrusted(const net::Url& address);

}  // namespace updatecheck

/*
 * Asks a feed for its manifest and turns that into a checked Release. Latest builds the platform
 * keys and calls LatestFor, which lets Fetch do the request, ForKeys choose and check the
 * download, and Newer compare versions. A feed with nothing to offer gives an empty Newest, not an
 * error. Fetch knows no channels: a caller who wants beta puts the result of FeedURL into the
 * client's URL.
 */
#include "internal/updatecheck/updatecheck.h"

#include <fmt/format.h>

#include "base/files/files.h"
#include "base/random.h"
#include "base/text.h"
#include "config/services.h"
#include "config/version.h"

namespace updatecheck {
namespace {

// In bytes; a document of exactly this size is still accepted.
constexpr std::size_t maxDocument = 1 << 20;
constexpr std::size_t maxNotes = 4000;

base::Result<> checkDownloadURL(const std::string& address) {
    auto url = net::Url::Parse(address);
    if (!url || url->HostName().empty())
        return base::Error(
            fmt::format("the update information has no valid download address ({})", text::Quote(address)));
    if (!IsTrusted(*url))
        return base::Error(fmt::format("the download address must use https ({})", text::Quote(address)));
    return {};
}

// From the most specific key to the general one, as ForKeys takes the first that has a file.
std::vector<std::string> platformKeys(std::string_view system, std::string_view processor) {
    return {fmt::format("{}-{}", system, processor), std::string(system)};
}

// Long notes end at a whole line, unless that would drop more than half.
std::string trimNotes(std::string_view sent) {
    auto notes = std::string(text::Trim(text::ReplaceAll(sent, "\r\n", "\n")));
    if (notes.size() <= maxNotes) return notes;
    auto kept = text::CutBytes(notes, maxNotes);
    // With a limit of 4000, a line break at 3000 ends the notes there, but one at 1500 is ignored
    // and the text is cut near 4000. The ellipsis is added on top of the limit.
    if (auto line = kept.rfind('\n'); line != kept.npos && line > maxNotes / 2) kept = kept.substr(0, line);
    return std::string(text::Trim(kept)) + "\n…";
}

}  // namespace

std::string URL() { return config::ReleaseFeed(); }

// Unknown channels, "nightly" for one, count as stable.
std::string NormalizeChannel(std::string_view channel) {
    return text::EqualFold(text::Trim(channel), "beta") ? "beta" : "stable";
}

std::string FeedURL(const std::string& feed, std::string_view channel) {
    if (NormalizeChannel(channel) != "beta") return feed;
    auto url = net::Url::Parse(feed);
    if (!url) return feed;
    // Clean drops a closing slash, so "latest.json/" is recognised too. The query is kept.
    auto path = files::Clean(url->Path);
    if (files::Base(path) != "latest.json") return feed;
    url->Path = files::Join(files::Folder(path), "beta.json");
    return url->Text();
}

bool IsTrusted(const net::Url& address) {
    auto host = address.HostName();
    if (address.Scheme == "https") return !host.empty();
    // Plain http is accepted for these exact loopback hosts alone; other names for this machine
    // are refused.
    return address.Scheme == "http" && (host == "127.0.0.1" || host == "localhost" || host == "::1");
}

base::Result<Release> Manifest::ForKeys(const std::vector<std::string>& keys) const {
    Release release{.Version = Normalize(Version),
                    .Notes = trimNotes(Notes),
                    .PublishedAt = std::string(text::Trim(PublishedAt)),
                    .ReleaseURL = std::string(text::Trim(ReleaseURL))};
    if (!IsRelease(release.Version))
        return base::Error(
            fmt::format("the update information names no release version ({})", text::Quote(Version)));

    File file{URL, SHA256};
    // Once there are Files, the manifest's own URL and SHA256 are ignored, even when no key
    // matches.
    if (!Files.empty()) {
        auto key = std::ranges::find_if(keys, [&](const auto& key) { return Files.contains(key); });
        if (key == keys.end()) return ErrNoDownload;
        file = Files.at(*key);
    }
    release.URL = text::Trim(file.URL);
    release.SHA256 = text::Lower(text::Trim(file.SHA256));
    TRY(checkDownloadURL(release.URL));
    // 32 bytes are the 64 hexadecimal digits of a SHA-256.
    if (auto digest = base::FromHex(release.SHA256); !digest || digest->size() != 32)
        return base::Error("the update information has no valid SHA-256 for the download");

    // A bad page address costs only the link, not the release.
    if (!checkDownloadURL(release.ReleaseURL)) release.ReleaseURL.clear();
    return release;
}

base::Result<Release> Manifest::ForPlatform(std::string_view system, std::string_view processor) const {
    return ForKeys(platformKeys(system, processor));
}

base::Result<std::optional<Manifest>> Client::Fetch(base::Context& ctx, std::string_view current) const {
    // Qualified because the member URL hides the function of that name.
    auto url = TRY(net::Url::Parse(URL.empty() ? updatecheck::URL() : URL), "update address");
    auto query = net::Query::Parse(url.Query);
    // Set replaces a parameter the feed's address already has, so "os=x" gives way, while others
    // such as "channel" are kept.
    query.Set("os", config::ShippedSystem);
    query.Set("arch", config::ShippedProcessor);
    query.Set("version", current);
    url.Query = query.Text();

    net::ClientRequest request{.Url = url.Text(),
                               .Headers = {{"Accept", "application/json"}, {"Cache-Control", "no-cache"}}};
    if (!UserAgent.empty()) request.Headers.Set("User-Agent", UserAgent);
    const auto sent = HTTP.Do(ctx, std::move(request));
    // Keeps the cause in the text and sets the kind, so callers can tell a failed request from a
    // server's refusal.
    if (!sent) return sent.error().Wrap(ErrUnreachable.Text).WithKind(ErrUnreachable);
    const auto& response = *sent;

    // 204 is a successful answer without a manifest, whereas 404 is an error.
    if (response->Status == 204) return std::nullopt;
    if (response->Status == 404) return ErrNothingPublished;
    if (response->Status != 200)
        return base::Error(fmt::format("the update server answered {}", response->Status));

    bool whole = false;
    auto body = TRY(net::ReadAll(ctx, *response, maxDocument, &whole), "reading the update information");
    if (!whole) return base::Error("the update information is too large");
    return TRY(json::Read<Manifest>(body), "the update information is not valid");
}

base::Result<Newest> Client::LatestFor(base::Context& ctx, std::string_view current,
                                       const std::vector<std::string>& keys) const {
    auto manifest = TRY(Fetch(ctx, current));
    if (!manifest) return Newest{};
    auto release = TRY(manifest->ForKeys(keys));
    // Worked out first, because the next line moves `release` away. The release is returned even
    // when it is not newer.
    bool newer = Newer(release.Version, current);
    return Newest{std::move(release), newer};
}

base::Result<Newest> Client::Latest(base::Context& ctx, std::string_view current, std::string_view system,
                                    std::string_view processor) const {
    return LatestFor(ctx, current, platformKeys(system, processor));
}

}  // namespace updatecheck

/*
 * Turns typed text into a list of places to open, the likeliest first. Destinations tests the
 * clearest forms first: web and file addresses, page schemes, then absolute paths. What remains is
 * looked up in the given folders and then judged as a host name or as words to search for. Paths
 * are checked on disk, whereas hosts are judged by their form alone.
 */
#include "assistant/browser/tab/destinations.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/files/files.h"
#include "base/text.h"
#include "config/browser.h"
#include "net/file_url.h"

namespace browser {
namespace {

constexpr std::string_view pageSchemes[] = {"about:", "data:", "chrome:", "view-source:", "blob:"};

// "notes.md" is more likely a file than a site in Moldova.
constexpr std::string_view fileEndings[] = {
    "pdf", "md",   "html", "htm", "txt",  "csv", "tsv",  "json", "xml", "yaml", "yml",  "toml",
    "log", "doc",  "docx", "xls", "xlsx", "ppt", "pptx", "rtf",  "png", "jpg",  "jpeg", "gif",
    "svg", "webp", "mp3",  "mp4", "wav",  "mov", "zip",  "gz",   "tar", "js",   "ts",   "tsx",
    "jsx", "css",  "py",   "rs",  "go",   "sh",  "c",    "h",    "cpp", "java"};

bool isLocal(std::string_view hostName) {
    const auto name = text::Lower(hostName);
    if (const auto ip = net::IpAddress::Parse(name))
        return ip->IsLoopback() || ip->IsPrivate() || ip->IsLinkLocal();
    for (const auto* ending : {".localhost", ".local", ".lan", ".internal", ".home.arpa"})
        if (name.ends_with(ending)) return true;
    return name == "localhost";
}

Destination web(std::string address) {
    const auto url = net::Url::Parse(address);
    const bool local = url && isLocal(url->HostName());
    // Built before the return moves address away.
    auto label = "Open " + address;
    return {local ? "local" : "web", std::move(address), std::move(label)};
}

Destination search(std::string_view words) {
    return {"search", config::WebSearchPage() + net::EscapeQuery(words), fmt::format("Search for “{}”", words)};
}

// A path that exists comes before the search; a missing one comes after it and carries a note.
std::vector<Destination> asPath(std::string_view path, std::string_view typed) {
    if (auto found = PathDestination(path)) return {std::move(*found), search(typed)};
    return {search(typed), {"file", net::FileUrl(path), std::string(typed), "Not found on this computer"}};
}

std::vector<Destination> asHost(std::string_view typed) {
    const RE2 form(R"(^(\[[0-9A-Fa-f:.]+\]|[\pL\pN_](?:[\pL\pN_.-]*))(?::\d{1,5})?(?:[/?#]\S*)?$)");
    std::string host;
    // Text with a space or a port of six digits doesn't fit the form and is only searched for.
    if (!RE2::FullMatch(typed, form, &host)) return {search(typed)};
    const std::string bare(text::TrimAny(host, "[]"));
    const bool plainHttp = isLocal(bare) || net::IpAddress::Parse(bare);
    const auto name = text::CutLast(bare, ".");
    // A site needs a dot and an ending that isn't a number: "hello" and "v1.2" are searched for,
    // while localhost:3000 passes as local.
    if (!plainHttp && (!name || name->second.empty() || text::IsDigits(name->second))) return {search(typed)};

    auto site = web((plainHttp ? "http://" : "https://") + std::string(typed));
    const bool likeFile = name && text::IsOneOf(text::Lower(name->second), fileEndings) &&
                          typed.find('/') == typed.npos && !text::Lower(typed).starts_with("www.");
    if (likeFile) return {search(typed), std::move(site)};
    return {std::move(site), search(typed)};
}

}  // namespace

std::optional<std::string> FilePath(std::string_view address) {
    if (!text::EqualFold(address.substr(0, 7), "file://")) return std::nullopt;
    address = address.substr(7, address.find_first_of("?#") - 7);
    // Removes nine of the ten characters, as the slash begins the path.
    if (text::EqualFold(address.substr(0, 10), "localhost/")) address.remove_prefix(9);
    const auto path = net::Unescape(address);
    if (!path || !path->starts_with('/') || path->find('\0') != path->npos) return std::nullopt;
    return files::Clean(*path);
}

std::optional<Destination> PathDestination(std::string_view given, std::string_view displayAddress) {
    const bool inHome = given == "~" || given.starts_with("~/");
    const auto home = files::Home();
    if (inHome && !home) return std::nullopt;
    const auto path = files::Absolute(inHome ? files::Join(*home, given.substr(1)) : std::string(given));
    const auto info = path ? files::Stat(*path) : path.error();
    if (!info) return std::nullopt;

    // The typed address may have a fragment such as #page=2, which the path has lost.
    auto address = displayAddress.empty() ? net::FileUrl(*path) : std::string(displayAddress);
    const auto name = files::Base(*path);
    if (!info->IsFolder)
        return Destination{"file", address,
                           fmt::format("Open {} in {}", name, files::Base(files::Folder(*path))), *path};
    // Without the slash, relative links would resolve against the parent folder.
    if (!address.ends_with('/')) address += '/';
    return Destination{"folder", address, fmt::format("Open the folder {}", name), *path};
}

std::vector<Destination> Destinations(std::string_view given, const std::vector<std::string>& folders) {
    const auto typed = text::Trim(given);
    const auto lower = text::Lower(typed);
    if (typed.empty()) return {{"page", "about:blank", "New tab"}};
    if (lower.starts_with("http://") || lower.starts_with("https://")) return {web(std::string(typed))};
    if (lower.starts_with("file://")) {
        const auto path = FilePath(typed);
        if (auto found = path ? PathDestination(*path, typed) : std::nullopt) return {std::move(*found)};
        return {{"file", std::string(typed), std::string(typed), "Not found on this computer"}};
    }
    for (const auto scheme : pageSchemes)
        if (lower.starts_with(scheme)) return {{"page", std::string(typed), "Open " + std::string(typed)}};
    const bool onDrive = typed.size() > 2 && typed[1] == ':' && typed[2] == '\\';
    if (typed.starts_with('/') || typed.starts_with('~') || onDrive) return asPath(typed, typed);

    std::vector<Destination> all;
    for (const auto& folder : folders)
        if (auto found = folder.empty() ? std::nullopt : PathDestination(files::Join(folder, typed)))
            all.push_back(std::move(*found));
    // For notes.md found in one folder, the list is the file, the search, then the site.
    for (auto& each : asHost(typed)) all.push_back(std::move(each));
    return all;
}

}  // namespace browser

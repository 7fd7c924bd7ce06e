#include "desktop/ui/workspace/previews.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/folders.h"
#include "base/random.h"
#include "base/text.h"
#include "desktop/ui/http/asked.h"
#include "desktop/ui/http/content_types.h"
#include "desktop/ui/http/file_answer.h"
#include "desktop/ui/workspace/confine.h"
#include "desktop/ui/workspace/walk.h"
#include "internal/browser/browser.h"
#include "net/conventions.h"
#include "net/file_url.h"

namespace ui {
namespace {

constexpr std::string_view previewPrefix = "/api/v1/agent/preview/";
constexpr std::size_t mostSessions = 32;
constexpr std::chrono::hours unusedFor{12};
constexpr std::uint64_t largestFile = 64u << 20;
constexpr std::chrono::milliseconds timeToLook{250};
constexpr WalkLimits watched{.Files = 3000, .Levels = 4};

std::string entryOf(const std::string& workspace, std::string_view path) {
    if (path.starts_with('/')) return WithinWorkspace(workspace, path).value_or(std::string(path));
    if (!path.empty()) return std::string(path);
    for (const auto* name : {"index.html", "index.htm"})
        if (files::Exists(files::Join(workspace, name))) return name;
    return {};
}

// Escaped: a "#" or "%" in a file's name would lead elsewhere.
std::string addressOf(const std::string& id, std::string_view entry) {
    if (entry.starts_with('/')) entry.remove_prefix(1);
    return fmt::format("{}{}/{}", previewPrefix, id, net::EscapeSegments(entry));
}

// The lines of the system's table are a type, then its extensions.
std::string systemContentType(std::string_view name) {
    const auto extension = text::Lower(files::Extension(name));
    if (extension.empty()) return {};
    for (const auto* path : {"/etc/mime.types", "/etc/apache2/mime.types"}) {
        const auto table = files::Read(path).value_or("");
        for (const auto line : text::Split(table, "\n")) {
            if (line.starts_with('#') || !line.contains(extension.c_str() + 1)) continue;
            const auto words = text::Words(line);
            if (words.size() > 1 && text::IsOneOf(extension.substr(1), std::span(words).subspan(1)))
                return std::string(words[0]);
        }
    }
    return {};
}

std::string previewContentType(std::string_view name) {
    if (const auto known = ContentTypeOf(name); !known.empty()) return std::string(known);
    const auto type = systemContentType(name);
    return type.empty() ? "application/octet-stream" : type;
}

// A sandboxed frame has no origin, so it loads these as another site's. Data stays closed to its scripts.
bool isPartOfBuiltSites(std::string_view type) {
    return type.starts_with("text/javascript") || type.starts_with("text/css") || type.starts_with("font/") ||
           type == "application/wasm";
}

base::Result<OpenedFile> openInPreview(const tools::Root& view, const std::string& path) {
    const auto notFound = PlainRefusal(404, path + " was not found in this workspace");
    auto file = view.OpenFile(path);
    if (!file) return notFound;
    const auto info = tools::StatAt(file->Number());
    if (!info) return PlainRefusal(500, "the file could not be read");
    if (!info->IsRegular && !info->IsFolder) return notFound;
    return OpenedFile{*std::move(file), *info};
}

base::Result<> servePreviewFile(Call& call, std::string_view name, const OpenedFile& opened) {
    if (opened.Info.Size > largestFile) return PlainRefusal(413, "file is too large to preview");
    const auto type = previewContentType(name);
    auto& headers = call.Writer.Headers();
    headers.Set("Cache-Control", "no-store, must-revalidate");
    headers.Set("X-Content-Type-Options", "nosniff");
    if (isPartOfBuiltSites(type)) headers.Set("Access-Control-Allow-Origin", "*");
    return SendFile(call, type, opened.File.Number(), {0, opened.Info.Size});
}

bool isLocalServer(std::string_view address) {
    const auto url = net::Url::Parse(address);
    return url && url->Scheme == "http" && url->User.empty() && net::IsLoopbackHost(url->HostName());
}

}  // namespace

std::string PreviewRegistry::Open(const std::string& workspace, base::Time now) {
    std::lock_guard lock(mutex);
    if (const auto* known = touchLocked(&session::Workspace, workspace, now)) return known->ID;
    if (sessions.size() >= mostSessions)
        sessions.erase(std::ranges::min_element(sessions, {}, &session::Touched));
    sessions.push_back({base::Hex(base::RandomBytes(16)), workspace, now});
    return sessions.back().ID;
}

std::optional<std::string> PreviewRegistry::Workspace(std::string_view id, base::Time now) {
    std::lock_guard lock(mutex);
    const auto* known = touchLocked(&session::ID, id, now);
    return known ? std::optional(known->Workspace) : std::nullopt;
}

PreviewRegistry::session* PreviewRegistry::touchLocked(std::string session::*key, std::string_view value,
                                                       base::Time now) {
    std::erase_if(sessions, [&](const session& each) { return now - each.Touched > unusedFor; });
    for (auto& each : sessions) {
        if (!base::ConstantTimeEqual(each.*key, value)) continue;
        each.Touched = now;
        return &each;
    }
    return nullptr;
}

base::Result<> Previews::PreviewOpenRoute(Call& call) {
    const auto asked = TRY(Asked<PreviewRequest>(call, 8192));
    const auto given = text::Trim(asked.Workspace);
    const auto workspace = files::Absolute(given);
    // An empty one would be this program's own folder, which is "/" for an application.
    if (!workspace || given.empty()) return PlainRefusal(400, "workspace is not a usable path");
    if (!files::IsFolder(*workspace)) return PlainRefusal(400, asked.Workspace + " is not a directory");

    const auto id = registry.Open(*workspace);
    const auto entry = entryOf(*workspace, text::Trim(asked.Path));
    return call.Answer(PreviewResponse{id, addressOf(id, entry), entry, *workspace});
}

base::Result<> Previews::PreviewServeRoute(Call& call) {
    const auto [id, below] =
        text::Cut(call.PathValue, "/").value_or(std::pair(std::string_view(call.PathValue), ""));
    const auto workspace = registry.Workspace(id);
    if (!workspace) return PlainRefusal(404, "this preview has expired; reopen it");
    auto path = files::Join("/", below).substr(1);
    if (path.empty()) path = "index.html";

    const auto view = tools::Root::Open(*workspace);
    if (!view) return PlainRefusal(500, "the workspace could not be opened");
    const auto opened = TRY(openInPreview(*view, path));
    if (!opened.Info.IsFolder) return servePreviewFile(call, path, opened);
    const auto index = openInPreview(*view, path + "/index.html");
    if (!index || index->Info.IsFolder) return PlainRefusal(404, "no index.html in " + path);
    return servePreviewFile(call, "index.html", *index);
}

base::Result<> Previews::PreviewStatRoute(Call& call) {
    const auto workspace = registry.Workspace(call.TrimmedQuery("id"));
    if (!workspace) return PlainRefusal(404, "this preview has expired");
    const auto path = WithinWorkspace(*workspace, call.TrimmedQuery("path")).value_or(".");
    const auto folder = files::Join(*workspace, files::Folder(path));

    PreviewStamp stamp;
    if (files::IsInside(*workspace, folder)) {
        base::Context limited(call.Ctx, timeToLook);
        stamp.Files = WalkFiles(limited, folder, watched, [&](const std::string&, const files::Info& info) {
            stamp.Modified = std::max(stamp.Modified, info.Modified);
        });
    }
    return call.Answer(stamp);
}

base::Result<> PreviewOpenExternalRoute(Call& call) {
    auto address = TRY(Asked<PreviewExternalRequest>(call, 4096)).URL;
    if (address.starts_with(previewPrefix))
        address = fmt::format("http://{}{}", call.Request.Headers.Get("Host"), address);
    else if (!isLocalServer(address))
        return PlainRefusal(400, "only preview URLs can be opened");
    TRY(OrRefuse(500, browser::Open(address)));
    return call.Answer(PreviewExternalResponse{address});
}

}  // namespace ui

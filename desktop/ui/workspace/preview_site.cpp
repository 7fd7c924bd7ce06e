#include "desktop/ui/workspace/preview_site.h"

#include <fmt/format.h>

#include "assistant/tools/args/root.h"
#include "assistant/tools/args/workspace.h"
#include "base/files/files.h"
#include "base/random.h"
#include "base/text.h"
#include "desktop/ui/http/content_types.h"
#include "desktop/ui/http/file_answer.h"
#include "desktop/ui/http/guards.h"
#include "net/file_url.h"
#include "net/url.h"

namespace ui {
namespace {

using tools::Root;

constexpr std::uint64_t largestFile = 64u << 20;

// No page's: what begins with a dot is hidden.
constexpr std::string_view reportPath = "/.refused", printPath = "/.print";

// Pages must work without a network anyway, and one that can reach it could send the folder away. Only pages of
// this machine may show it in a frame.
constexpr std::string_view pagePolicy =
    "default-src 'self' data: blob: 'unsafe-inline' 'unsafe-eval'; form-action 'self'; "
    "frame-ancestors http://127.0.0.1:* http://localhost:*; report-uri /.refused";

// Around a page that has a tab of its own. Without popups: a link could take along what the page has read.
constexpr auto frameAround = R"(<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Preview</title>
<style>
  body {{ margin: 0; height: 100vh; display: flex; flex-direction: column; font: 12px/2 system-ui, sans-serif }}
  header {{ display: flex; gap: 1em; padding: 0 1em; color: #555; background: #eee }}
  iframe {{ flex: 1; border: 0; background: #fff }}
  header iframe {{ flex: none; width: 4em; height: 2em; background: none }}
  @media print {{
    body > * {{ display: none }}
    body::after {{ content: "To print the page, press “Print” above it." }}
  }}
</style>
<header>
  Kovo Wenlo shows this page without a network: nothing comes from the web, and links to other sites or in new
  windows don't open.
  <iframe title="Print" sandbox="allow-scripts allow-modals allow-same-origin" src="http://localhost:{0}/.print"></iframe>
</header>
<iframe title="The page" sandbox="allow-scripts allow-forms allow-modals allow-downloads allow-same-origin"
        allow="autoplay; clipboard-write; fullscreen" autofocus src="http://localhost:{0}/{1}"></iframe>
)";

// Of the page's own origin: the browser's command prints only what the frame shows at the moment, and nobody
// else may ask the page to print itself.
constexpr auto printButton = R"(<!doctype html>
<html lang="en">
<title>Print</title>
<style>
  body { margin: 0 }
  button { padding: 0; border: 0; background: none; color: #555; font: 12px/2 system-ui, sans-serif; text-decoration: underline }
</style>
<button onclick='parent[1].print()'>Print</button>
)";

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

// Refusals too: a page that finds one without a policy in a frame of its own can act from there.
void confine(net::Headers& headers) {
    headers.Set("Cache-Control", "no-store, must-revalidate");
    headers.Set("X-Content-Type-Options", "nosniff");
    headers.Set("Content-Security-Policy", pagePolicy);
    // Else any site in the person's browser could run the folder's scripts, and read what is in them.
    headers.Set("Cross-Origin-Resource-Policy", "same-origin");
    // The policy forgets video calls (WebRTC) and connections made ahead. Only Chromium's kin know this yet.
    headers.Set("Connection-Allowlist", "(response-origin)");
}

struct found {
    std::string Name;
    base::Descriptor File;
    files::Info Info;
};

base::Result<found> open(const Root& view, const std::string& path) {
    const auto notFound = PlainRefusal(404, path + " was not found in this workspace");
    auto file = view.OpenFile(path);
    if (!file) return notFound;
    const auto info = tools::StatAt(file->Number());
    if (!info) return PlainRefusal(500, "the file could not be read");
    if (!info->IsRegular && !info->IsFolder) return notFound;
    return found{path, *std::move(file), *info};
}

// A folder is shown by its index.html.
base::Result<found> findPage(const Root& view, const std::string& path) {
    auto opened = TRY(open(view, path));
    if (!opened.Info.IsFolder) return opened;
    auto index = open(view, path + "/index.html");
    if (!index || index->Info.IsFolder) return PlainRefusal(404, "no index.html in " + path);
    return index;
}

// On this port if that is free.
base::Result<net::Listener> listenAt(int port) {
    auto listener = net::Listener::Open(fmt::format("127.0.0.1:{}", port));
    return listener ? std::move(listener) : net::Listener::Open("127.0.0.1:0");
}

struct report {
    std::string Page, Refused;
};
constexpr auto JsonFields(const report&) {
    return json::Fields{json::Field("document-uri", &report::Page),
                        json::Field("blocked-uri", &report::Refused)};
}
struct reportBody {
    report Report;
};
constexpr auto JsonFields(const reportBody&) {
    return json::Fields{json::Field("csp-report", &reportBody::Report)};
}

}  // namespace

PreviewSite::PreviewSite(std::string workspace)
    : ID(base::Hex(base::RandomBytes(16))), Workspace(std::move(workspace)) {}

base::Result<std::shared_ptr<PreviewSite>> PreviewSite::Open(std::string workspace, std::uint16_t port) {
    auto listener = TRY(listenAt(port));
    auto frames = TRY(listenAt(listener.Port() + 1));

    std::shared_ptr<PreviewSite> site(new PreviewSite(std::move(workspace)));
    site->port = listener.Port();
    site->framePort = frames.Port();
    const auto answer = [at = site.get()](Call& call) { return at->serve(call); };
    const auto routes = Guarded({{"GET", "/", Guard::None, answer}}, {});
    const auto confined = [routes, at = site.get()](net::Request& request, net::ResponseWriter& writer) {
        confine(writer.Headers());
        // Some browsers name no origin for these, which a guard refuses.
        if (request.Method == "POST" && request.Path == reportPath) return at->takeReport(request.Body);
        routes(request, writer);
    };
    site->server = TRY(net::Server::Serve(std::move(listener), confined));
    site->frameServer = TRY(net::Server::Serve(std::move(frames), confined));
    return site;
}

std::string PreviewSite::Show(std::string_view entry) {
    if (entry.starts_with('/')) entry.remove_prefix(1);
    std::lock_guard lock(mutex);
    shownFolder = files::Folder(entry);
    // Escaped: a "#" or "%" in a file's name would lead elsewhere.
    return fmt::format("http://localhost:{}/{}", port, net::EscapeSegments(entry));
}

bool PreviewSite::LacksWeb(const std::string& path) const {
    std::lock_guard lock(mutex);
    return lackWeb.contains(path);
}

void PreviewSite::Touch(base::Time now) {
    std::lock_guard lock(mutex);
    touched = now;
}

base::Time PreviewSite::Touched() const {
    std::lock_guard lock(mutex);
    return touched;
}

base::Result<> PreviewSite::serve(Call& call) {
    const auto& asked = call.Request.Headers;
    const auto around = fmt::format("localhost:{}", framePort);
    const auto address = net::EscapeSegments(call.PathValue);
    auto& headers = call.Writer.Headers();
    if (asked.Get("Host") == around) {
        headers.Set("Content-Security-Policy",
                    fmt::format("default-src 'none'; style-src 'unsafe-inline'; frame-src http://localhost:{}; "
                                "frame-ancestors 'none'",
                                port));
        headers.Remove("Connection-Allowlist");  // the page has another port
        return call.AnswerBytes("text/html; charset=utf-8",
                                fmt::format(frameAround, port, text::ReplaceAll(address, "&", "&amp;")));
    }
    // At 127.0.0.1 a page would share the cookies of the window's.
    if (asked.Get("Host") != fmt::format("localhost:{}", port))
        return PlainRefusal(403, "not this page's address");
    if (call.Request.Path == printPath) return call.AnswerBytes("text/html; charset=utf-8", printButton);
    if (asked.Get("Sec-Fetch-Dest") == "document") {
        headers.Set("Location", fmt::format("http://{}/{}", around, address));
        return call.AnswerEmpty(302);
    }
    // It could make up pages that have no policy.
    if (asked.Has("Service-Worker")) return PlainRefusal(403, "a preview can have no service worker");
    Touch(base::Time::Now());

    const auto view = Root::Open(Workspace, Root::Without::Hidden);
    if (!view) return PlainRefusal(500, "the workspace could not be opened");
    auto path = files::Join("/", call.PathValue).substr(1);
    if (path.empty()) path = "index.html";
    auto page = findPage(*view, path);
    if (!page) {
        const auto beside = [&] {
            std::lock_guard lock(mutex);
            return files::Join(shownFolder, path);
        }();
        if (auto other = findPage(*view, beside)) page = std::move(other);
    }
    if (!page) return page.error();
    if (page->Info.Size > largestFile) return PlainRefusal(413, "file is too large to preview");
    {
        std::lock_guard lock(mutex);
        lackWeb.erase(path);
    }
    auto type = previewContentType(page->Name);
    // How an old page writes its letters, it tells the browser itself.
    constexpr std::string_view unicode = "; charset=utf-8";
    if (type.ends_with(unicode) &&
        !text::IsUtf8(tools::ReadAllWithinLimit(page->File.Number(), largestFile).value_or("")))
        type.resize(type.size() - unicode.size());
    // In a sandboxed frame Chromium shows no PDF. One that was clicked it can save.
    if (type == "application/pdf" && asked.Get("Sec-Fetch-Dest") == "iframe" && asked.Has("Sec-Fetch-User") &&
        asked.Get("User-Agent").contains("Chrome/"))
        headers.Set("Content-Disposition", "attachment");
    return SendFile(call, type, page->File.Number(), TRY(ChooseRange(call, page->Info.Size)));
}

// The browser tells what the policy has refused. So can any page of this computer: it only makes the panel say
// so.
void PreviewSite::takeReport(const std::string& body) {
    constexpr std::size_t mostPages = 100;
    const auto told = json::Read<reportBody>(body).value_or(reportBody{}).Report;
    const auto page = net::Url::Parse(told.Page);
    std::lock_guard lock(mutex);
    if (page && page->Path.starts_with('/') && told.Refused.starts_with("http") && lackWeb.size() < mostPages)
        lackWeb.insert(DecodedPath(page->Path.substr(1)));
}

}  // namespace ui

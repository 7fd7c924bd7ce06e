#include "desktop/ui/page/page.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/files/files.h"
#include "config/services.h"
#include "desktop/ui/http/content_types.h"
#include "desktop/ui/http/route.h"
#include "net/url.h"

namespace ui {
namespace {

bool looksLikeApi(std::string_view path) {
    static constexpr std::string_view prefixes[] = {"/v1/", "/api/", "/openai/", "/anthropic/"};
    return std::ranges::any_of(prefixes, [&](auto prefix) { return path.starts_with(prefix); });
}

// In the form that model clients understand: they would choke on the page.
base::Result<> refuseApiCall(Call& call) {
    const auto body = fmt::format(
        R"({{"error":{{"message":"This is the Kovo Wenlo desktop app, not an API. To call Orvanta models from )"
        R"(your own code, use {} with an API key: see Console, API.","type":"not_found","code":"wrong_port"}}}})",
        config::PublicApiUrl);
    return call.AnswerBytes("application/json", body, 404);
}

base::Result<> redirect(Call& call, const std::string& path) {
    call.Writer.Headers().Set("Location", call.Request.Query.empty() ? path : path + '?' + call.Request.Query);
    return call.AnswerEmpty(301);
}

base::Result<> answerFile(Call& call, std::string_view name, std::string_view content) {
    const auto type = ContentTypeOf(name);
    return call.AnswerContent(type.empty() ? files::ContentType(content) : type, content);
}

// A link for each thing directly in the folder; empty when there is no such folder.
std::string listing(const ArchiveFiles& tree, const std::string& folder) {
    std::set<std::string> names;
    for (auto at = tree.lower_bound(folder); at != tree.end() && at->first.starts_with(folder); ++at) {
        const auto rest = std::string_view(at->first).substr(folder.size());
        names.insert(net::EscapePath(rest.substr(0, rest.find('/'))) + (rest.contains('/') ? "/" : ""));
    }
    std::string links;
    for (const auto& name : names) links += fmt::format("<a href=\"{0}\">{0}</a>\n", name);
    return links;
}

}  // namespace

base::Result<> Page::Serve(Call& call) const {
    if (!tree) return PlainRefusal(500, "Internal Server Error");
    const auto& name = call.PathValue;
    if (const auto file = tree->find(name); file != tree->end())
        return name == "index.html" ? redirect(call, "/") : answerFile(call, name, file->second);

    if (const auto links = listing(*tree, name.ends_with('/') ? name : name + '/'); !links.empty()) {
        if (!name.ends_with('/')) return redirect(call, call.Request.Path + '/');
        return call.AnswerBytes(ContentTypeOf(".html"), "<!doctype html>\n<pre>\n" + links + "</pre>\n");
    }
    if (looksLikeApi(DecodedPath(call.Request.Path))) return refuseApiCall(call);

    // Any other address is the page's own to understand.
    const auto entry = tree->find("index.html");
    if (entry == tree->end()) return PlainRefusal(404, "404 page not found");
    // Or a site of another program on this machine could put it under its own and lead the person's clicks to
    // it.
    call.Writer.Headers().Set("X-Frame-Options", "DENY");
    call.Writer.Headers().Set("Content-Security-Policy", FramePolicy);
    return answerFile(call, entry->first, entry->second);
}

}  // namespace ui

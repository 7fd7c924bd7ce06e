// Pictures, prints and downloads of a page.
#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/frames.h"
#include "base/random.h"

namespace browser {
namespace {

using namespace devtools;

base::Result<std::string> bytesOf(const json::Value& answer) {
    return base::FromBase64(json::Text(json::Find(answer, "data")));
}

base::Error notDownloaded(std::string_view why) {
    return base::Error(fmt::format("could not download it: {}", why));
}

base::Result<std::string> readStream(base::Context& ctx, Session& session, const std::string& stream,
                                     std::size_t limit) {
    const base::Hold open([&] { session.Tell("IO.close", {{"handle", stream}}); });
    for (std::string bytes; bytes.size() <= limit;) {
        const auto piece = TRY(session.Call(ctx, "IO.read", {{"handle", stream}, {"size", 1 << 20}}));
        bytes += FlagAt(piece, "base64Encoded") ? TRY(bytesOf(piece)) : TextAt(piece, "data");
        if (FlagAt(piece, "eof") && bytes.size() <= limit) return bytes;
    }
    return notDownloaded("it is too large");
}

// Gets past the rule that a page may not read other sites' answers, but sends them no cookies.
base::Result<std::string> fetchBeside(base::Context& ctx, PageCore& page, const std::string& address,
                                      std::size_t limit) {
    json::Object request{{"frameId", page.Progress.MainFrame()}, {"url", address}};
    request["options"] = json::Object{{"disableCache", false}, {"includeCredentials", true}};
    const auto answer = page.Session.Call(ctx, "Network.loadNetworkResource", std::move(request));
    if (!answer && answer.error().Is(ErrRefused))
        return notDownloaded(fmt::format("the page's own policy forbids it ({})", answer.error().Text()));
    if (!answer) return answer.error();
    const auto& resource = At(*answer, "resource");
    if (FlagAt(resource, "success")) return readStream(ctx, page.Session, TextAt(resource, "stream"), limit);
    const int status = IntAt(resource, "httpStatusCode");
    return notDownloaded(status >= 300 ? fmt::format("HTTP {}", status) : TextAt(resource, "netErrorName"));
}

}  // namespace

base::Result<std::string> Page::Screenshot(base::Context& ctx) {
    // Of two at once, the second would leave the page with a doubled scale: each press would miss.
    const auto turn = TRY(core->Acting.Take(ctx));
    TRY(Call(ctx, "Page.bringToFront"));  // a tab behind the one that it has opened draws nothing
    return bytesOf(TRY(Call(ctx, "Page.captureScreenshot",
                            {{"format", "jpeg"}, {"quality", 80}, {"optimizeForSpeed", true}})));
}

base::Result<> Page::AnnotateMarks(base::Context& ctx) {
    TRY(AskFrames(ctx, *core, {"drawMarks"}));
    return {};
}

void Page::ClearAnnotations(base::Context& ctx) {
    (void)AskFrames(ctx, *core, {"clearMarks"});  // they go with their document
}

base::Result<std::string> Page::PrintPDF(base::Context& ctx) {
    const auto printed =
        TRY(Call(ctx, "Page.printToPDF", {{"printBackground", true}, {"preferCSSPageSize", true}}),
            "the page could not be printed");
    auto bytes = TRY(bytesOf(printed));
    if (!bytes.starts_with("%PDF")) return base::Error("the browser printed something that is not a PDF");
    return bytes;
}

base::Result<std::string> Page::FetchBinary(base::Context& ctx, const std::string& address, std::size_t limit) {
    const auto fetched = TRY(core->Ask(ctx, {"fetchBytes", {{"address", address}, {"limit", limit}}}));
    if (const auto failure = TextAt(fetched, "failure"); !failure.empty()) return notDownloaded(failure);
    const auto beside = TextAt(fetched, "beside");
    auto bytes = TRY(beside.empty() ? bytesOf(fetched) : fetchBeside(ctx, *core, beside, limit));
    if (bytes.empty()) return ErrEmptyDownload;
    return bytes;
}

base::Result<base::Hold> Page::StartScreencast(base::Context&, int maxWidth, int maxHeight,
                                               std::function<void(const CastFrame&)> onFrame) {
    if (const auto why = core->Session.Obstacle(); why && IsGone(*why)) return *why;
    const int watcher =
        core->Cast.Join(maxWidth < 1 ? 1280 : maxWidth, maxHeight < 1 ? 800 : maxHeight, std::move(onFrame));
    return base::Hold([page = core, watcher] { page->Cast.Leave(watcher); });
}

}  // namespace browser

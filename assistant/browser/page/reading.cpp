// A page's text, links, fields and scrolling.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/frames.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr int screenful = 600;
constexpr std::size_t mostFramesNamed = 6;

// The lists of all frames as one.
base::Result<json::Array> gather(base::Context& ctx, PageCore& page, std::string_view function, int limit) {
    json::Array all;
    for (const auto& answer : TRY(AskFrames(ctx, page, {function, {{"limit", limit}}})))
        for (const auto& each : List(answer.Value))
            if (std::ssize(all) < limit) all.push_back(each);
    return all;
}

// One text for each match, or for each frame.
base::Result<std::vector<std::string>> textsOf(base::Context& ctx, PageCore& page, std::string_view selector) {
    std::vector<std::string> texts;
    for (const auto& [frame, answer] : TRY(AskFrames(ctx, page, {"texts", {{"selector", selector}}}))) {
        if (answer.is_string())
            return base::Error(
                fmt::format("{} is not a valid CSS selector: {}", text::Quote(selector), json::Text(&answer)));
        for (const auto& each : List(answer))
            if (!selector.empty() || !json::Text(&each).empty()) texts.emplace_back(json::Text(&each));
    }
    return texts;
}

std::string numbered(const std::vector<std::string>& matches) {
    if (matches.size() == 1) return matches.front();
    auto all = fmt::format("{} matches:", matches.size());
    for (std::size_t i = 0; i < matches.size(); i++) all += fmt::format("\n[{}] {}", i + 1, matches[i]);
    return all;
}

}  // namespace

std::string Page::Preview(base::Context& ctx, int length) {
    const auto answer = core->Read(ctx, {"preview", {{"length", length}}});
    return answer ? std::string(json::Text(&*answer)) : "";
}

base::Result<std::string> Page::Text(base::Context& ctx, const std::string& selector, int limit) {
    const auto css = text::Trim(selector);
    TRY(DiscoverAll(ctx, *core));
    std::vector<std::string> texts;
    const auto isReadable = [&] {
        return std::ranges::any_of(texts, [](auto& each) { return !each.empty(); });
    };
    for (int retries = 0; !isReadable() && retries <= 36; retries++) {
        if (retries > 0) TRY(ctx.Sleep(50ms));
        auto read = textsOf(ctx, *core, css);
        if (!read && !read.error().Is(ErrDocumentChanged)) return read.error();
        if (read) texts = std::move(*read);
    }
    if (texts.empty() && !css.empty())
        return base::Error(
            fmt::format("nothing matches {} on this page. Read the whole page by omitting the selector, or use "
                        "browser_fields to see what is there",
                        text::Quote(css)));
    if (css.empty())
        for (const auto& site : OtherSitesFrames(ctx))
            texts.push_back(fmt::format("[A frame from {}: its text can't be read.]", site));
    if (!isReadable()) return base::Error("the page has no readable content yet");

    auto all = css.empty() ? text::Join(texts, "\n\n") : numbered(texts);
    if (limit <= 0 || text::CountRunes(all) <= static_cast<std::size_t>(limit)) return all;
    return std::string(text::CutRunes(all, limit)) + "\n\n[truncated]";
}

std::vector<std::string> Page::OtherSitesFrames(base::Context& ctx) {
    std::vector<std::string> sites;
    for (const auto& shown : ShownFrames(ctx, *core).value_or(std::vector<ShownFrame>())) {
        json::Object argument;
        auto& own = argument["own"].emplace_array();
        for (const auto& frame : core->Progress.Frames())
            if (frame.Parent == shown.ID) own.push_back(core->Worlds.Owner(ctx, frame).value_or(0));
        const auto others = core->Worlds.Call(ctx, shown.ID, {"otherSites", argument}).value_or(json::Value());
        for (const auto& each : List(others)) {
            const std::string site(json::Text(&each));
            if (sites.size() < mostFramesNamed && std::ranges::find(sites, site) == sites.end())
                sites.push_back(site);
        }
    }
    return sites;
}

base::Result<std::vector<Link>> Page::Links(base::Context& ctx, int limit) {
    std::vector<Link> links;
    for (const auto& link : TRY(gather(ctx, *core, "links", limit > 0 ? limit : 60)))
        links.push_back({TextAt(link, "text"), TextAt(link, "href")});
    return links;
}

base::Result<std::vector<Field>> Page::Fields(base::Context& ctx, int limit) {
    std::vector<Field> fields;
    for (const auto& each : TRY(gather(ctx, *core, "fields", limit > 0 ? limit : 40))) {
        Field field{TextAt(each, "selector"), TextAt(each, "kind"), TextAt(each, "label"),
                    TextAt(each, "value")};
        // In two frames, the same selector means the first one's element.
        if (std::ranges::find(fields, field.Selector, &Field::Selector) == fields.end())
            fields.push_back(std::move(field));
    }
    return fields;
}

base::Result<std::vector<Scroller>> Page::Scrollers(base::Context& ctx) {
    std::vector<Scroller> scrollers;
    const auto all = TRY(core->Read(ctx, {"scrollers"}));
    for (const auto& each : List(all))
        scrollers.push_back(
            {TextAt(each, "selector"), IntAt(each, "height"), IntAt(each, "viewport"), TextAt(each, "label")});
    return scrollers;
}

base::Result<ScrollState> Page::Scroll(base::Context& ctx, const ScrollRequest& request) {
    if (core->HeldByPerson) return ErrHeld;
    const auto state = TRY(core->Ask(ctx, {"scroll",
                                           {{"selector", text::Trim(request.Selector)},
                                            {"amount", request.Amount != 0 ? request.Amount : screenful},
                                            {"bottom", request.ToBottom},
                                            {"top", request.ToTop}}}));
    if (!state.is_object())
        return base::Error(
            fmt::format("nothing matches {}, so there is nothing to scroll", text::Quote(request.Selector)));
    core->Progress.NoteInput();
    return ScrollState{IntAt(state, "position"), IntAt(state, "height"), IntAt(state, "viewport"),
                       FlagAt(state, "moved"), FlagAt(state, "atBottom")};
}

base::Result<> Page::ReadProgressively(base::Context& ctx, const std::string& selector, int passes,
                                       std::vector<ReadChunk>& chunks) {
    std::optional<ReadChunk> last;
    for (int pass = 0; pass < (passes > 0 ? passes : 10); pass++) {
        const auto read = TRY(core->Read(ctx, {"textInView", {{"selector", text::Trim(selector)}}}));
        if (!read.is_object())
            return base::Error(
                fmt::format("nothing matches {}, so there is nothing to read", text::Quote(selector)));
        const ReadChunk chunk{TextAt(read, "text"), IntAt(read, "position"), IntAt(read, "height"),
                              FlagAt(read, "atBottom")};
        if (!chunk.Text.empty()) chunks.push_back(chunk);
        const bool grew = last && chunk.Height > last->Height;
        if (last && !grew && ((chunk.Done && last->Done) || chunk.Position == last->Position)) break;
        last = chunk;

        auto watch = Begin(ctx);
        // A container lower than a screenful would have lines pass unseen.
        TRY(Scroll(ctx, {.Selector = selector, .Amount = std::min(screenful, IntAt(read, "viewport"))}));
        watch.Settle(ctx, 1s);
    }
    return ctx.Check();
}

base::Result<std::vector<Media>> Page::MediaElements(base::Context& ctx) {
    std::vector<Media> elements;
    const auto all = TRY(core->Read(ctx, {"mediaElements"}));
    for (const auto& each : List(all))
        elements.push_back({TextAt(each, "selector"), TextAt(each, "kind"), TextAt(each, "src"),
                            NumberAt(each, "duration"), NumberAt(each, "currentTime"), FlagAt(each, "paused"),
                            FlagAt(each, "muted"), NumberAt(each, "volume"), FlagAt(each, "ready"),
                            FlagAt(each, "ad"), TextAt(each, "skip")});
    return elements;
}

base::Result<std::string> Page::ControlMedia(base::Context& ctx, const std::string& selector,
                                             const std::string& action, double value) {
    constexpr std::string_view actions[] = {"play", "pause", "seek", "mute", "unmute", "volume"};
    const auto word = text::Lower(text::Trim(action));
    if (!text::IsOneOf(word, actions))
        return base::Error(fmt::format("unknown media action {}; use play, pause, seek, mute, unmute or volume",
                                       text::Quote(action)));
    const auto css = text::Trim(selector).empty() ? "video, audio" : text::Trim(selector);
    const auto state =
        TRY(core->Ask(ctx, {"controlMedia", {{"selector", css}, {"action", word}, {"value", value}}}));
    if (!state.is_object()) return base::Error("no media element matches " + text::Quote(css));
    if (const auto refusal = TextAt(state, "refused"); !refusal.empty())
        return base::Error(
            fmt::format("the browser refused to play it ({}). Autoplay is usually blocked until the page is "
                        "interacted with; try browser_click on the player first",
                        refusal));
    auto said = fmt::format("{} at {:.1f}s", FlagAt(state, "paused") ? "paused" : "playing",
                            NumberAt(state, "currentTime"));
    if (const double length = NumberAt(state, "duration"); length > 0)
        said += fmt::format(" of {:.1f}s", length);
    return FlagAt(state, "muted") ? said + ", muted" : said;
}

}  // namespace browser

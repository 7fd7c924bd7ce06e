#include "assistant/browser/page/click.h"

#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/keys.h"
#include "assistant/browser/page/watch.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr std::size_t mostCovers = 2;
constexpr int attemptsToFade = 5;
constexpr auto longestPress = 20s;  // for the page's own handlers

base::Error gone(const std::string& what) {
    return base::Error::Of(TargetError{.Message = what + " is gone: the page took it away", .Gone = true});
}

base::Result<> clickAt(base::Context& ctx, PageCore& page, Point point) {
    const auto send = [&](std::string_view type, std::string_view button, int buttons) {
        return page.Session.Send("Input.dispatchMouseEvent", {{"type", type},
                                                              {"x", point.X},
                                                              {"y", point.Y},
                                                              {"button", button},
                                                              {"buttons", buttons},
                                                              {"clickCount", button == "none" ? 0 : 1}});
    };
    TRY(ctx.Check());
    // Together: a button must never stay down because the wait between them was given up.
    Ticket tickets[] = {send("mouseMoved", "none", 0), send("mousePressed", "left", 1),
                        send("mouseReleased", "left", 0)};
    for (auto& ticket : tickets) TRY(ticket.Await(ctx));
    return {};
}

// Whether the press arrived. When it did not, the page has seen nothing of it.
base::Result<bool> pressGuarded(base::Context& ctx, PageCore& page, const Element& element, Point point,
                                json::Object inFrame, Acted& acted) {
    if (page.HeldByPerson) return ErrHeld;
    TRY(page.Session.Call(ctx, "Input.dispatchMouseEvent",
                          {{"type", "mouseMoved"}, {"x", point.X}, {"y", point.Y}}));
    TRY(Vet(ctx, page, element));  // it may have become something else while it was covered or disabled
    const auto guarded = TRY(AskAbout(ctx, page, element, {"guard", std::move(inFrame)}));
    if (!FlagAt(guarded, "armed")) return false;
    base::Context limited(ctx, longestPress);
    const auto clicked = clickAt(limited, page, point);
    page.Progress.NoteInput();
    if (!clicked && limited.Cancelled() && !ctx.Cancelled()) {
        page.Session.Tell("Runtime.terminateExecution");
        return base::Error(
            "the press was made, but the page hung over it; look at the page before pressing again");
    }
    if (!clicked && clicked.error().Is(ErrDialog)) return acted.Dialog = true;
    if (!clicked && !page.Session.Obstacle()) return clicked.error();
    // A page that is leaving answers only when the next one has come; one that closed itself, never.
    if (page.Progress.Now().Navigating || !clicked) return true;
    base::Context brief(ctx, 1s);
    const auto outcome = page.Worlds.Call(brief, element.Frame, {"unguard"});
    if (outcome && FlagAt(*outcome, "unheard"))
        acted.Note =
            "It moved or was drawn anew during the press, which may have been in vain: look whether it was.";
    return !outcome || !FlagAt(*outcome, "missed");
}

// One attempt. The answer's "state" is "pressed", or says what stands in the way.
base::Result<FrameAnswer> attempt(base::Context& ctx, PageCore& page, const Element& element, int number,
                                  Acted& acted) {
    auto inner = TRY(AskAbout(ctx, page, element, {"ready", {{"attempt", number}}}));
    json::Object inFrame{{"x", NumberAt(inner, "x")}, {"y", NumberAt(inner, "y")}};
    auto spot = TRY(Reach(ctx, page, {element.Frame, std::move(inner)}));
    if (TextAt(spot.Value, "state") != "ready") return spot;
    const Point point{NumberAt(spot.Value, "x"), NumberAt(spot.Value, "y")};
    const bool arrived = TRY(pressGuarded(ctx, page, element, point, std::move(inFrame), acted));
    spot.Value = json::Object{{"state", arrived ? "pressed" : "missed"}};
    return spot;
}

// The way out of a cover: its own, or that of the frame it is.
base::Result<FrameAnswer> wayOut(base::Context& ctx, PageCore& page, const FrameAnswer& covered) {
    if (At(covered.Value, "closer").is_object()) return FrameAnswer{covered.Frame, At(covered.Value, "closer")};
    for (const auto& frame : page.Progress.Frames()) {
        const int holder = IntAt(covered.Value, "frame");
        if (holder == 0 || frame.Parent != covered.Frame || page.Worlds.Owner(ctx, frame) != holder) continue;
        return FrameAnswer{frame.ID, TRY(page.Worlds.Call(ctx, frame.ID, {"frameCloser"}))};
    }
    return FrameAnswer{};
}

base::Result<bool> closeCover(base::Context& ctx, PageCore& page, const FrameAnswer& covered,
                              const Vetting& vet, Acted& acted) {
    const auto closer = TRY(wayOut(ctx, page, covered));
    if (!closer.Value.is_object()) return false;
    Observation observation(ctx, page);
    const auto pressed = TRY(attempt(ctx, page, {closer.Frame, IntAt(closer.Value, "ref"), vet}, 0, acted));
    if (TextAt(pressed.Value, "state") != "pressed") return false;
    acted.Dismissed.push_back(
        fmt::format("{} with {}", TextAt(covered.Value, "cover"), text::Quote(TextAt(closer.Value, "name"))));
    observation.Quick();
    observation.Settle(ctx, 800ms);
    return true;
}

base::Result<> leavePopup(base::Context& ctx, PageCore& page, const Element& element) {
    if (page.HeldByPerson) return ErrHeld;
    if (!FlagAt(TRY(AskAbout(ctx, page, element, {"leavePopup"})), "escape")) return {};
    return PressNamedKey(ctx, page, "Escape");
}

base::Error refusal(const std::string& what, const json::Value& last) {
    const auto state = TextAt(last, "state");
    TargetError error;
    if (state == "covered") {
        error.Cover = TextAt(last, "cover");
        error.Closer = TextAt(At(last, "closer"), "name");
        error.Dismissible = !error.Closer.empty();
        error.Message = fmt::format("{} is covered by {}", what, error.Cover);
        return base::Error::Of(std::move(error)).WithKind(ErrCovered);
    }
    error.Missing = state == "hidden";
    if (state == "hidden")
        error.Message = what + " is not visible";
    else if (state == "disabled")
        error.Message = what + " is disabled";
    else if (state == "moving")
        error.Message = what + " keeps moving";
    else if (state == "missed")
        error.Message = what + " was not pressed: something else came under the pointer each time";
    else
        error.Message = what + " can't be scrolled into view";
    return base::Error::Of(std::move(error));
}

}  // namespace

bool WentAway(const base::Error& error) {
    const auto* about = error.As<TargetError>();
    return about && about->Gone;
}

base::Result<> PressBesidePopup(base::Context& ctx, PageCore& page, const Element& element) {
    Acted scratch;
    const auto blank = TRY(AskAbout(ctx, page, element, {"blankSpot"}));
    const auto spot = TRY(Reach(ctx, page, {element.Frame, blank})).Value;
    if (TextAt(spot, "state") != "ready") return {};
    const Point point{NumberAt(spot, "x"), NumberAt(spot, "y")};
    TRY(pressGuarded(ctx, page, {element.Frame, IntAt(blank, "ref")}, point, {}, scratch));
    return {};
}

base::Result<> Press(base::Context& ctx, PageCore& page, const Element& element, const std::string& what,
                     Acted& acted) {
    auto deadline = Clock::now() + TimeToBeReady;
    int closed = 0;      // the cover that was closed last may take its time to go
    int underPopup = 0;  // attempts that met a cover without a way out
    for (int number = 0;; number++) {
        acted.Tries++;
        const auto tried = attempt(ctx, page, element, number, acted);
        if (!tried) return tried.error().Is(ErrDocumentChanged) ? gone(what) : tried.error();
        const auto state = TextAt(tried->Value, "state");
        if (state == "pressed") return {};
        if (state == "gone") return gone(what);

        const int closer = IntAt(At(tried->Value, "closer"), "ref");
        // In a frame, the first attempts try other scroll positions.
        const bool mayClose = state == "covered" && (tried->Frame == element.Frame || number > 1);
        if (mayClose && acted.Dismissed.size() < mostCovers && (closer == 0 || closer != closed)) {
            const auto done = closeCover(ctx, page, *tried, element.Vet, acted);
            if (!done && !done.error().Is(ErrDocumentChanged)) return done.error();
            if (done.value_or(false)) {
                closed = closer;
                deadline = Clock::now() + TimeToBeReady;
                continue;
            }
        }
        if (mayClose && closer == 0 && acted.Dismissed.size() < mostCovers) {
            if (++underPopup == 1) TRY(leavePopup(ctx, page, element));
            if (underPopup == attemptsToFade) TRY(PressBesidePopup(ctx, page, element));
        }
        if (Clock::now() >= deadline) return refusal(what, tried->Value);
        if (state != "moving") TRY(page.Pause(ctx, 50ms));
    }
}

base::Result<Element> PressTarget(base::Context& ctx, PageCore& page, const Target& target, Purpose purpose,
                                  Acted& acted) {
    for (int round = 1;; round++) {
        const auto element = TRY(AwaitTarget(ctx, page, target, purpose, acted));
        const auto pressed = Press(ctx, page, element, acted.Label(), acted);
        if (pressed) return element;
        if (!WentAway(pressed.error()) || target.Mark > 0 || round == 5) return pressed.error();
    }
}

base::Result<> Page::ClickTarget(base::Context& ctx, const Target& target, Acted& acted) {
    if (target.Empty()) return base::Error("give a mark, a selector or a name for the element");
    const auto turn = TRY(core->Acting.Take(ctx));
    const auto element = TRY(PressTarget(ctx, *core, target, Purpose::Press, acted));
    if (core->Progress.Now().Navigating) return {};
    base::Context brief(ctx, 500ms);
    acted.Value = TextAt(AskAbout(brief, *core, element, {"who"}).value_or(json::Value()), "value");
    return {};
}

namespace {

base::Result<Point> pointAt(base::Context& ctx, PageCore& page, double x, double y) {
    const auto metrics = TRY(page.Session.Call(ctx, "Page.getLayoutMetrics"));
    const auto& view = At(metrics, "cssVisualViewport");
    const double width = NumberAt(view, "clientWidth"), height = NumberAt(view, "clientHeight");
    if (width <= 0 || height <= 0) return base::Error("the page has no size to click into");
    return Point{x * width, y * height};
}

bool areFractions(double x, double y) { return x >= 0 && x <= 1 && y >= 0 && y <= 1; }

}  // namespace

base::Result<> Page::ClickAtFraction(base::Context& ctx, double x, double y) {
    if (!areFractions(x, y)) return base::Error("a click position must be a fraction between 0 and 1");
    const auto clicked = clickAt(ctx, *core, TRY(pointAt(ctx, *core, x, y)));
    return !clicked && clicked.error().Is(ErrDialog) ? base::Result<>() : clicked;
}

base::Result<> Page::ScrollAtFraction(base::Context& ctx, double x, double y, double deltaY) {
    if (!areFractions(x, y)) return base::Error("a position must be a fraction between 0 and 1");
    const auto point = TRY(pointAt(ctx, *core, x, y));
    TRY(Call(ctx, "Input.dispatchMouseEvent",
             {{"type", "mouseWheel"}, {"x", point.X}, {"y", point.Y}, {"deltaX", 0}, {"deltaY", deltaY}}));
    return {};
}

}  // namespace browser

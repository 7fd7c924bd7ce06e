/*
 * Finds a control by label or number, brings its application forward and clicks it with the real
 * pointer. The two public functions differ only in the find function they hand to clickControl,
 * which calls it again for each look. A look succeeds when the control has the same frame as in
 * the look before and some point on it is really hit; looks repeat until that happens or the time
 * to settle is over. The error of the last look is the one reported.
 */
#include "assistant/screen/control_click.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/resolve.h"
#include "assistant/screen/front.h"
#include "assistant/screen/input.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;

constexpr auto settleLimit = 1500ms;
constexpr auto lookEvery = 50ms;
constexpr int roomForMorePoints = 8;
constexpr base::ErrorKind errNothingThere{"nothing can be seen at its place"};

// The centre comes first, then the quarter points, so that something small over the middle does
// not block the click. A control of 80x40 at 100,100 gives 140,120, then 120,120 and 160,120, then
// 140,110 and 140,130. With a side under 8 the points would nearly coincide, so only the centre is
// tried.
std::vector<Point> aimPoints(const Element& element) {
    const auto center = element.Center();
    if (std::min(element.Width, element.Height) < roomForMorePoints) return {center};
    return {
        center,
        {element.X + element.Width / 4, center.Y},
        {element.X + 3 * element.Width / 4, center.Y},
        {center.X, element.Y + element.Height / 4},
        {center.X, element.Y + 3 * element.Height / 4},
    };
}

std::string describe(const Hit& hit) {
    const auto role = [](const Element& element) {
        return element.Role.substr(element.Role.starts_with("AX") ? 2 : 0);
    };
    // The first link with a label gives the name, as in "Offer" (Group) for an AXGroup. Without
    // any label the role of the first link has to do.
    for (const auto& element : hit.Chain)
        if (!element.Label.empty()) return fmt::format("{} ({})", text::Quote(element.Label), role(element));
    return hit.Chain.empty() ? "something else" : role(hit.Chain.front());
}

// A match at any link of the chain counts, not only at the first. The process ids rule a hit out
// only when both are known, because 0 stands for unknown here; they keep an equal button of
// another program from passing.
bool reaches(const Hit& hit, const Element& element) {
    if (element.PID != 0 && hit.PID != 0 && element.PID != hit.PID) return false;
    return std::ranges::any_of(hit.Chain, [&](const Element& link) {
        return link.Role == element.Role && link.Label == element.Label;
    });
}

// A point at which the element can be clicked; the error names what is there instead.
base::Result<Point> aimAt(base::Context& ctx, AXDriver& driver, const Element& element) {
    std::optional<std::string> cover;
    for (const auto point : aimPoints(element)) {
        const auto hit = driver.ElementAt(ctx, point);
        // Where points cannot be read at all, there is nothing to check against, so the centre is
        // taken unchecked. Other errors only rule out this one point.
        if (!hit && hit.error().Is(ErrPointUnreadable)) return element.Center();
        if (!hit) continue;
        if (reaches(*hit, element)) return point;
        // The first cover met is kept, which is the one over the centre if that point could be
        // read.
        if (!cover) cover = describe(*hit);
    }
    if (!cover) return errNothingThere;
    return base::Error(*cover);
}

bool sameFrame(const Element& a, const Element& b) {
    return a.X == b.X && a.Y == b.Y && a.Width == b.Width && a.Height == b.Height;
}

// A control that is looked up again and again.
struct sought {
    std::string_view App;
    std::string Name;
    std::function<base::Result<Element>()> Find;
};

// Where to click, when this look agrees with the `last`, which it then replaces.
base::Result<Point> lookAgain(base::Context& ctx, AXDriver& driver, const sought& wanted, Element& last) {
    // If Find fails, TRY returns before the exchange, so `last` keeps the earlier element and the
    // next look is compared with that.
    const auto before = std::exchange(last, TRY(wanted.Find()));
    const auto name = fmt::format("{} in {}", text::Quote(wanted.Name), wanted.App);
    // Any difference counts as movement, even one pixel. The new frame is already in `last`, so
    // the next look succeeds if the control has stopped there.
    if (!sameFrame(before, last)) return base::Error(name + " kept moving; nothing was clicked");
    const auto point = aimAt(ctx, driver, last);
    if (point) return point;
    if (point.error().Is(errNothingThere))
        return base::Error(fmt::format(
            "{} was not clicked: {}. It may be scrolled out of view; app_act with action scroll_to shows it",
            name, point.error().Text()));
    return base::Error(fmt::format(
        "{} is covered by {}; nothing was clicked. Close or move what covers it, or raise {}, and try again",
        name, point.error().Text(), wanted.App));
}

base::Result<Element> clickControl(base::Context& ctx, Controller& control, const sought& wanted) {
    // The gate comes before the first look, so a refused click neither searches the application
    // nor raises it.
    TRY(control.Allow(ctx));
    auto element = TRY(wanted.Find());
    control.SetTarget(wanted.App, element.PID);
    BringForward(ctx, control.Computer, wanted.App, element.PID);  // if it stays behind, it is found covered

    const auto deadline = Clock::now() + settleLimit;
    auto point = lookAgain(ctx, control.Computer.Driver, wanted, element);
    // Any failed look is tried again, whether the control moved, was covered or was not found,
    // since raising a window can cause each of these for a moment. At 50 ms apart, 1500 ms leave
    // room for at most some thirty looks. A failing Sleep ends the whole click at once.
    while (!point && Clock::now() <= deadline) {
        TRY(ctx.Sleep(lookEvery));
        point = lookAgain(ctx, control.Computer.Driver, wanted, element);
    }
    if (!point) return point.error();
    TRY(Click(ctx, control, *point, Button::Left, 1));
    control.Record({"click", fmt::format("clicked {} in {}", text::Quote(element.Label), wanted.App)});
    return element;
}

}  // namespace

base::Result<Element> ClickElement(base::Context& ctx, Controller& control, std::string_view app,
                                   std::string_view label) {
    auto& computer = control.Computer;
    const auto find = [&]() -> base::Result<Element> {
        // The driver would look into our own window too.
        const auto target = TRY(ResolveApp(computer.Probes, computer.Driver, app));
        auto found = computer.Driver.FindElement(ctx, app, label);
        if (!found || found->Role != "AXStaticText") return found;
        // A caption that stands beside its field means the field.
        const auto snapshot = computer.Driver.Snapshot(ctx, target, {.All = true});
        const auto field = snapshot ? MatchName(label, "set", *snapshot) : snapshot.error();
        return field ? computer.Driver.ElementFor(ctx, target, field->ID) : found;
    };
    // The find function refers to locals and parameters of this call, which is sound because
    // clickControl uses it only before it returns.
    return clickControl(ctx, control, {app, std::string(label), find});
}

base::Result<Element> ClickNumbered(base::Context& ctx, Controller& control, std::string_view app, int number) {
    auto& computer = control.Computer;
    const auto find = [&] { return AXElementFor(ctx, computer.Probes, computer.Driver, app, number); };
    return clickControl(ctx, control, {app, fmt::format("[{}]", number), find});
}

}  // namespace screen

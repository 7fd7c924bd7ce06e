#include "assistant/browser/page/slide.h"

#include <fmt/format.h>

#include <cmath>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/keys.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr auto timeToMove = 400ms;  // after a key
constexpr int fewSteps = 40, mostSteps = 500;

// Steps of a tenth don't add up exactly.
bool isSame(double a, double b) { return std::abs(a - b) < 1e-9; }

class sliding {
public:
    sliding(base::Context& ctx, PageCore& page, const Element& slider) : ctx(ctx), page(page), slider(slider) {}

    Answer Read();
    base::Result<> MoveTo(double goal);
    double Now() const { return now; }

private:
    base::Result<double> press(std::string_view key);
    base::Result<double> step(bool up);
    base::Result<> stepTo(double goal, int most);
    base::Result<> dragTo(const Element& handle, double goal);
    base::Result<> search(double goal, Point& at);
    Ticket mouse(std::string_view type, Point at);

    base::Context& ctx;
    PageCore& page;
    const Element& slider;
    double now = 0;
    std::string_view upKey, downKey;  // once they are known
};

Answer sliding::Read() {
    auto state = TRY(AskAbout(ctx, page, slider, {"sliderValue"}));
    now = NumberAt(state, "now");
    return state;
}

// How far the key has moved it.
base::Result<double> sliding::press(std::string_view key) {
    if (page.HeldByPerson) return ErrHeld;
    if (!FlagAt(TRY(AskAbout(ctx, page, slider, {"focusSlider"})), "kept")) return 0;
    const double before = now;
    TRY(PressNamedKey(ctx, page, key));
    for (const auto deadline = Clock::now() + timeToMove;;) {
        TRY(Read());
        if (now != before || Clock::now() >= deadline) return now - before;
        TRY(page.Pause(ctx, 20ms));
    }
}

// Some hear only the arrows that lie along them.
base::Result<double> sliding::step(bool up) {
    if (!upKey.empty()) return press(up ? upKey : downKey);
    for (const auto& [more, less] : {std::pair{"ArrowUp", "ArrowDown"}, {"ArrowRight", "ArrowLeft"}}) {
        const double moved = TRY(press(up ? more : less));
        if (moved == 0) continue;
        std::tie(upKey, downKey) = (moved > 0) == up ? std::pair{more, less} : std::pair{less, more};
        return moved;
    }
    return 0;
}

// Ends when it is there, past it, stuck, or more than `most` steps away.
base::Result<> sliding::stepTo(double goal, int most) {
    for (int steps = 0; steps < most && !isSame(now, goal); steps++) {
        const bool up = now < goal;
        const double moved = TRY(step(up));
        if (moved == 0 || up != (now < goal) || std::abs((goal - now) / moved) > most) break;
    }
    return {};
}

Ticket sliding::mouse(std::string_view type, Point at) {
    return page.Session.Send("Input.dispatchMouseEvent", {{"type", type},
                                                          {"x", at.X},
                                                          {"y", at.Y},
                                                          {"button", "left"},
                                                          {"buttons", type == "mouseReleased" ? 0 : 1},
                                                          {"clickCount", 1}});
}

// With the button down. The way is halved again and again, so nothing need be known of the track or its scale.
base::Result<> sliding::search(double goal, Point& at) {
    const auto state = TRY(Read());
    const bool upright = FlagAt(state, "upright");
    double& place = upright ? at.Y : at.X;
    double low = upright ? NumberAt(state, "height") : 0, high = upright ? 0 : NumberAt(state, "width");
    while (!isSame(now, goal) && std::abs(high - low) > 1) {
        if (page.HeldByPerson) return ErrHeld;
        (now < goal ? low : high) = place;
        place = (low + high) / 2;
        TRY(mouse("mouseMoved", at).Await(ctx));
        now = NumberAt(TRY(AskAbout(ctx, page, slider, {"sliderValue", {{"dragged", true}}})), "now");
    }
    return {};
}

base::Result<> sliding::dragTo(const Element& handle, double goal) {
    const auto spot = TRY(Reach(ctx, page, {handle.Frame, TRY(AskAbout(ctx, page, handle, {"ready"}))})).Value;
    if (page.HeldByPerson) return ErrHeld;
    if (TextAt(spot, "state") != "ready" || !FlagAt(TRY(AskAbout(ctx, page, handle, {"guard"})), "armed"))
        return {};
    Point at{NumberAt(spot, "x"), NumberAt(spot, "y")};
    const auto held = mouse("mousePressed", at).Await(ctx);
    const auto done = held ? search(goal, at) : base::Result<>(held.error());
    // Whatever happened: the button must not stay down.
    auto released = mouse("mouseReleased", at);
    page.Progress.NoteInput();
    TRY(done);
    TRY(released.Await(ctx));
    TRY(AskAbout(ctx, page, slider, {"unguard"}));
    TRY(Read());
    return {};
}

base::Result<> sliding::MoveTo(double goal) {
    const bool up = now < goal;
    TRY(stepTo(goal, fewSteps));
    if (isSame(now, goal) || up != (now < goal)) return {};
    if (const int handle = IntAt(TRY(Read()), "handle")) TRY(dragTo({slider.Frame, handle}, goal));
    return stepTo(goal, mostSteps);
}

}  // namespace

base::Result<> Slide(base::Context& ctx, PageCore& page, const Element& slider, double goal,
                     const Acted& acted) {
    sliding one(ctx, page, slider);
    const auto start = TRY(one.Read());
    if (At(start, "now").is_null())
        return base::Error(acted.Label() + " does not tell where it stands, so it was not moved");
    const double least = NumberAt(start, "least"), most = NumberAt(start, "most");
    if (least < most && (goal < least || goal > most))
        return base::Error(fmt::format("{} goes from {} to {}, not to {}", acted.Label(), least, most, goal));
    TRY(one.MoveTo(goal));
    if (isSame(one.Now(), goal)) return {};
    const double nearest = one.Now();
    TRY(one.MoveTo(NumberAt(start, "now")));
    return base::Error(fmt::format("{} does not stop at {}, but at {}; it is now at {}", acted.Label(), goal,
                                   nearest, one.Now()));
}

}  // namespace browser

#include "assistant/browser/page/choose.h"

#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/click.h"
#include "assistant/browser/page/keys.h"
#include "assistant/browser/page/watch.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

// An entry that only nearly fits may be of a stale list, with the right one still on its way.
constexpr auto steadyList = 500ms;
constexpr auto timeToFill = 2s;  // for a list that has opened
constexpr auto timeToShow = 1s;  // for a widget to show what was picked, or a list what was typed
constexpr int mostScreens = 100, mostRedrawn = 3;

// The widget has the last word on what was picked.
base::Result<> confirmPick(base::Context& ctx, PageCore& page, const Element& field, Acted& acted) {
    bool again = false;
    for (auto deadline = Clock::now() + timeToShow; !page.Progress.Now().Navigating;) {
        const auto after = TRY(AskAbout(ctx, page, field, {"afterPick", {{"picked", acted.Picked}}}));
        acted.Value = TextAt(after, "value");
        const bool dropped = FlagAt(after, "dropped");
        if (FlagAt(after, "shows") && !dropped) break;
        if (Clock::now() < deadline) {
            TRY(page.Pause(ctx, 50ms));
            continue;
        }
        if (dropped && !again && At(after, "again").is_object()) {
            again = true;
            TRY(PressPart(ctx, page, field, At(after, "again"), "it"));
            acted.Note = "It was chosen already.";
            deadline = Clock::now() + timeToShow;
            continue;
        }
        if (dropped)
            return base::Error(
                fmt::format("{} was chosen in {} already, and the press has taken it out: "
                            "give it once more",
                            text::Quote(acted.Picked), acted.Label()));
        if (FlagAt(after, "ignored"))
            return base::Error(
                fmt::format("{} was pressed in the list of {}, which does not show it as chosen; "
                            "look at what the list shows now",
                            text::Quote(acted.Picked), acted.Label()));
        break;
    }
    return {};
}

// A page that doesn't answer is on its way to another one, or asks something.
void noteIfEnterChooses(base::Context& ctx, PageCore& page, const Element& field, Acted& acted) {
    if (page.Progress.Now().Navigating) return;
    const auto said = AskAbout(ctx, page, field, {"enterChooses"});
    acted.Entered = acted.Entered || (said && FlagAt(*said, "chooses"));
}

// Scrolls through a list that draws only what is in sight. False when it has no such entry, or does not scroll.
base::Result<bool> pickFromLongList(base::Context& ctx, PageCore& page, const Element& field,
                                    const std::string& wanted, Acted& acted) {
    std::string shown;
    if (TRY(PickEntry(ctx, page, field, {wanted, 0ms, Choice::None}, acted, shown))) return true;
    // "Guinea" may stand far below "Equatorial Guinea", so what only nearly fits is left to the caller.
    for (int screens = 0; screens < mostScreens; screens++) {
        const auto scrolled = TRY(AskAbout(ctx, page, field, {"scrollEntries", {{"toTop", screens == 0}}}));
        if (!scrolled.is_object()) return false;
        if (screens > 0 && !FlagAt(scrolled, "moved")) break;
        if (TRY(PickEntry(ctx, page, field, {wanted, 0ms, Choice::None}, acted, shown))) return true;
    }
    TRY(AskAbout(ctx, page, field, {"scrollEntries", {{"toTop", true}}}));
    return false;
}

// "Asia / Japan": an entry of each list that the one before has opened. False when the first is not there.
base::Result<bool> pickPath(base::Context& ctx, PageCore& page, const Element& field, const std::string& wanted,
                            Acted& acted) {
    auto plain = wanted;
    for (const auto* arrow : {"→", "›", "»", ">"}) plain = text::ReplaceAll(plain, arrow, "/");
    const auto steps = text::Split(plain, "/");
    if (steps.size() < 2) return false;
    for (const auto& step : steps) {
        const bool isLast = &step == &steps.back();
        std::string shown;
        const Choice choice{std::string(text::Trim(step)), timeToFill, Choice::None, !isLast};
        if (TRY(PickEntry(ctx, page, field, choice, acted, shown))) continue;
        if (&step == &steps.front()) return false;
        return base::Error(fmt::format("{} was opened in {}, which then offers {}, not {}",
                                       text::Quote(steps.front()), acted.Label(), shown,
                                       text::Quote(text::Trim(step))));
    }
    acted.Picked = wanted;
    return true;
}

base::Error noOption(const std::string& wanted, const Acted& acted, const std::string& shown) {
    return base::Error(fmt::format("no option matches {} in {}; it offers {}", text::Quote(wanted),
                                   acted.Via.empty() ? acted.Label() : acted.Via, shown));
}

}  // namespace

// Covers are not closed here: the way out of one might be the list's own.
base::Result<> PressPart(base::Context& ctx, PageCore& page, const Element& field, const json::Value& part,
                         const std::string& what) {
    Acted scratch{.Dismissed = {"", ""}};
    return Press(ctx, page, {field.Frame, IntAt(part, "ref")}, what, scratch);
}

base::Result<> PressConfirm(base::Context& ctx, PageCore& page, const Element& field) {
    // The clock in a calendar may have one of its own.
    for (int presses = 0; presses < 2; presses++) {
        const auto button = TRY(AskAbout(ctx, page, field, {"confirmButton"}));
        if (!button.is_object()) break;
        TRY(Vet(ctx, page, {field.Frame, IntAt(button, "ref"), field.Vet}));
        const auto pressed = PressPart(ctx, page, field, button, "the button that confirms it");
        // The popup may have been closing by itself.
        if (!pressed) return pressed.error().As<TargetError>() ? base::Result<>() : pressed;
        if (!FlagAt(button, "more")) break;
    }
    return {};
}

base::Result<bool> PickEntry(base::Context& ctx, PageCore& page, const Element& field, const Choice& choice,
                             Acted& acted, std::string& shown) {
    // A look-up that is still due would open the list again after the pick.
    if (const auto left = page.Progress.Now().LastKey + TypingPause - Clock::now(); left > 0s)
        TRY(ctx.Sleep(left));
    const auto deadline = Clock::now() + choice.Wait;
    int redrawn = 0;
    for (auto since = Clock::now();;) {
        const auto list = TRY(AskAbout(ctx, page, field, {"entries", {{"wanted", choice.Wanted}}}));
        if (std::exchange(shown, TextAt(list, "shown")) != TextAt(list, "shown")) since = Clock::now();
        const bool late = Clock::now() >= deadline;
        const bool steady =
            late || (Clock::now() - since >= steadyList && page.Progress.Now().YoungRequests == 0);
        if (FlagAt(list, "chosen")) {
            acted.Picked = choice.Wanted;
            acted.Note = "It was chosen already.";
            TRY(confirmPick(ctx, page, field, acted));
            return true;
        }
        const auto& best = At(list, "best");
        const bool willDo = choice.Nearly == Choice::Only && !field.Whole && !FlagAt(list, "rivals");
        if (best.is_object() && (FlagAt(best, "exact") || (steady && willDo))) {
            const auto pressed = PressPart(ctx, page, field, best, "it");
            if (pressed) {
                acted.Picked = TextAt(best, "name");
                if (choice.LeadsOn) return true;
                TRY(PressConfirm(ctx, page, field));
                TRY(confirmPick(ctx, page, field, acted));
                noteIfEnterChooses(ctx, page, field, acted);
                return true;
            }
            // Scrolling to an entry makes some lists draw it anew.
            if (WentAway(pressed.error()) && (!late || ++redrawn <= mostRedrawn)) continue;
            return pressed.error().Wrap(
                fmt::format("the suggestion {} could not be picked", text::Quote(choice.Wanted)));
        }
        if (late) return false;
        TRY(page.Pause(ctx, 50ms));
    }
}

base::Result<> PickFromList(base::Context& ctx, PageCore& page, const Element& field, const std::string& wanted,
                            Acted& acted) {
    std::string shown;
    if (TRY(pickFromLongList(ctx, page, field, wanted, acted))) return {};
    if (TRY(pickPath(ctx, page, field, wanted, acted))) return {};
    if (TRY(PickEntry(ctx, page, field, {wanted, timeToFill, Choice::Only}, acted, shown))) return {};
    if (page.HeldByPerson) return ErrHeld;
    if (FlagAt(TRY(AskAbout(ctx, page, field, {"mayEscape"})), "escape"))
        TRY(PressNamedKey(ctx, page, "Escape"));
    return noOption(wanted, acted, shown);
}

base::Result<> PickWhatWasTyped(base::Context& ctx, PageCore& page, const Element& field, const Typed& typed,
                                Acted& acted) {
    if (page.Progress.Now().Navigating) return {};
    auto after = TRY(AskAbout(ctx, page, field, {"afterTyping"}));
    if (!typed.MaySelect && !FlagAt(after, "offers") && !FlagAt(after, "tags")) return {};
    std::string shown;
    if (TRY(PickEntry(ctx, page, field, {typed.Text, timeToShow, Choice::None}, acted, shown))) return {};

    after = TRY(AskAbout(ctx, page, field, {"afterTyping"}));
    if (page.HeldByPerson) return ErrHeld;
    if (FlagAt(after, "offers")) {
        acted.Note =
            fmt::format("Nothing was picked from its list, which shows {}: give choose to pick one.", shown);
    } else if (FlagAt(after, "tags") && !typed.HadList) {
        TRY(PressBareEnter(ctx, page));
        acted.Entered = true;
        acted.Note = "Pressed Enter, to make a tag of it.";
    } else if (typed.HadList && !FlagAt(TRY(AskAbout(ctx, page, field, {"keepsTyped"})), "kept")) {
        const auto creates = TextAt(after, "creates");
        return noOption(typed.Text, acted,
                        creates.empty()
                            ? "nothing for that text; give a part of it to see what there is"
                            : fmt::format("to make it new: give choose {} for that", text::Quote(creates)));
    } else if (typed.MaySelect) {
        acted.Note = "No suggestion was picked.";
        noteIfEnterChooses(ctx, page, field, acted);
    }
    return {};
}

}  // namespace browser

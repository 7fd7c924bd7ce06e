#include "assistant/tools/browser/core/acting.h"

#include <fmt/format.h>

#include "assistant/tool_batch.h"
#include "assistant/tools/browser/core/noting.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/core/steps.h"
#include "base/text.h"
#include "base/threads.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

constexpr auto briskBudget = 600ms;

// A page may ask whether it is really to be left.
std::string unlessHeldUp(const browser::Tab& tab, const char* sentence) {
    const auto dialog = tab.PendingDialog();
    return dialog && dialog->Type == "beforeunload" ? "The page was not left yet." : sentence;
}

std::string filledText(const std::string& typed, const browser::Acted& acted) {
    const auto label = acted.Label();
    const auto reads = acted.Value.empty() ? "" : fmt::format(" It now reads {}.", text::Quote(acted.Value));
    if (!acted.Picked.empty()) return fmt::format("Picked {} for {}.{}", acted.Picked, label, reads);
    if (acted.Role.starts_with("select"))
        return fmt::format("Chose {} in {}.", text::Quote(acted.Value), label);
    const bool staysPressed = acted.Role == "button" && !TickWord(acted.Value).empty();
    if (acted.Role == "checkbox" || acted.Role == "radio" || acted.Role == "switch" || staysPressed)
        return fmt::format("{} is now {}.", label, acted.Value);
    return fmt::format("Typed {} characters into {}.{}", text::CountRunes(typed), label,
                       acted.Value == typed ? "" : reads);
}

// Also when the Enter after it has failed.
bool isFilled(const Deed& deed, const Done& done) {
    return deed.Kind == DeedKind::Fill && !done.Sentence.empty();
}

}  // namespace

base::Result<browser::TabPtr> Acting::Begin(base::Context& ctx) {
    const auto last = chat.CurrentTab();
    if (last && last->HeldByPerson()) return browser::ErrHeld;  // waiting here would act on what they changed
    const bool crashed = last && last->Info().Crashed;
    auto current = TRY(chat.AgentTab(ctx));
    if (current != tab) current->Page().BeginFills();
    const int now = chat.Host.Generation();
    // After a crash the page comes back with empty fields: going on would send half a form.
    const base::Error emptied("the page stopped and was opened again: what earlier steps typed is gone");
    if (generation && *generation != now) return emptied.WithKind(browser::ErrGone);
    if (generation && crashed) return emptied;
    generation = now;
    tab = std::move(current);
    FollowTab(chat);
    linger = Linger::None;
    watch.emplace(tab->Page().Begin(ctx));
    return tab;
}

base::Result<Done> Acting::Do(base::Context& ctx, const Deed& deed) {
    if (deed.Kind == DeedKind::Open) TRY(takeTabFor(ctx, deed));
    if (!watch) TRY(Begin(ctx));
    auto& page = tab->Page();
    const bool aims = !deed.Target.Empty();
    const auto purpose = deed.Kind == DeedKind::Press ? browser::Purpose::Press : browser::Purpose::Fill;
    const auto option = deed.Kind != DeedKind::Fill ? "" : deed.Choose.empty() ? deed.Text : deed.Choose;
    const auto before = aims ? IdentifyQuick(ctx, page, deed.Target, purpose, option) : browser::Identity();
    const auto address = PageAddress(ctx, page);

    Done done;
    const auto did = perform(ctx, deed, done);
    if (!did) {
        watch->End();
        watch.reset();
        if (isFilled(deed, done)) {
            auto record = RecordOf(deed, before, done.Acted);
            record.Before = record.After = address;
            record.Asked = chat.Asked;
            chat.Log.Add(chat.SessionID, std::move(record));
        }
        const auto& closed = done.Acted.Dismissed;
        return closed.empty() ? did.error() : did.error().WithText(DismissedNote(closed) + did.error().Text());
    }
    if (deed.Kind == DeedKind::Fill && !deed.Target.Add && !before.Holds.empty())
        done.Sentence += fmt::format(" It replaced what was there: {}.", before.Holds);
    linger = done.Linger;
    if (deed.Aside) return done;
    const auto add = [&](RecordedStep step) {
        if (step.Action != "open") step.Before = address;
        const bool ticks = deed.Kind == DeedKind::Press && step.Action == "check";
        notes.push_back({std::move(step), deed.Target, ticks ? TickWord(before.Value) : ""});
    };
    auto record = RecordOf(deed, before, done.Acted);
    const bool entered =
        deed.Submit && !done.Acted.Entered && record.Kind.empty();  // a secret is left out whole
    add(std::move(record));
    if (entered) add({.Action = "press", .Text = "Enter"});
    return done;
}

// A site can't be opened in a tab that reaches no network, and is not in the person's.
base::Result<> Acting::takeTabFor(base::Context& ctx, const Deed& opening) {
    const auto before = chat.CurrentTab();
    TRY(chat.Host.AgentTabFor(ctx, chat.SessionID, opening.Sealed));
    if (chat.CurrentTab() != before) watch.reset();
    return {};
}

base::Result<> Acting::perform(base::Context& ctx, const Deed& deed, Done& done) {
    auto& page = tab->Page();
    auto& acted = done.Acted;
    switch (deed.Kind) {
    case DeedKind::Press:
        if (!deed.Aside) TRY(lookAgain(ctx));
        TRY(page.ClickTarget(ctx, deed.Target, acted));
        done.Sentence = ActedText("Clicked", acted);
        done.Linger = PressLingerFor(acted.Role, acted.Name);
        return {};
    case DeedKind::Fill:
        return fill(ctx, deed, done);
    case DeedKind::Keys: {
        const auto keys = SplitKeys(deed.Text);
        // These send nothing: what was filled is still to be looked at.
        unlooked &= std::ranges::all_of(
            keys, [](const std::string& key) { return key.ends_with("Tab") || key == "Escape"; });
        TRY(page.PressKeys(ctx, keys, deed.Target, acted));
        done.Sentence = "pressed " + text::Join(keys, ", ");
        done.Linger = KeysLinger(keys);
        return {};
    }
    case DeedKind::Open:
        TRY(page.Navigate(ctx, deed.Text));
        done.Sentence = unlessHeldUp(*tab, "Loaded.");
        return {};
    case DeedKind::Back:
        TRY(page.Back(ctx));
        done.Sentence = unlessHeldUp(*tab, "Went back.");
        return {};
    case DeedKind::Attach:
        TRY(page.SetInputFiles(ctx, deed.Target.Selector, deed.Files));
        done.Sentence = fmt::format("Attached {} file(s) to {}.", deed.Files.size(), deed.Target.Selector);
        return {};
    case DeedKind::Answer:
        return answer(ctx, deed, done);
    }
    return {};
}

base::Result<> Acting::answer(base::Context& ctx, const Deed& deed, Done& done) {
    const auto dialog = tab->PendingDialog();
    if (!dialog) return base::Error("no dialog is open in your tab");
    TRY(tab->AnswerDialog(ctx, deed.Accept, deed.Text));
    done.Acted = {.Role = dialog->Type, .Name = dialog->Message};
    done.Sentence = fmt::format("The {} {} was {}.", dialog->Type, text::Quote(dialog->Message),
                                deed.Accept ? "accepted" : "dismissed");
    return {};
}

base::Result<> Acting::fill(base::Context& ctx, const Deed& deed, Done& done) {
    auto& page = tab->Page();
    auto& acted = done.Acted;
    const auto filled = deed.Choose.empty()
                            ? page.FillTarget(ctx, deed.Text, deed.Target, acted)
                            : page.FillAndChoose(ctx, deed.Text, deed.Choose, deed.Target, acted);
    if (!acted.Kind.empty() && !deed.Text.empty()) assistant::ToolBatchFrom(ctx)->NoteSecret(deed.Text);
    TRY(filled);
    unlooked = true;
    auto& said = done.Sentence;
    said = filledText(deed.Text, acted);
    if (deed.Target.Add && acted.Picked.empty())
        said =
            fmt::format("Added {} characters behind what {} held.", text::CountRunes(deed.Text), acted.Label());
    if (!acted.Via.empty())
        said = fmt::format("Pressed {}, which opened {} to type in. {}", acted.Via, acted.Label(), said);
    if (!acted.Note.empty()) said += " " + acted.Note;
    if (deed.Submit && acted.Entered && !acted.Picked.empty())
        said += " Enter was not pressed, as it would make another choice here: press what sends the form.";
    // In a field for tags, a second Enter would send the form.
    if (!deed.Submit || acted.Entered) return {};

    browser::Acted entered;
    unlooked = false;  // what was sent may be gone from its fields
    if (const auto sent = page.PressKeys(ctx, {"Enter"}, {.Vet = deed.Target.Vet}, entered); !sent)
        return sent.error().WithText(said + " Enter was not pressed: " + sent.error().Text());
    said += " Pressed Enter.";
    return {};
}

browser::Change Acting::Settle(base::Context& ctx, Pace pace) {
    if (!watch) return {};
    const bool isBrisk = pace == Pace::Brisk;
    if (isBrisk) watch->Quick();
    const auto change = SettleOn(ctx, tab->Page(), *watch, isBrisk ? briskBudget : SettleBudget,
                                 isBrisk ? Linger::None : linger);
    watch.reset();
    log(ctx, change);
    // Its fields are gone. A change within the document may only write into the address what was filled.
    if (change.Navigated || change.Opened || change.Dialog) unlooked = false;
    return change;
}

// Some fields show a choice only until they are left, and then the form would go without it.
base::Result<> Acting::lookAgain(base::Context& ctx) {
    return std::exchange(unlooked, false) ? tab->Page().LookAgain(ctx) : base::Result<>();
}

base::Result<browser::Change> Acting::Finish(base::Context& ctx) {
    // Settled first: leaving a field would take the suggestions away that are still on their way.
    auto change = Settle(ctx, Pace::Patient);
    TRY(lookAgain(ctx));
    return change;
}

void Acting::log(base::Context& ctx, const browser::Change& change) {
    if (notes.empty()) return;
    if (change.Opened) FollowOpened(ctx, chat, *tab, change);
    const auto address = chat.CurrentAddress(ctx);
    auto done = std::exchange(notes, {});
    for (auto& noted : done) {
        auto& step = noted.Step;
        if (step.Action == "back") {
            if (step.Before != address) chat.Log.Back(chat.SessionID, address);
            continue;
        }
        if (step.Action == "check" && !change.MovingOn()) step.Text = finalTick(ctx, noted);
        step.After = &noted == &done.back() ? address : step.Before;
        step.Changed = change.Mutations > 0;
        step.Asked = chat.Asked;
        chat.Log.Add(chat.SessionID, std::move(step));
    }
    FollowTab(chat);
}

// A page may put a tick back, or show it only when its server has agreed.
std::string Acting::finalTick(base::Context& ctx, const note& noted) {
    auto shown = noted.Step.Text;
    base::Context waiting(ctx, 1s);
    do {
        const auto now = IdentifyQuick(ctx, tab->Page(), noted.Target);
        if (now.Name != noted.Step.Name || TickWord(now.Value).empty()) return shown;
        shown = TickWord(now.Value);
    } while (shown == noted.Tick && waiting.Sleep(60ms));
    return shown;
}

base::Error Acting::Explain(base::Context& ctx, const base::Error& error) const {
    return tab ? ExplainTargetError(ctx, tab->Page(), error) : error;
}

void FollowTab(const BrowserChat& chat) {
    const auto& session = chat.SessionID;
    const auto tab = chat.CurrentTab();
    const auto known = chat.Log.Tab(session);
    const auto last = chat.Host.Tab(known);
    if (!tab || tab == last) return;
    if (last || known.empty())
        chat.Log.Enter(session, tab->ID(), last && tab->Info().Opener == last->ID());
    else
        chat.Log.GoOn(session, tab->ID());
}

base::Result<std::vector<OpenedTab>> OpenTabs(base::Context& ctx, const BrowserChat& chat,
                                              const std::vector<std::string>& addresses) {
    std::vector<OpenedTab> all;
    for (const auto& address : addresses)
        all.push_back({address, TRY(chat.Host.AgentNewTab(ctx, chat.SessionID, ""))});
    base::Threads loaders;
    for (auto& one : all)
        TRY(loaders.Start(
            [&ctx, &one] { one.Loaded = one.Tab->OpenAndSettle(ctx, one.Address, SettleBudget); }));
    loaders.Join();
    TRY(ctx.Check());
    for (const auto& one : all) {
        chat.Log.Enter(chat.SessionID, one.Tab->ID(), false);
        if (!one.Loaded) continue;
        chat.Log.Add(chat.SessionID,
                     {.Action = "open", .Text = one.Address, .After = PageAddress(ctx, one.Tab->Page())});
    }
    return all;
}

base::Result<> CheckAllEntered(const base::Context& ctx) {
    if (!assistant::ToolBatchFrom(ctx)->Undone()) return {};
    return base::Error(
        "not done: an earlier call of this answer was not carried out, and this could send the page off "
        "without what that was to enter. See to that first, then call this again");
}

base::Result<std::string> ActOnce(base::Context& ctx, const BrowserChat& chat,
                                  const assistant::Arguments& arguments, const Deed& deed) {
    TRY(chat.ActTab(ctx, arguments));
    Acting acting(chat);
    const auto done = acting.Do(ctx, deed);
    if (!done) return acting.Explain(ctx, done.error());
    const auto change = acting.Finish(ctx);
    if (!change && !done->Acted.Note.empty())
        return change.error().WithText(change.error().Text() + ". " + done->Acted.Note);
    TRY(change);
    // Whatever a press may have missed, the next page has come.
    const auto doubt = deed.Kind == DeedKind::Press && !change->MovingOn() ? done->Acted.Note : "";
    return done->Sentence + (doubt.empty() ? "" : " " + doubt) + "\n" +
           ObserveAfter(ctx, chat, acting.Tab(), *change);
}

}  // namespace tools

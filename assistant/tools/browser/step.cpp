#include "assistant/tools/browser/step.h"

#include <fmt/format.h>

#include <cmath>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/core/noting.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/core/steps.h"
#include "assistant/tools/browser/core/waits.h"
#include "base/text.h"

namespace tools {
namespace {

using outcome = base::Result<StepOutcome>;

constexpr int longestRead = 4000;  // characters

base::Result<> requireTarget(const SequenceStep& step) {
    if (step.Target.Empty()) return base::Error(step.Action + " needs a mark, name or selector");
    return {};
}

outcome navigate(const StepPlace& at, const SequenceStep& step) {
    const auto address = TRY(AdmitAddress(at.Ctx, step.Text, at.WorkingDir));
    TRY(at.Page.Navigate(at.Ctx, address));
    return StepOutcome{.Message = "loaded " + text::Quote(at.Page.Title(at.Ctx)),
                       .Record = [&at, address] { NoteOpen(at.Ctx, at.Chat, address); }};
}

outcome back(const StepPlace& at, const SequenceStep&) {
    TRY(at.Page.Back(at.Ctx));
    return StepOutcome{.Message = "back at " + at.Page.URL(at.Ctx),
                       .Record = [&at] { NoteBack(at.Ctx, at.Chat); }};
}

outcome click(const StepPlace& at, const SequenceStep& step) {
    TRY(requireTarget(step));
    auto note = BeginNote(at.Ctx, at.Page, step.Target, browser::Purpose::Press);
    TRY(at.Page.ClickTarget(at.Ctx, step.Target, note.Acted));
    return StepOutcome{.Message = DismissedNote(note.Acted.Dismissed) + "clicked " + note.Acted.Label(),
                       .Linger = PressLingerFor(note.Acted.Role, note.Acted.Name),
                       .Record = [&at, note] { NoteClick(at.Ctx, at.Chat, note); }};
}

outcome fill(const StepPlace& at, const SequenceStep& step) {
    TRY(requireTarget(step));
    const auto typed = step.Action == "check" && step.Text.empty() ? "yes" : step.Text;
    auto note = BeginNote(at.Ctx, at.Page, step.Target, browser::Purpose::Fill);
    note.Choose = step.Choose;
    auto said = TRY(FillField(at.Ctx, at.Page, {typed, step.Choose}, step.Target, note.Acted));
    return StepOutcome{.Message = std::move(said),
                       .Record = [&at, typed, note] { NoteFill(at.Ctx, at.Chat, typed, note); }};
}

outcome pressKeys(const StepPlace& at, const std::vector<std::string>& keys, const browser::Target& target,
                  browser::Acted& acted) {
    const RecordedStep pressed{
        .Action = "press", .Text = text::Join(keys, ", "), .Before = PageAddress(at.Ctx, at.Page)};
    TRY(at.Page.PressKeys(at.Ctx, keys, target, acted));
    return StepOutcome{.Message = "pressed " + pressed.Text,
                       .Linger = KeysLinger(keys),
                       .Record = [&at, pressed] { at.Chat.Log.Add(at.Chat.SessionID, pressed); }};
}

outcome submit(const StepPlace& at, const SequenceStep& step) {
    browser::Acted acted;
    auto done = TRY(pressKeys(at, {"Enter"}, step.Target, acted));
    if (!acted.Role.empty()) done.Message += " in " + acted.Label();
    return done;
}

outcome press(const StepPlace& at, const SequenceStep& step) {
    browser::Acted acted;
    return pressKeys(at, SplitKeys(step.Text), step.Target, acted);
}

outcome scroll(const StepPlace& at, const SequenceStep& step) {
    const browser::ScrollRequest request{.Selector = step.Target.Selector,
                                         .Amount = static_cast<int>(step.Value),
                                         .ToBottom = text::EqualFold(step.Text, "bottom"),
                                         .ToTop = text::EqualFold(step.Text, "top")};
    const auto now = TRY(at.Page.Scroll(at.Ctx, request));
    return StepOutcome{fmt::format("at {} of {} px", now.Position, now.Height)};
}

outcome wait(const StepPlace& at, const SequenceStep& step) {
    const auto& selector = step.Target.Selector;
    if (!selector.empty() || !step.Text.empty()) {
        TRY(at.Page.WaitPresent(at.Ctx, selector, step.Text, WaitOf(step.Value)));
        return StepOutcome{(selector.empty() ? text::Quote(step.Text) : selector) + " appeared"};
    }
    const std::chrono::seconds budget(std::clamp(static_cast<int>(step.Value), 1, 10));
    const auto change = at.Page.Begin(at.Ctx).Settle(at.Ctx, budget);
    if (change.StillChanging) return StepOutcome{"the page was still changing after " + RoughDuration(budget)};
    return StepOutcome{fmt::format("the page settled ({})", RoughDuration(change.Took))};
}

outcome read(const StepPlace& at, const SequenceStep& step) {
    const auto find = text::Trim(step.Text);
    const auto all = TRY(at.Page.Text(at.Ctx, step.Target.Selector, find.empty() ? longestRead : 0));
    return StepOutcome{find.empty() ? all : LinesMentioning(all, find, longestRead)};
}

outcome media(const StepPlace& at, const SequenceStep& step) {
    return StepOutcome{TRY(at.Page.ControlMedia(at.Ctx, step.Target.Selector, step.Text, step.Value))};
}

constexpr std::pair<std::string_view, outcome (*)(const StepPlace&, const SequenceStep&)> actions[] = {
    {"navigate", navigate}, {"back", back},    {"click", click}, {"type", fill},   {"fill", fill},
    {"pick", fill},         {"select", fill},  {"choose", fill}, {"check", fill},  {"autocomplete", fill},
    {"submit", submit},     {"enter", submit}, {"press", press}, {"keys", press},  {"key", press},
    {"scroll", scroll},     {"wait", wait},    {"read", read},   {"media", media},
};

}  // namespace

SequenceStep StepFrom(const Arguments& given) {
    const double value = OptionalFloat(given, "value");
    return {
        .Action = text::Lower(TrimmedString(given, "action")),
        .Target = {.Mark = SmallInt(given, "mark"),
                   .Selector = TrimmedString(given, "selector"),
                   .Name = TrimmedString(given, "name"),
                   .Role = TrimmedString(given, "role"),
                   .Near = TrimmedString(given, "near")},
        .Text = OptionalString(given, "text"),
        .Choose = TrimmedString(given, "choose"),
        .Value = std::isnan(value) ? 0 : std::clamp(value, -1e9, 1e9),  // so that it fits a whole number
        .Optional = OptionalBool(given, "optional"),
    };
}

base::Result<StepOutcome> RunStep(const StepPlace& at, const SequenceStep& step) {
    TRY(at.Ctx.Check());
    for (const auto& [word, run] : actions)
        if (word == step.Action) return run(at, step);
    return base::Error(
        fmt::format("unknown action {}; use navigate, click, type, submit, press, scroll, wait, read or back",
                    text::Quote(step.Action)));
}

}  // namespace tools

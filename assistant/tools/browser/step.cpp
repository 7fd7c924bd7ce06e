#include "assistant/tools/browser/step.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/core/steps.h"
#include "assistant/tools/browser/core/waits.h"
#include "base/text.h"

namespace tools {
namespace {

using said = base::Result<std::string>;

constexpr int longestRead = 4000;  // characters

base::Result<> requireTarget(const SequenceStep& step) {
    if (step.Target.Empty()) return base::Error(step.Action + " needs a mark, name or selector");
    return {};
}

said navigate(const StepPlace& at, const SequenceStep& step) {
    const auto address = TRY(AdmitAddress(at.Ctx, step.Text, at.WorkingDir));
    TRY(at.Acting.Do(at.Ctx, {.Kind = DeedKind::Open, .Text = address}));
    return "loaded " + text::Quote(at.Acting.Tab().Page().Title(at.Ctx));
}

said back(const StepPlace& at, const SequenceStep&) {
    TRY(at.Acting.Do(at.Ctx, {.Kind = DeedKind::Back}));
    return "back at " + at.Acting.Tab().Page().URL(at.Ctx);
}

said click(const StepPlace& at, const SequenceStep& step) {
    TRY(requireTarget(step));
    const auto acted = TRY(at.Acting.Do(at.Ctx, {.Target = step.Target})).Acted;
    return DismissedNote(acted.Dismissed) + "clicked " + acted.Label();
}

said fill(const StepPlace& at, const SequenceStep& step) {
    TRY(requireTarget(step));
    const Deed deed{.Kind = DeedKind::Fill,
                    .Target = step.Target,
                    .Text = step.Action == "check" && step.Text.empty() ? "yes" : step.Text,
                    .Choose = step.Choose};
    return TRY(at.Acting.Do(at.Ctx, deed)).Sentence;
}

said submit(const StepPlace& at, const SequenceStep& step) {
    const auto done =
        TRY(at.Acting.Do(at.Ctx, {.Kind = DeedKind::Keys, .Target = step.Target, .Text = "Enter"}));
    return done.Acted.Role.empty() ? done.Sentence : done.Sentence + " in " + done.Acted.Label();
}

said press(const StepPlace& at, const SequenceStep& step) {
    return TRY(at.Acting.Do(at.Ctx, {.Kind = DeedKind::Keys, .Target = step.Target, .Text = step.Text}))
        .Sentence;
}

said scroll(const StepPlace& at, const SequenceStep& step) {
    const browser::ScrollRequest request{.Selector = step.Target.Selector,
                                         .Amount = static_cast<int>(step.Value),
                                         .ToBottom = text::EqualFold(step.Text, "bottom"),
                                         .ToTop = text::EqualFold(step.Text, "top")};
    const auto now = TRY(at.Acting.Tab().Page().Scroll(at.Ctx, request));
    return fmt::format("at {} of {} px", now.Position, now.Height);
}

said wait(const StepPlace& at, const SequenceStep& step) {
    const auto& selector = step.Target.Selector;
    if (!selector.empty() || !step.Text.empty()) {
        TRY(at.Acting.Tab().Page().WaitPresent(at.Ctx, selector, step.Text, WaitOf(step.Value)));
        return (selector.empty() ? text::Quote(step.Text) : selector) + " appeared";
    }
    const std::chrono::seconds budget(std::clamp(static_cast<int>(step.Value), 1, 10));
    const auto change = at.Acting.Tab().Page().Begin(at.Ctx).Settle(at.Ctx, budget);
    if (change.StillChanging) return "the page was still changing after " + RoughDuration(budget);
    return fmt::format("the page settled ({})", RoughDuration(change.Took));
}

said read(const StepPlace& at, const SequenceStep& step) {
    const auto find = text::Trim(step.Text);
    const auto all =
        TRY(at.Acting.Tab().Page().Text(at.Ctx, step.Target.Selector, find.empty() ? longestRead : 0));
    return find.empty() ? all : LinesMentioning(all, find, longestRead);
}

said media(const StepPlace& at, const SequenceStep& step) {
    return at.Acting.Tab().Page().ControlMedia(at.Ctx, step.Target.Selector, step.Text, step.Value);
}

constexpr std::pair<std::string_view, said (*)(const StepPlace&, const SequenceStep&)> actions[] = {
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
                   .Near = TrimmedString(given, "near"),
                   .Add = OptionalBool(given, "add")},
        .Text = OptionalString(given, "text"),
        .Choose = TrimmedString(given, "choose"),
        .Value = std::isnan(value) ? 0 : std::clamp(value, -1e9, 1e9),  // so that it fits a whole number
        .Optional = OptionalBool(given, "optional"),
    };
}

bool StaysOnPage(const SequenceStep& step) {
    static constexpr said (*staying[])(const StepPlace&, const SequenceStep&) = {fill, scroll, wait, read,
                                                                                 media};
    return std::ranges::any_of(actions, [&](const auto& each) {
        return each.first == step.Action && std::ranges::count(staying, each.second) > 0;
    });
}

base::Result<std::string> RunStep(const StepPlace& at, const SequenceStep& step) {
    TRY(at.Ctx.Check());
    for (const auto& [word, run] : actions)
        if (word == step.Action) return run(at, step);
    return base::Error(
        fmt::format("unknown action {}; use navigate, click, type, submit, press, scroll, wait, read or back",
                    text::Quote(step.Action)));
}

}  // namespace tools

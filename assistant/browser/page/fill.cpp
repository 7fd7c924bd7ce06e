// Which fields a text is for, and the last look at what was filled. One field is filled in field.h.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/calendar.h"
#include "assistant/browser/page/click.h"
#include "assistant/browser/page/field.h"
#include "base/files/files.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr auto longestLook = 10s;

base::Result<> fillOne(base::Context& ctx, PageCore& page, const std::string& text, const std::string& wanted,
                       const Target& target, Acted& acted) {
    for (int round = 1;; round++) {
        bool pressed = false;
        auto field = TRY(AwaitTarget(ctx, page, target, Purpose::Fill, acted, wanted.empty() ? text : wanted));
        const auto done = FillField(ctx, page, std::move(field), text, wanted, acted, &pressed);
        if (done) return done;
        // A choice may raise a dialog, or lead to the next page, before it can be read back.
        acted.Dialog = done.error().Is(ErrDialog);
        if (!acted.Picked.empty() && (acted.Dialog || done.error().Is(ErrDocumentChanged))) return {};
        if (pressed || !WentAway(done.error()) || target.Mark > 0 || round == 5) return done;
    }
}

// "Spa, Gym" where each is a box of its own, below one question. Empty for anything else.
base::Result<std::vector<std::string>> answersIn(base::Context& ctx, PageCore& page, const std::string& text,
                                                 const Target& target) {
    std::vector<std::string> answers;
    if (target.Mark > 0 || !text.contains(',')) return answers;
    if (TRY(Find(ctx, page, target, Purpose::Fill, text)).State != "ambiguous") return answers;
    for (const auto part : text::Split(text, ",")) {
        const auto found = TRY(Find(ctx, page, target, Purpose::Fill, text::Trim(part)));
        if (found.State != "found") return std::vector<std::string>();
        answers.emplace_back(text::Trim(part));
    }
    return answers;
}

base::Result<> fillEach(base::Context& ctx, PageCore& page, const std::vector<Element>& fields,
                        const std::vector<std::string>& texts, Acted& acted) {
    for (std::size_t i = 0; i < texts.size(); i++)
        TRY(FillField(ctx, page, fields[i], texts[i], "", acted), texts[i]);
    acted.Value.clear();
    return {};
}

// A range with times has a field for each end. The press on the first may have opened one calendar for both.
base::Result<> fillBothEnds(base::Context& ctx, PageCore& page, const std::vector<std::string>& ends,
                            const Target& target, Acted& acted) {
    const auto first = TRY(AwaitTarget(ctx, page, target, Purpose::Fill, acted, text::Join(ends, " to ")));
    const auto label = acted.Name;
    const auto fields = TRY(AskAbout(ctx, page, first, {"bothEnds"}));
    if (List(fields).size() != ends.size())
        return base::Error(
            acted.Label() +
            " has no field of its own for each end: fill what it shows by its marks, one after the other");
    std::vector<Element> each;
    for (const auto& field : List(fields)) each.push_back({first.Frame, IntAt(field, "ref"), first.Vet});
    TRY(fillEach(ctx, page, each, ends, acted));
    acted.Picked = text::Join(ends, " to ");
    acted.Name = label;
    return {};
}

// A day with its time, where both have a field of their own under one label. False for anything else.
base::Result<bool> fillDayAndTime(base::Context& ctx, PageCore& page, const std::string& text,
                                  const Target& target, Acted& acted) {
    const auto moment = MomentIn(text);
    if (!moment || target.Mark > 0) return false;
    auto found = TRY(Find(ctx, page, target, Purpose::Fill, text));
    if (found.State != "ambiguous" || found.Matches.size() != 2) return false;
    const json::Array refs{found.Matches[0].Ref, found.Matches[1].Ref};
    const bool are =
        found.Matches[0].Frame == found.Matches[1].Frame &&
        FlagAt(TRY(page.Worlds.Call(ctx, found.Matches[0].Frame, {"arePartsOfMoment", {{"refs", refs}}})),
               "are");
    if (!are) return false;
    for (auto& match : found.Matches) match.Vet = target.Vet;
    const auto time = fmt::format("{:02}:{:02}", moment->Time.Hour, moment->Time.Minute);
    acted.Name = target.Name;
    acted.Role = "field";
    TRY(fillEach(ctx, page, found.Matches, {moment->Date, time}, acted));
    acted.Picked = text;
    return true;
}

base::Result<> fill(base::Context& ctx, PageCore& page, const std::string& text, const std::string& wanted,
                    const Target& target, Acted& acted) {
    if (target.Empty()) return base::Error("give a mark, a selector or a name for the field");
    const auto turn = TRY(page.Acting.Take(ctx));
    const auto answers = wanted.empty() ? TRY(answersIn(ctx, page, text, target)) : std::vector<std::string>();
    if (const auto ends = MomentsIn(text); !ends.empty()) return fillBothEnds(ctx, page, ends, target, acted);
    if (answers.empty() && TRY(fillDayAndTime(ctx, page, text, target, acted))) return {};
    if (answers.empty()) return fillOne(ctx, page, text, wanted, target, acted);
    for (const auto& answer : answers) TRY(fillOne(ctx, page, answer, "", target, acted), answer);
    acted.Picked = text::Join(answers, ", ");
    acted.Name = target.Name;
    return {};
}

std::string whatWasLost(const json::Value& lost) {
    std::vector<std::string> said;
    for (const auto& each : List(lost)) {
        const auto now = TextAt(each, "now"), fault = TextAt(each, "fault");
        if (!fault.empty()) {
            said.push_back(fmt::format("{} shows {}, but the page finds fault with it: {}",
                                       text::Quote(TextAt(each, "name")), text::Quote(now),
                                       text::Quote(fault)));
            continue;
        }
        said.push_back(fmt::format("{} no longer shows {}: it {}", text::Quote(TextAt(each, "name")),
                                   text::Quote(TextAt(each, "shown")),
                                   now.empty() ? "is empty" : "reads " + text::Quote(now)));
    }
    return text::Join(said, "; ");
}

}  // namespace

base::Result<> LookAtFills(base::Context& ctx, PageCore& page, LastField last) {
    if (page.HeldByPerson || page.Progress.Now().Navigating || page.Session.Obstacle()) return {};
    base::Context limited(ctx, longestLook);
    const ScriptCall look{"lookAgain", {{"call", page.Fills.load()}, {"stay", last == LastField::Stay}}};
    auto answers = AskFrames(limited, page, look);
    if (answers) {
        // What was chosen in a list or a clock may be taken back when that goes without its OK.
        const auto open =
            std::ranges::find_if(*answers, [](const auto& each) { return IntAt(each.Value, "open") > 0; });
        if (open != answers->end() &&
            PressBesidePopup(limited, page, {open->Frame, IntAt(open->Value, "open")}))
            answers = AskFrames(limited, page, look);
    }
    if (!answers) {
        TRY(ctx.Check());
        // Leaving a field may have led to another page, or raised a dialog.
        if (!answers.error().Is(base::ErrDeadline) || page.Progress.Now().Navigating) return {};
        return base::Error(
            "the page does not answer, so what it has kept of the fields is not known: look at them");
    }
    for (const auto& [frame, answer] : *answers)
        if (const auto lost = whatWasLost(At(answer, "lost")); !lost.empty())
            return base::Error(lost +
                               ". Look what the page says about it, and fill it again if it was not taken");
    return {};
}

void Page::BeginFills() { core->Fills++; }

base::Result<> Page::LookAgain(base::Context& ctx) {
    const auto turn = TRY(core->Acting.Take(ctx));
    return LookAtFills(ctx, *core, LastField::Leave);
}

base::Result<> Page::FillTarget(base::Context& ctx, const std::string& text, const Target& target,
                                Acted& acted) {
    return fill(ctx, *core, text, "", target, acted);
}

base::Result<> Page::FillAndChoose(base::Context& ctx, const std::string& text, const std::string& wanted,
                                   const Target& target, Acted& acted) {
    if (text::Trim(wanted).empty()) return base::Error("name the suggestion to pick");
    const auto network = HoldNetwork(ctx);
    return fill(ctx, *core, text, wanted, target, acted);
}

base::Result<> Page::SetInputFiles(base::Context& ctx, const std::string& selector,
                                   const std::vector<std::string>& paths) {
    // The browser takes a missing path for an empty file.
    for (const auto& path : paths)
        if (!TRY(files::Stat(path)).IsRegular) return base::Error(path + " is not a file");
    const auto turn = TRY(core->Acting.Take(ctx));
    if (core->HeldByPerson) return ErrHeld;
    for (const auto& frame : TRY(ShownFrames(ctx, *core))) {
        const auto input = TRY(core->Worlds.Handle(
            ctx, frame.ID, {"fileInput", {{"selector", selector}, {"count", paths.size()}}}));
        if (input.empty()) continue;
        json::Object parameters{{"objectId", input}};
        parameters["files"] = json::Array(paths.begin(), paths.end());
        TRY(Call(ctx, "DOM.setFileInputFiles", std::move(parameters)));
        return {};
    }
    return base::Error("no file field matches " + text::Quote(selector));
}

}  // namespace browser

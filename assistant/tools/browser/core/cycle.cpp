#include "assistant/tools/browser/core/cycle.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/report.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view fieldRoles[] = {"checkbox", "radio",  "switch",  "slider",
                                           "textarea", "select", "editable"};

bool stayedQuiet(const browser::Change& change) {
    return !change.MovingOn() && change.Removed == 0 && (change.Texts.empty() || WaitingText(change.Texts));
}

browser::Duration waitForLateChange(base::Context& ctx, browser::Page& page, Linger linger) {
    if (linger == Linger::Submits) return 4s;
    return linger == Linger::MayChange && !page.HasNews(ctx) ? 1500ms : 0ms;
}

}  // namespace

Linger PressLingerFor(std::string_view role, std::string_view name) {
    static const RE2 closes(
        R"((?i)^\W*(close|dismiss|no,? thanks|no thank you|not now|maybe later|got it|×|✕|✖|x|)"
        R"((accept|allow)( all| essential| necessary)( cookies)?( only)?|(accept|allow) cookies|)"
        R"((reject|decline|deny)( all| non-essential| optional)?( cookies)?|)"
        R"((essential|necessary)( cookies)? only|only (essential|necessary)( cookies)?|)"
        R"(continue without accepting)\W*$)");
    if (text::IsOneOf(role, fieldRoles) || role.starts_with("input/")) return Linger::None;
    if (RE2::PartialMatch(name, closes)) return Linger::None;
    return IsNextPress(name) ? Linger::Submits : Linger::MayChange;
}

bool IsNextPress(std::string_view name) {
    static const RE2 next(R"((?i)^\W*(next|continue|proceed|confirm|search|submit|skip)\b|)"
                          R"(\b(continue|proceed|next|search flights?|skip to)\b)");
    return RE2::PartialMatch(name, next);
}

Linger KeysLinger(const std::vector<std::string>& keys) {
    const bool enters = std::ranges::any_of(keys, [](const auto& key) {
        return text::EqualFold(text::Trim(key), "enter") || text::EqualFold(text::Trim(key), "return");
    });
    return enters ? Linger::Submits : Linger::None;
}

bool WaitingText(const std::vector<std::string>& texts) {
    static const RE2 waiting(R"((?i)\b(loading|please wait|searching|finding|processing|redirecting|fetching|)"
                             R"(one moment|hold on|just a moment)\b|(…|\.\.\.)\s*$)");
    return !texts.empty() && std::ranges::all_of(texts, [](const auto& each) {
        return text::CountRunes(each) <= 80 && RE2::PartialMatch(each, waiting);
    });
}

base::Result<browser::Target> TargetFrom(const Arguments& arguments) {
    const browser::Target target{.Mark = SmallInt(arguments, "mark"),
                                 .Selector = TrimmedString(arguments, "selector"),
                                 .Name = TrimmedString(arguments, "name")};
    if (!target.Empty()) return target;
    return base::Error(
        "give mark (a number from a list of elements), name (the element's label or text) or selector (CSS)");
}

browser::Change SettleOn(base::Context& ctx, browser::Page& page, browser::Watch& watch,
                         browser::Duration budget, Linger linger) {
    const auto network = page.HoldNetwork(ctx);
    const bool submits = linger == Linger::Submits;
    auto change = watch.Settle(ctx, budget);
    const auto add = [&](const std::optional<browser::Change>& later) {
        if (later) change = change.Then(*later);
    };
    if (stayedQuiet(change)) {
        const auto wait = waitForLateChange(ctx, page, linger);
        if (wait > 0ms) add(page.AwaitChange(ctx, budget, wait, submits));
    }
    if (submits || change.Navigated || change.SameDocument)
        add(page.AwaitLoaded(ctx, budget, 10s, !change.Navigated));
    if (change.Navigated) page.AwaitContent(ctx, budget);
    change.Submitted = submits;
    return change;
}

base::Error ExplainTargetError(base::Context& ctx, browser::Page& page, const base::Error& error) {
    const auto* about = error.As<browser::TargetError>();
    if (!about) return error;
    if (!about->Items.empty()) {
        auto said = error.Text() + ":";
        for (const auto& item : about->Items) said += "\n" + item.Line();
        return base::Error(said);
    }
    const auto now = SnapshotQuick(ctx, page, {.Limit = 30});
    if (now.Items.empty()) return error;
    return base::Error(fmt::format("{}.\nThe page now ({}, {}):\n{}", error.Text(), text::Quote(now.Title),
                                   now.URL, now.Lines()));
}

}  // namespace tools

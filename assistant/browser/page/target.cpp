#include "assistant/browser/page/target.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "assistant/browser/devtools/values.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr std::size_t mostCandidates = 12;
constexpr int sameName = 2;  // a "rank" of find.js; greater ones fit less well

struct ranked {
    Search Found{"missing"};
    int Rank = 1000;
};

base::Result<ranked> askFrames(base::Context& ctx, PageCore& page, const Target& target, Purpose purpose,
                               std::string_view option) {
    const ScriptCall call{"find",
                          {{"mark", target.Mark},
                           {"selector", text::Trim(target.Selector)},
                           {"name", target.Name},
                           {"role", target.Role},
                           {"near", target.Near},
                           {"place", target.Place},
                           {"front", target.Front},
                           {"fixed", target.Fixed},
                           {"option", text::CutRunes(option, 200)},
                           {"fill", purpose == Purpose::Fill}}};
    ranked best{{target.Mark > 0 ? "gone" : "missing"}};
    for (const auto& [frame, answer] : TRY(AskFrames(ctx, page, call))) {
        if (!answer.is_object()) continue;
        const int rank = IntAt(answer, "rank");
        if (rank < best.Rank)
            best = {{.State = TextAt(answer, "state"), .Detail = TextAt(answer, "detail")}, rank};
        else if (rank > best.Rank)
            continue;
        best.Found.Count += IntAt(answer, "count");
        for (const auto& match : ListAt(answer, "matches"))
            best.Found.Matches.push_back({frame, IntAt(match, "ref")});
    }
    auto& found = best.Found;
    if (found.State == "found" && found.Matches.empty()) found.State = "missing";  // a page's process may lie
    const bool takesFirst = !text::Trim(target.Selector).empty();
    if (found.State == "found" && found.Matches.size() > 1 && !takesFirst) found.State = "ambiguous";
    return best;
}

std::vector<SnapItem> candidates(base::Context& ctx, PageCore& page, const Search& search) {
    std::vector<SnapItem> items;
    const auto turn = page.Marks->Listing.Take(ctx);
    if (!turn) return items;
    for (const auto& match : search.Matches) {
        const auto item = AskAbout(ctx, page, match, {"listOne", {{"next", page.Marks->Next++}}});
        if (item && item->is_object()) items.push_back(ItemFrom(*item));
        if (items.size() == mostCandidates) break;
    }
    return items;
}

// "Show 40 results" is the same button when there are 12. "Book for 240 EUR" is another one when it costs more,
// and so are "18:30" and "14 May" when they come to say something else. Of a price that is only news nothing is
// kept, nor whether it has risen.
std::string withoutCounts(std::string name, bool isNews) {
    static const RE2 onlyTimes(R"(\P{L}*\d[:.h]\d\d\P{L}*)");
    if (RE2::FullMatch(name, onlyTimes)) return name;
    // Not "SEE 40 RESULTS" nor "NOW 59 SEC", which count, nor the clock behind a price.
    static const std::string
        amount = R"(\d+(?:[.,'’]\d{2,3}|\s\d{3})*(?:[.,]\d)?)",
        currency =
            "(?:AED|AUD|BRL|CAD|CHF|CNY|CZK|DKK|GBP|HKD|HUF|IDR|ILS|INR|JPY|KRW|MXN|MYR|NOK|NZD|PHP|PLN|"
            "RON|SAR|SEK|SGD|THB|TRY|TWD|USD|VND|ZAR|TL|Ft|(?i:rs|kr|lei|eur|euros?|dollars?|pounds?))",
        // In English, German, French, Spanish and Italian.
        month =
            "(?i:jan(?:uary?|vier|v)?|enero|ene|gennaio|gen|feb(?:ruary?|rero|braio)?|f[ée]vr(?:ier)?|"
            "mar(?:ch|s|zo)?|märz|mrz|apr(?:ile?)?|avr(?:il)?|abr(?:il)?|may|mai|mayo|maggio|mag|"
            "june?|juni|juin|junio|giugno|giu|july?|juli|juil(?:let)?|julio|luglio|lug|"
            "aug(?:ust)?|août|agosto|sept?(?:i?embre|ember)?|settembre|o[ck]t(?:ober|obre|ubre)?|ottobre|ott|"
            "nov(?:i?embre|ember)?|de[cz](?:ember)?|déc(?:embre)?|dic(?:i?embre)?)",
        moment = R"(\d+(?:st|nd|rd|th|er|\.)?\s+(?:de\s+)?)" + month + R"(\b|\b)" + month +
                 R"(\.?\s+\d+|\d\d?(?::\d\d)?\s?(?i:[ap]\.?m)\b|\d{4}-\d\d-\d\d|^\d\d?:\d\d\b)";
    static const RE2 told(R"(((?:\p{Sc}|\b)" + currency + R"()\.?\s*)" + amount + "|" + amount +
                          R"((?:\s*(?:[A-Z]{0,3}\p{Sc}|)" + currency +
                          R"(\b|(?i:zł|kč|руб)|[元円원])|[.,][-–])|)" +
                          R"(\d[\d.,'’]*[.,]\d\d\b|(?i:\bpay\s+))" + amount + "|" + moment + ")"),
        toldByNews("(" + moment + ")");
    std::string kept;
    re2::StringPiece rest(name);
    for (re2::StringPiece each; RE2::FindAndConsume(&rest, isNews ? toldByNews : told, &each);) kept += each;
    if (isNews) RE2::GlobalReplace(&name, R"(\P{L}+)", " ");
    std::erase_if(name, [](char each) { return std::string_view("0123456789.,").contains(each); });
    return name + kept;
}

// Whose the only one of that name is. A listing doesn't tell it of an element without look-alikes.
std::string otherRecord(base::Context& ctx, PageCore& page, Target target) {
    if (target.Near.empty()) return "";
    target.Near.clear();
    const auto only = Find(ctx, page, target, Purpose::Press);
    if (!only || only->State != "found") return "";
    const auto who = AskAbout(ctx, page, only->Matches.front(), {"identify"});
    const auto record = who ? TextAt(*who, "record") : "";
    return record.empty() ? "" : ": the only one belongs to " + text::Quote(record);
}

}  // namespace

base::Result<> Vet(base::Context& ctx, PageCore& page, const Element& element) {
    if (!element.Vet && element.Called.empty()) return {};
    const auto who = TRY(AskAbout(ctx, page, element, {"who"}));
    const Identity now{.State = "found",
                       .Role = TextAt(who, "role"),
                       .Name = TextAt(who, "name"),
                       .Kind = TextAt(who, "kind")};
    const bool isNews = FlagAt(who, "showsNews");
    if (!element.Called.empty() && withoutCounts(now.Name, isNews) != withoutCounts(element.Called, isNews))
        return base::Error(fmt::format("{} {} has come in place of {}: it was not pressed", now.Role,
                                       text::Quote(now.Name), text::Quote(element.Called)));
    return element.Vet ? element.Vet(now) : base::Result<>();
}

base::Result<Search> Find(base::Context& ctx, PageCore& page, const Target& target, Purpose purpose,
                          std::string_view option) {
    auto best = TRY(askFrames(ctx, page, target, purpose, option));
    if (target.Mark > 0 || best.Rank <= sameName) return best.Found;
    // A better one may be known by its listener only, or lie in a closed root.
    TRY(DiscoverAll(ctx, page));
    return TRY(askFrames(ctx, page, target, purpose, option)).Found;
}

base::Error NotFound(base::Context& ctx, PageCore& page, const Target& target, const Search& search) {
    const auto what = target.Describe();
    TargetError error;
    if (search.State == "invalid")
        return base::Error(fmt::format("{} is not a valid CSS selector: {}", text::Quote(what), search.Detail));
    if (search.State == "ambiguous") {
        error.Message = fmt::format("{} elements are called {}; pick one by its mark", search.Count, what);
        error.Items = candidates(ctx, page, search);
    } else if (search.State == "gone") {
        error.Message = what + " is gone: the page has changed since it was listed";
        error.Gone = true;
    } else {
        error.Message = search.State == "hidden"
                            ? what + " is not visible: first open the menu, tab or section that holds it"
                            : "nothing matches " + what + otherRecord(ctx, page, target);
        error.Missing = true;
    }
    return base::Error::Of(std::move(error));
}

base::Result<Element> AwaitTarget(base::Context& ctx, PageCore& page, const Target& target, Purpose purpose,
                                  Acted& acted, std::string_view option) {
    const auto deadline = Clock::now() + TimeToBeReady;
    for (;; acted.Tries++) {
        if (page.HeldByPerson) return ErrHeld;
        const auto search = Find(ctx, page, target, purpose, option);
        const bool late = Clock::now() >= deadline;
        if (!search && (late || !search.error().Is(ErrDocumentChanged))) return search.error();
        if (search && search->State == "found") {
            const auto who = TRY(AskAbout(ctx, page, search->Matches.front(), {"who"}));
            acted.Role = TextAt(who, "role");
            acted.Name = TextAt(who, "name");
            acted.Count = search->Count;
            auto element = search->Matches.front();
            element.Vet = target.Vet;
            element.Called = target.Called;
            element.Whole = target.Whole;
            element.Add = target.Add;
            TRY(Vet(ctx, page, element));
            return element;
        }
        if (search && (late || (search->State != "missing" && search->State != "hidden")))
            return NotFound(ctx, page, target, *search);
        if (search && search->State == "hidden" && !search->Matches.empty()) {
            // It may lie in a menu that opens under the pointer.
            const auto& hidden = search->Matches.front();
            const auto spot =
                TRY(Reach(ctx, page, {hidden.Frame, TRY(AskAbout(ctx, page, hidden, {"hoverSpot"}))}));
            if (TextAt(spot.Value, "state") == "ready")
                TRY(page.Session.Call(ctx, "Input.dispatchMouseEvent",
                                      {{"type", "mouseMoved"},
                                       {"x", NumberAt(spot.Value, "x")},
                                       {"y", NumberAt(spot.Value, "y")}}));
        }
        TRY(page.Pause(ctx, 100ms));
    }
}

base::Result<Identity> Page::Identify(base::Context& ctx, const Target& target, Purpose purpose,
                                      std::string_view option) {
    if (target.Empty()) return base::Error("nothing to identify");
    const auto search = TRY(Find(ctx, *core, target, purpose, option));
    Identity identity{.State = search.State, .Count = search.Count};
    if (search.State == "ambiguous") identity.Items = candidates(ctx, *core, search);
    if (search.State == "found") {
        const auto who = TRY(AskAbout(ctx, *core, search.Matches.front(), {"identify"}));
        identity.Role = TextAt(who, "role");
        identity.Name = TextAt(who, "name");
        identity.Value = TextAt(who, "value");
        identity.Same = IntAt(who, "same");
        identity.Context = TextAt(who, "context");
        identity.Kind = TextAt(who, "kind");
        identity.Field = TextAt(who, "field");
        identity.Holds = TextAt(who, "holds");
        identity.Under = TextAt(who, "under");
        identity.Place = TextAt(who, "place");
    }
    const auto turn = TRY(core->Marks->Listing.Take(ctx));
    identity.Next = core->Marks->Next;
    return identity;
}

}  // namespace browser

#include "assistant/tools/browser/core/report.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

using namespace std::chrono_literals;
using browser::SnapItem;

constexpr std::string_view nothingChanged = "Nothing on the page changed.";

bool isPressable(const SnapItem& item) {
    return item.Role == "button" || item.Role == "combobox" || item.Role == "clickable";
}

bool searches(const SnapItem& item) {
    static const RE2 search(
        R"((?i)^\W*(search|find|go|show flights|search flights|search hotels|search trains|search buses)\W*$)");
    return RE2::PartialMatch(item.Name, search);
}

bool isDrawnField(const SnapItem& item) {
    static const RE2 field(
        R"((?i)^\W*(from|to|origin|destination|leaving from|going to|flying from|flying to|departure|depart|)"
        R"(departing|return|returning|check[- ]?in|check[- ]?out|where|when|pick[- ]?up|drop[- ]?off|date)\b)");
    return isPressable(item) && !searches(item) && RE2::PartialMatch(item.Name, field);
}

std::string submitOf(const std::vector<SnapItem>& items) {
    for (const auto& item : items)
        if (isPressable(item) && !item.Disabled && searches(item))
            return fmt::format("[{}] {}", item.ID, text::Quote(item.Name));
    return "";
}

bool complains(const std::string& said) {
    static const RE2 complaint(
        R"((?i)\b(required|missing|mandatory|invalid|not valid|incorrect|)"
        R"(please (fill|enter|select|choose|provide|check|tick|accept|agree|confirm|complete)|)"
        R"(enter (a |an |your )?valid|can ?not be (empty|blank)|)"
        R"(must (be|have|contain|include|agree|accept))\b)");
    return RE2::PartialMatch(said, complaint);
}

// After a restart its id leads to another Tab.
bool hasClosed(const BrowserChat& chat, const browser::Tab& tab) {
    return chat.Host.Tab(tab.ID()).get() != &tab;
}

std::string nowAt(const std::string& title, const std::string& address) {
    return fmt::format("Now at {} ({}).", text::Quote(title), address);
}

std::string changeWithinPage(base::Context& ctx, browser::Page& page, const browser::Change& change) {
    const auto news = SnapshotQuick(ctx, page, {.Limit = 30, .OnlyNew = true});
    const bool unchanged = change.Mutations == 0 && news.Items.empty();
    const auto needed = StillNeeded(ctx, page, change, unchanged);
    std::string report(unchanged ? nothingChanged : "The page changed.");
    if (unchanged && needed.empty()) return report;

    if (!change.Title.empty()) report += fmt::format(" Its title is now {}.", text::Quote(change.Title));
    if (const auto texts = JoinTexts(change.Texts, 500); !texts.empty()) report += " New text: " + texts;
    if (!news.Items.empty()) report += "\nNew or changed elements (earlier marks still work):\n" + news.Lines();
    return report + needed;
}

std::string observe(base::Context& ctx, const BrowserChat& chat, browser::Tab& tab,
                    const browser::Change& change) {
    if (const auto dialog = change.Dialog ? tab.PendingDialog() : std::nullopt)
        return fmt::format(
            "The page is showing a {} dialog: {}. Answer it with browser_dialog before anything else on this "
            "page works.",
            dialog->Type, text::Quote(dialog->Message));
    // A sign-in window closes itself. Its opener is no new tab, and "nothing changed" would be untrue.
    if (hasClosed(chat, tab)) return "The tab closed after that.\n" + chat.DescribeTabs();
    if (const auto opened = FollowOpened(ctx, chat, tab, change))
        return fmt::format(
            "It opened a new tab ({}); your browser tools now act on it (browser_switch_tab {} goes back).\n{}",
            opened->Info().Short, tab.Info().Short, PageSummary(ctx, opened->Page()));
    if (change.Opened) return "The page tried to open a new window, but no tab came of it." + BusyNote(change);
    if (change.Navigated || change.SameDocument) return PageSummary(ctx, tab.Page()) + BusyNote(change);
    return changeWithinPage(ctx, tab.Page(), change) + BusyNote(change);
}

}  // namespace

std::string ObserveAfter(base::Context& ctx, const BrowserChat& chat, browser::Tab& tab,
                         const browser::Change& change) {
    auto said = observe(ctx, chat, tab, change);
    const auto notices = text::Join(chat.Host.AwaitDownloads(ctx, chat.SessionID), "\n");
    if (notices.empty()) return said;
    return said == nothingChanged ? notices : said + "\n" + notices;
}

std::string StepNote(base::Context& ctx, const BrowserChat& chat, browser::Tab& tab,
                     const browser::Change& change) {
    if (change.Dialog) return " (the page showed a dialog)";
    if (hasClosed(chat, tab)) return " (the tab closed)";
    if (const auto opened = FollowOpened(ctx, chat, tab, change)) {
        const auto info = opened->Info();
        return fmt::format(" (opened tab {}, {})", info.Short, text::Quote(info.Title));
    }
    return change.Navigated ? fmt::format(" (now at {})", text::Quote(tab.Page().Title(ctx))) : "";
}

browser::TabPtr FollowOpened(base::Context& ctx, const BrowserChat& chat, const browser::Tab& tab,
                             const browser::Change& change) {
    const auto unswitched = [&] { return chat.Host.CurrentAgentTab(chat.SessionID) == tab.ID(); };
    base::Context brief(ctx, 2s);
    while (change.Opened && unswitched())
        if (!brief.Sleep(20ms)) break;
    const auto opened = chat.CurrentTab();
    if (!opened || opened->ID() == tab.ID()) return nullptr;
    opened->Settle(ctx, 3s);
    chat.Host.DropNewTabNotices(chat.SessionID);
    return opened;
}

browser::Snapshot SnapshotQuick(base::Context& ctx, browser::Page& page, browser::SnapshotOptions options) {
    base::Context brief(ctx, 3s);
    return page.Snapshot(brief, options).value_or(browser::Snapshot());
}

std::string PageSummary(base::Context& ctx, browser::Page& page, int limit, int preview) {
    base::Context brief(ctx, 4s);
    const auto listing = page.Snapshot(brief, {.Limit = limit, .Beyond = 10});
    if (!listing) {
        base::Context briefer(ctx, 1s);
        return nowAt(page.Title(briefer), page.URL(briefer));
    }
    auto summary = nowAt(listing->Title, listing->URL);
    if (const auto start = preview > 0 ? page.Preview(brief, preview) : ""; !start.empty())
        summary += "\nText: " + start;
    if (listing->Items.empty()) return summary + "\nNo interactive elements." + FramesNote(brief, page);

    const auto all = [&] { return page.Snapshot(brief, {.Limit = 1500}).value_or(browser::Snapshot()).Items; };
    summary += "\nElements (act with mark=N):\n" + listing->Lines() + OneTurnFormNote(listing->Items, all);
    return summary + FramesNote(brief, page);
}

std::string StillNeeded(base::Context& ctx, browser::Page& page, const browser::Change& change,
                        bool unchanged) {
    if (!std::ranges::any_of(change.Texts, complains) && !(change.Submitted && unchanged)) return "";
    const auto needed = SnapshotQuick(ctx, page, {.Limit = 30, .Needs = true});
    if (needed.Items.empty()) return "";
    return "\nFields the form still wants (fill or tick them, then press again):\n" + needed.Lines();
}

std::string OneTurnFormNote(const std::vector<SnapItem>& listed,
                            const std::function<std::vector<SnapItem>()>& all) {
    std::vector<std::string> fields;
    for (const auto& item : listed)
        if (fields.size() < 6 && isDrawnField(item))
            fields.push_back(fmt::format("[{}] {}", item.ID, text::Quote(ShortName(item.Name, 3))));
    if (fields.size() < 2) return "";

    auto submit = submitOf(listed);
    if (submit.empty() && all) submit = submitOf(all());
    if (submit.empty())
        submit = R"(its button by name (browser_click name "Search", or the button's own word))";
    return fmt::format(
        "\nFields drawn as buttons: {}. browser_type takes text on each (it opens the field and types; add "
        "choose to pick a suggestion, or give a date as YYYY-MM-DD), so fill them all and then press {} in ONE "
        "turn.",
        text::Join(fields, ", "), submit);
}

std::string FramesNote(base::Context& ctx, browser::Page& page) {
    const auto sites = page.OtherSitesFrames(ctx);
    if (sites.empty()) return "";
    return fmt::format(
        "\nIt shows frames from {}: what is in them is not listed here (browser_screenshot shows it).",
        text::Join(sites, ", "));
}

std::string BusyNote(const browser::Change& change) {
    if (!change.StillChanging) return "";
    return fmt::format("\n(The page was still changing after {}; content may still be arriving.)",
                       RoughDuration(change.Took));
}

std::string ActedText(std::string_view verb, const browser::Acted& acted) {
    auto said = fmt::format("{}{} {}", DismissedNote(acted.Dismissed), verb, acted.Label());
    if (acted.Count >= 2) said += fmt::format(" (the first visible of {} matches)", acted.Count);
    if (acted.Tries > 1 && acted.Dismissed.empty()) said += " after waiting for it to be ready";
    return said + ".";
}

std::string DismissedNote(const std::vector<std::string>& covers) {
    return covers.empty() ? "" : fmt::format("Closed {} that covered it. ", text::Join(covers, ", then "));
}

std::string JoinTexts(const std::vector<std::string>& texts, std::size_t limit) {
    std::string joined;
    for (const auto& each : texts) {
        joined += (joined.empty() ? "" : " · ") + each;
        if (text::CountRunes(joined) >= limit) break;
    }
    return text::Abridge(joined, limit);
}

std::string ShortName(std::string_view name, std::size_t words) {
    const auto all = text::Words(name);
    if (all.size() <= words) return std::string(name);
    return text::Join({all.begin(), all.begin() + words}, " ") + "…";
}

std::string RoughDuration(browser::Duration took) { return base::DurationText((took + 50ms) / 100ms * 100ms); }

}  // namespace tools

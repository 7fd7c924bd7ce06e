#include "assistant/tools/browser/core/chat.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

constexpr int longestName = 80;

browser::TabPtr noted(base::Context& ctx, browser::AgentView view) {
    if (const auto* notes = ctx.Get<BrowserNotes*>()) (*notes)->Add(view.Notice);
    return std::move(view.Tab);
}

std::string_view ownerOf(const browser::TabInfo& tab, const std::string& session) {
    if (tab.Owner == session) return "your tab";
    return tab.Owner.empty() ? "the person's tab" : "another task's tab";
}

}  // namespace

void BrowserNotes::Add(const std::string& note) {
    if (text::Trim(note).empty()) return;
    std::lock_guard lock(mutex);
    if (std::ranges::find(notes, note) == notes.end()) notes.push_back(note);
}

std::string BrowserNotes::Joined() const {
    std::lock_guard lock(mutex);
    return text::Join(notes, "\n");
}

base::Result<browser::TabPtr> BrowserChat::AgentTab(base::Context& ctx) const {
    return noted(ctx, TRY(Host.AgentTab(ctx, SessionID)));
}

base::Result<browser::TabPtr> BrowserChat::ActTab(base::Context& ctx, const Arguments& arguments) const {
    if (const auto id = TrimmedString(arguments, "tab"); !id.empty()) {
        TRY(Host.EnsureTabs(ctx, SessionID));
        TRY(Host.AgentUseTab(SessionID, id));
    }
    return AgentTab(ctx);
}

base::Result<browser::TabPtr> BrowserChat::ReadTab(base::Context& ctx, const Arguments& arguments) const {
    const auto id = TrimmedString(arguments, "tab");
    if (id.empty()) return AgentTab(ctx);
    return noted(ctx, TRY(Host.AgentPeek(ctx, SessionID, id)));
}

browser::TabPtr BrowserChat::CurrentTab() const { return Host.Tab(Host.CurrentAgentTab(SessionID)); }

std::string BrowserChat::CurrentAddress(base::Context& ctx) const {
    const auto tab = CurrentTab();
    return tab ? PageAddress(ctx, tab->Page()) : "";
}

std::string BrowserChat::DescribeTabs() const {
    const auto [tabs, current] = Host.TabsFor(SessionID);
    if (tabs.empty()) return "No tabs are open.";
    std::string listing;
    for (const auto& tab : tabs) {
        listing += fmt::format("{} {}  {}  {}  — {}", tab.ID == current ? "*" : " ", tab.Short,
                               text::Quote(tab.Title.empty() ? "(untitled)" : tab.Title), tab.URL,
                               ownerOf(tab, SessionID));
        if (tab.Control.Holder == "user") listing += ", the person is using it";
        if (tab.Dialog) listing += fmt::format(", showing a {} dialog", tab.Dialog->Type);
        listing += '\n';
    }
    return listing + "* = the tab your browser tools act on.";
}

std::string PageAddress(base::Context& ctx, browser::Page& page) {
    base::Context brief(ctx, 1s);
    return page.URL(brief);
}

browser::Identity IdentifyQuick(base::Context& ctx, browser::Page& page, const browser::Target& target,
                                browser::Purpose purpose, std::string_view option) {
    base::Context brief(ctx, 1500ms);
    return page.Identify(brief, target, purpose, option).value_or(browser::Identity());
}

browser::Identity AimOf(base::Context& ctx, const BrowserChat& chat, const std::string& id,
                        const browser::Target& target, browser::Purpose purpose) {
    const auto tab = id.empty() ? chat.CurrentTab() : chat.Host.Tab(chat.Host.ResolveTabID(id));
    if (!tab || target.Empty() || tab->PendingDialog()) return {};  // under a dialog no page answers
    const auto found = IdentifyQuick(ctx, tab->Page(), target, purpose);
    return found.State == "found" ? found : browser::Identity();
}

std::string InWords(const browser::Identity& element) {
    const auto quoted = [](const std::string& text) { return text::Quote(text::Abridge(text, longestName)); };
    const auto described = element.Role + " " + quoted(element.Name);
    return element.Context.empty() ? described : described + " in " + quoted(element.Context);
}

}  // namespace tools

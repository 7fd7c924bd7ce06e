// One chat's share of the browser, as its tools reach it.
#pragma once
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/ask_model.h"
#include "assistant/browser/host.h"
#include "assistant/tool.h"
#include "base/time.h"

namespace tools {

class ActionLog;

// What the browser has to tell the model besides one call's answer. A pointer to it travels in the call's
// Context. Safe to use from several threads.
class BrowserNotes {
public:
    void Add(const std::string& note);  // unless it is blank, or there already
    std::string Joined() const;

private:
    mutable std::mutex mutex;
    std::vector<std::string> notes;
};

// Cheap to copy, and safe to use from several threads.
struct BrowserChat {
    browser::Host& Host;
    ActionLog& Log;
    std::string SessionID;                             // never blank
    std::function<void(const std::string&)> OnShot{};  // may be empty
    assistant::AskModel Ask = assistant::AskNobody;    // the run's model
    base::Time Asked = base::Time::Now();              // a chat has a new one for each of the person's messages

    // These three start the browser, wait while the person holds the tab, and add its notices to the call's.
    base::Result<browser::TabPtr> AgentTab(base::Context& ctx) const;
    // The tab that the argument "tab" names, else the current one. Only ActTab makes it current.
    base::Result<browser::TabPtr> ActTab(base::Context& ctx, const assistant::Arguments& arguments) const;
    base::Result<browser::TabPtr> ReadTab(base::Context& ctx, const assistant::Arguments& arguments) const;

    browser::TabPtr CurrentTab() const;                    // null when there is none; starts nothing
    std::string CurrentAddress(base::Context& ctx) const;  // empty when there is none
    std::string DescribeTabs() const;
};

// These never fail and take a moment at most: what can't be read is empty.
std::string PageAddress(base::Context& ctx, browser::Page& page);
browser::Identity IdentifyQuick(base::Context& ctx, browser::Page& page, const browser::Target& target,
                                browser::Purpose purpose = browser::Purpose::Press,
                                std::string_view option = {});
// What the target means now, for the person who is asked about it: to them a mark or a selector says nothing,
// and a name may be only the beginning. In the tab of that id, else in the current one. Without a Name when
// that shows no such element, or several.
browser::Identity AimOf(base::Context& ctx, const BrowserChat& chat, const std::string& tab,
                        const browser::Target& target, browser::Purpose purpose);
std::string InWords(const browser::Identity& element);  // `button "Reserve" in "19:00"`

}  // namespace tools

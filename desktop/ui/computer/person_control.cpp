#include "desktop/ui/computer/person_control.h"

#include "assistant/screen/controller.h"
#include "config/browser.h"

namespace ui {
namespace {

constexpr std::chrono::seconds fixLimit{25};  // less than a command has: the page must still be answered

base::Result<browser::Position> browserLocator(const browser::Locator& locate, base::Context& ctx) {
    if (const auto fake = config::FakeLocation(); !fake.empty()) return browser::ParsePosition(fake);
    if (!locate) return base::Error("this computer's location can't be found");
    base::Context limited(ctx, fixLimit);
    return locate(limited);
}

}  // namespace

void WatchPersonControl(browser::Host& host, ComputerScopes& scopes, const RunRegistry& runs,
                        PersonHolds& holds, browser::Locator locate) {
    host.SetTaskRunning(std::bind_front(&RunRegistry::Running, &runs));
    host.SetLocator(std::bind_front(browserLocator, std::move(locate)));
    host.OnControl([&holds, &host](const browser::ControlChange& change) {
        const auto key = "browser:" + change.Tab;
        if (!change.Held)
            holds.HandedBack(change.Session, key, change.ToolWaiting ? "" : change.Summary);
        else if (host.Tab(change.Tab))  // one that closed under the person's click would never come back
            holds.TookUntilIdle(change.Session, key, "the browser");
    });
    holds.AddHandBack(std::bind_front(&browser::Host::HandBackSession, &host));
    holds.AddHandBack([&scopes](const std::string& chatID, const std::string&) {
        if (const auto controller = scopes.ExistingController(chatID)) controller->HandBack();
    });
}

}  // namespace ui

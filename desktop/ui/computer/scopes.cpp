#include "desktop/ui/computer/scopes.h"

#include "assistant/screen/controller.h"
#include "base/text.h"
#include "desktop/ui/computer/holds.h"

namespace ui {
namespace {

constexpr std::size_t keptUnused = 50;

}  // namespace

ComputerScopes::ComputerScopes(screen::Computer& computer, PersonHolds& holds)
    : computer(computer), holds(holds) {}

std::string ComputerScopes::ScopeFor(std::string_view chatID) { return readChat(chatID).Scope; }

void ComputerScopes::SetScope(std::string_view chatID, std::string_view scope) {
    std::lock_guard lock(mutex);
    auto& found = chatLocked(chatID);
    found.Scope = scope;
    if (found.Controller) found.Controller->SetScope(scope);
}

bool ComputerScopes::BrowsingFor(std::string_view chatID) {
    const auto found = readChat(chatID);
    return found.Scope != screen::ScopeNone || found.Browsing;
}

void ComputerScopes::SetBrowsing(std::string_view chatID, bool on) {
    std::lock_guard lock(mutex);
    chatLocked(chatID).Browsing = on;
}

ComputerScopes::Controller ComputerScopes::EnsureController(std::string_view chatID) {
    std::vector<Controller> unused;  // they end after the lock: one may still be telling of its last hold
    std::lock_guard lock(mutex);
    auto& found = chatLocked(chatID);
    if (!found.Controller) {
        unused = takeUnusedLocked();
        found.Controller = std::make_shared<screen::Controller>(computer);
        found.Controller->SetOnHold(
            [&holds = holds, id = std::string(text::Trim(chatID))](const screen::HoldChange& change) {
                if (change.Held)
                    holds.TookUntilIdle(id, "screen", "the screen", change.ResumesAfterIdle);
                else
                    holds.HandedBack(id, "screen", change.Summary);
            });
    }
    found.Controller->SetScope(found.Scope);
    return found.Controller;
}

ComputerScopes::Controller ComputerScopes::ExistingController(std::string_view chatID) {
    return readChat(chatID).Controller;
}

bool ComputerScopes::HeldScreen(std::string_view chatID) {
    const auto controller = ExistingController(chatID);
    return controller && controller->HeldByPerson();
}

ComputerScopes::chat ComputerScopes::readChat(std::string_view chatID) {
    std::lock_guard lock(mutex);
    const auto found = chats.find(text::Trim(chatID));
    return found == chats.end() ? chat() : found->second;
}

// Of the chats without a run that are as they began. Each controller is small, but there is one for every chat.
std::vector<ComputerScopes::Controller> ComputerScopes::takeUnusedLocked() {
    std::vector<Controller> unused;
    if (chats.size() <= keptUnused) return unused;
    std::erase_if(chats, [&](auto& each) {
        auto& [scope, browsing, controller] = each.second;
        if (scope != screen::ScopeFull || browsing || controller.use_count() != 1 || controller->Stopped() ||
            controller->HeldByPerson())
            return false;
        unused.push_back(std::move(controller));
        return true;
    });
    return unused;
}

ComputerScopes::chat& ComputerScopes::chatLocked(std::string_view chatID) {
    return chats[std::string(text::Trim(chatID))];
}

}  // namespace ui

// How far each chat's agent may reach beyond its files, and its one screen controller.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace screen {
struct Computer;
class Controller;
}  // namespace screen

namespace ui {

class PersonHolds;

// A scope is one of the controller's: "none", "screen" or "full". A chat begins with "full", and browsing. Ids
// count without the blanks around them. Safe to use from several threads; what it is given must outlive it.
class ComputerScopes {
public:
    using Controller = std::shared_ptr<screen::Controller>;

    ComputerScopes(screen::Computer& computer, PersonHolds& holds);

    std::string ScopeFor(std::string_view chatID);
    void SetScope(std::string_view chatID, std::string_view scope);
    bool BrowsingFor(std::string_view chatID);
    void SetBrowsing(std::string_view chatID, bool on);

    Controller EnsureController(std::string_view chatID);  // which also ends a stop, unless the scope is "none"
    Controller ExistingController(std::string_view chatID);  // may be null
    bool HeldScreen(std::string_view chatID);

private:
    struct chat {
        std::string Scope = "full";
        bool Browsing = false;  // counts only with the scope "none"
        ComputerScopes::Controller Controller;
    };
    chat readChat(std::string_view chatID);
    chat& chatLocked(std::string_view chatID);
    std::vector<Controller> takeUnusedLocked();

    screen::Computer& computer;
    PersonHolds& holds;

    // Guarded by mutex, which comes before a controller's.
    std::mutex mutex;
    std::map<std::string, chat, std::less<>> chats;
};

}  // namespace ui

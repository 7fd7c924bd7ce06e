/*
 * Describes the menu bar and the status item's menu as data: an entry has a title, a shortcut key,
 * and either a callback from Commands or a role that the native layer carries out. Entries that
 * open a page bind its path to a copy of Commands::Open, so they do not refer back to the Commands
 * object.
 */
#include "desktop/cmd/app/menus.h"

#include "config/version.h"

namespace app {

// Hide and Hide Others both give 'h', and only their roles differ. Redo is told from Undo by its
// capital 'Z'. A key of 0 stands where an entry has no shortcut.
std::vector<native::Menu> MainMenu(const Commands& commands) {
    using enum native::Role;
    // clang-format off
    return {
        {"KovoWenlo", {
            {"About KovoWenlo", 0, [] { native::ShowAbout(config::Version()); }},
            {.Role = Separator},
            {"Settings...", ',', std::bind_front(commands.Open, "/settings")},
            {.Role = Separator},
            {"Hide KovoWenlo", 'h', {}, Hide},
            {"Hide Others", 'h', {}, HideOthers},
            {"Show All", 0, {}, ShowAll},
            {.Role = Separator},
            {"Quit KovoWenlo", 'q', commands.Quit},
        }},
        {"File", {
            {"New Palvo Task", 'n', std::bind_front(commands.Open, "/new-task")},
            {.Role = Separator},
            {"Close Window", 'w', {}, CloseWindow},
        }},
        {"Edit", {
            {"Undo", 'z', {}, Undo},
            {"Redo", 'Z', {}, Redo},
            {.Role = Separator},
            {"Cut", 'x', {}, Cut},
            {"Copy", 'c', {}, Copy},
            {"Paste", 'v', {}, Paste},
            {"Select All", 'a', {}, SelectAll},
        }},
        {"Window", {
            {"Minimize", 'm', {}, Minimize},
            {"Zoom", 0, {}, Zoom},
            {.Role = Separator},
            {"Bring All to Front", 0, {}, BringAllToFront},
        }},
        {"Help", {
            {"KovoWenlo Help", '?', std::bind_front(commands.Open, "/settings?section=help")},
        }},
    };
    // clang-format on
}

std::vector<native::MenuItem> StatusMenu(const Commands& commands, bool updateAvailable) {
    std::vector<native::MenuItem> items{
        {"Open KovoWenlo", 0, commands.Show},
        {"Settings", ',', std::bind_front(commands.Open, "/settings")},
        {"Scheduled", 0, std::bind_front(commands.Open, "/scheduled")},
        native::Separator,
    };
    // The first added entry has a title and no callback, so it only informs. The closing separator
    // keeps Quit in a group of its own.
    if (updateAvailable)
        items.insert(
            items.end(),
            {{"An update is available"}, {"Restart to update", 0, commands.Update}, native::Separator});
    items.push_back({"Quit KovoWenlo", 'q', commands.Quit});
    return items;
}

}  // namespace app

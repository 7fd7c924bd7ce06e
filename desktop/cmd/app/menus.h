// The main menu and the status item's.
#pragma once
#include "desktop/native/native.h"

namespace app {

struct Commands {
    std::function<void()> Show;
    std::function<void(const std::string& path)> Open;
    std::function<void()> Update;
    std::function<void()> Quit;
};

std::vector<native::Menu> MainMenu(const Commands& commands);
std::vector<native::MenuItem> StatusMenu(const Commands& commands, bool updateAvailable);

}  // namespace app

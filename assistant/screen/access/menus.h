// An application's menus: listing them and choosing an item, without the pointer.
#pragma once
#include "assistant/screen/access/reader.h"

namespace screen {

// The items of one menu, in three lists of one length.
struct MenuLevel {
    std::vector<AXRef> Items;
    std::vector<std::string> Titles;
    std::vector<bool> Enabled;
};
MenuLevel LevelOf(AXReader& reader, const AXRef& menu);

// `menu` is "*" for the menu bar's titles, or a path.
base::Result<> ReadMenus(AXReader& reader, const AXRef& root, std::string_view menu, AXSnapshot& snapshot);
base::Result<std::string> ChooseMenuItem(AXReader reader, const AXApp& app,
                                         const std::vector<std::string>& path);

}  // namespace screen

// What a browser is told about a file, by its name.
#pragma once
#include <string_view>

namespace ui {

// By the extension, in any letter case. Empty for one that no page is made of.
std::string_view ContentTypeOf(std::string_view name);

}  // namespace ui

// The page (app/), built and taken into the program. Only who links this needs Node to be built.
#pragma once
#include <string_view>

namespace desktop {

std::string_view BuiltPage();  // a tar archive, for ui::ServerOptions::Page

}  // namespace desktop

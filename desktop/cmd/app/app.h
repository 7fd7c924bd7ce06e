// The desktop application, KovoWenlo. app.cpp is its start, application.h what runs then.
#pragma once
#include <span>
#include <string>
#include <string_view>

namespace app {

// Gives the exit status. `page` is the built page's archive.
int Main(std::span<const std::string> words, std::string_view page);

}  // namespace app

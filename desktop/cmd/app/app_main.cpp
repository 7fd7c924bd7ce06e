/*
 * Records the build's version before app::Main runs, and passes on the words without the program's
 * name.
 */
#include <vector>

#include "config/version.h"
#include "desktop/built_page/built_page.h"
#include "desktop/cmd/app/app.h"

int main(int argc, char** argv) {
    config::SetVersion(std::string(config::BuildVersion()));
    return app::Main(std::vector<std::string>(argv + 1, argv + argc), desktop::BuiltPage());
}

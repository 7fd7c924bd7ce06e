// The application as a later release, for the tests to update to.
#include <vector>

#include "config/version.h"
#include "desktop/built_page/built_page.h"
#include "desktop/cmd/app/app.h"

int main(int argc, char** argv) {
    config::SetVersion("99.0.0");
    return app::Main(std::vector<std::string>(argv + 1, argv + argc), desktop::BuiltPage());
}

#include <fmt/format.h>

#include <string_view>

#include "cli/serve.h"
#include "config/version.h"
#include "internal/freshconn/freshconn.h"

int main(int argc, char** argv) {
    config::SetVersion(std::string(config::BuildVersion()));
    freshconn::InstallDNSFallback();
    if (argc != 2 || (std::string_view(argv[1]) != "serve" && std::string_view(argv[1]) != "start")) {
        fmt::print(stderr, "Usage: kovowenlo serve\n");
        return 1;
    }
    if (auto served = cli::RunServer(); !served) {
        fmt::print(stderr, "Error: {}\n", served.error().Text());
        return 1;
    }
}

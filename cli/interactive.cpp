#include "cli/interactive.h"

#include <fmt/format.h>

#include <iostream>

namespace cli {

base::Result<> generateInteractive(base::Context& ctx, runOptions options) {
    for (std::string line; fmt::print(">>> "), std::fflush(stdout), std::getline(std::cin, line);) {
        options.Messages.push_back({.Role = "user", .Content = line});
        if (auto answer = TRY(chat(ctx, options))) options.Messages.push_back(*answer);
    }
    return {};
}

}  // namespace cli

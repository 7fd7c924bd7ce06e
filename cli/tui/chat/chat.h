// The terminal chat: the person writes, and the agent works. Begin with Run, and read on in model.h.
#pragma once
#include <unistd.h>

#include <string>
#include <vector>

#include "cli/tui/chat/options.h"

namespace cli::tui::chat {

struct Result {
    std::string ChatID;
    std::vector<sdk::Message> Messages;  // the conversation at the end
};

// On the terminal of these descriptors, until the person leaves. Every run has ended when it returns.
base::Result<Result> Run(base::Context& ctx, Options options, int input = STDIN_FILENO,
                         int output = STDOUT_FILENO);

}  // namespace cli::tui::chat

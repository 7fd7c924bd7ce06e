// Makes the message for the model out of what the person has written.
#pragma once
#include <string>

#include "cli/tui/chat/composer/composer.h"
#include "cli/tui/chat/options.h"

namespace cli::tui::chat {

struct UserMessage {
    sdk::Message Message;
    std::string Display;  // for the transcript
};

// `text`: the draft's, or the part of it that is for the model. Fails on a file that it names and that can't
// be sent.
base::Result<UserMessage> UserMessageFromInput(const std::string& text, const Draft& draft,
                                               const Options& options);

}  // namespace cli::tui::chat

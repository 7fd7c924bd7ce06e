// Makes the message for the model out of what the person has written.
#pragma once
#include <string>

#include "cli/tui/chat/composer/composer.h"
#include "cli/tui/chat/options.h"

namespace cli::tui::chat {

struct UserMessage {
    sdk::Message Message;
    std::string Display;                // for the transcript
    std::vector<std::string> Problems;  // with files that it names
};

// `text`: the draft's, or the part of it that is for the model. Pictures that it names go along.
UserMessage UserMessageFromInput(const std::string& text, const Draft& draft, const Options& options);

}  // namespace cli::tui::chat

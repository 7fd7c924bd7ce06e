// Shows what the model would be sent next, on a screen that scrolls.
#pragma once
#include <cstdint>
#include <string>

#include "cli/tui/loop.h"
#include "sdk/chat.h"

namespace cli::tui::chat {

std::string PromptTokenText(std::int64_t tokens, std::int64_t window);  // "5321 / 128k tokens"

class Inspector {
public:
    Inspector(sdk::ChatRequest request, std::string estimate)
        : request(std::move(request)), estimate(std::move(estimate)) {}

    bool Press(const term::Key& key);  // false: it is to be closed
    void Scroll(int rows);
    term::Rows Rows(const Screen& screen);

private:
    sdk::ChatRequest request;
    std::string estimate;

    // As it was last drawn.
    term::Rows body;
    int width = 0, shown = 0;
    int scroll = 0;
};

}  // namespace cli::tui::chat

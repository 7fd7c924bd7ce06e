// The box in which the person writes.
#pragma once
#include <string_view>

#include "cli/term/row.h"
#include "cli/tui/chat/composer/composer.h"

namespace cli::tui::chat {

struct InputBox {
    int Width = 80;
    int MostRows = 12;  // of text; of a longer one, those around the cursor are shown
    bool Cursor = true;
    std::string_view Hint{};  // stands in it while it is empty
};
term::Rows InputBoxRows(const Draft& draft, const InputBox& box);

// Something to ask; the same chat always gets the same.
std::string_view EmptyChatHint(std::string_view chatID);

}  // namespace cli::tui::chat

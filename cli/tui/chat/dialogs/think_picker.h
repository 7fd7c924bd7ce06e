// How much the model should think: in words, and as a list to choose from.
#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "cli/term/row.h"
#include "sdk/think.h"

namespace cli::tui::chat {

base::Result<sdk::ThinkValue> ParseThinkValue(std::string_view text);
std::string ThinkValueLabel(const sdk::ThinkValue& value);  // "auto", "on", "off", "high"

class ThinkPicker {
public:
    explicit ThinkPicker(const sdk::ThinkValue& current);

    void Move(int rows);
    std::string_view Selected() const;  // a label
    term::Rows Rows(int room) const;

private:
    int cursor = 0;
};

}  // namespace cli::tui::chat

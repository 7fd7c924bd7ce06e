// A small part of vim's normal mode for the composer: motions, "d" and "c", and one step of undo.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "cli/tui/chat/composer/composer.h"

namespace cli::tui::chat {

class Vim {
public:
    bool Enabled() const { return enabled; }
    void Toggle();
    std::string Mode() const;  // "INSERT", "NORMAL", "NORMAL d"

    // These tell whether the key was for vim. If not, it does what it does without.
    bool Escape();
    bool Type(std::string_view typed, Composer& composer);

private:
    bool command(char key, Composer& composer);
    void applyOperator(char op, std::string_view motion, Composer& composer);

    bool enabled = false;
    bool normal = false;
    char pending = 0;  // the operator that waits for its motion
    std::optional<Draft> undo;
};

}  // namespace cli::tui::chat

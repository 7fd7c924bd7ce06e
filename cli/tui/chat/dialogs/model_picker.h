// The list from which the person chooses the chat's model.
#pragma once
#include <string>
#include <vector>

#include "cli/tui/chat/dialogs/model_option.h"
#include "cli/tui/loop.h"
#include "cli/tui/selector.h"

namespace cli::tui::chat {

// Trimmed, each name once, the recommended ones first.
std::vector<ModelOption> NormalizeModelOptions(std::vector<ModelOption> options);

class ModelPicker {
public:
    // `atStart`: it fills the view, and begins with the current model. `takesUnlisted`: a name that is typed
    // can be chosen too.
    ModelPicker(std::vector<ModelOption> options, const std::string& current, std::string_view filter,
                bool atStart, bool takesUnlisted = false);

    const ModelOption* Selected() const;  // null when nothing matches, or what was typed is chosen
    bool FillsView() const { return atStart; }
    term::Rows Rows(const Screen& screen) const;

    Selector List;

private:
    std::vector<ModelOption> options;
    bool atStart;
};

}  // namespace cli::tui::chat

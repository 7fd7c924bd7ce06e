// Small pieces of the texts about automations.
#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace ui {

std::string Clip(std::string_view text, std::size_t most);  // on one line, and ending in "…" when it is longer
std::string Sentence(std::string_view text);                // with a capital and a full stop
inline std::string ScheduleProblem(const base::Error& error) { return Sentence(error.Text()); }

// A stranger's text for the model, in a block that it cannot close.
std::string FencedData(std::string_view heading, std::string_view language, std::string_view data);

}  // namespace ui

// The forms in which programs that can also write or start something only read. The safe options are listed,
// not the others: those have abbreviations and joined forms, and each new version brings more.
#pragma once
#include <span>
#include <string_view>

#include "assistant/permissions/shell_words.h"

namespace tools {

bool HasSafeForm(std::string_view program, std::span<const assistant::ShellWord> arguments);

}  // namespace tools

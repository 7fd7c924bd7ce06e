// Lets a person write a text in their own editor.
#pragma once
#include <string>

#include "base/error.h"

namespace cli {

// Waits until the editor has ended; gives what it saved, without the line ends at the end.
base::Result<std::string> editInExternalEditor(const std::string& text);

}  // namespace cli

// What a call of the edit tool asks for. Whoever shows it to the person reads it as the tool does.
#pragma once
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace tools {

struct EditReplacement {
    std::string OldText, NewText;
};

struct EditRequest {
    std::vector<EditReplacement> Edits;
    bool ReplaceAll = false;
};

base::Result<EditRequest> ParseEditArgs(const assistant::Arguments& arguments);

}  // namespace tools

// The commands that write a file. None replaces one that exists. Each gives what the person is told.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "cli/tui/chat/transcript/entry.h"
#include "sdk/chat.h"

namespace cli::tui::chat {

base::Result<std::string> WriteStarterAgentsFile(const std::string& workingDir);
// `target`: a path from the working folder; when it is blank, the name is made of the time.
base::Result<std::string> ExportConversation(const std::vector<Entry>& entries, std::string_view model,
                                             const std::string& workingDir, std::string_view target);
base::Result<std::string> SaveRequest(const sdk::ChatRequest& request, const std::string& workingDir,
                                      std::string_view arguments);

}  // namespace cli::tui::chat

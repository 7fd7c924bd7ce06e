// Tool calls in words.
#pragma once
#include <string>
#include <string_view>

#include "assistant/tool.h"

namespace cli::tui::chat {

std::string ToolDisplayName(std::string_view tool);  // "Web Fetch"
// One line, cut where that is too long: Read("src/parse.cpp").
std::string ToolInvocationLabel(std::string_view tool, const assistant::Arguments& arguments);

// The argument when it is a text with more than white space; else empty.
std::string_view RawStringArg(const assistant::Arguments& arguments, std::string_view key);
// What a shell tool is to run, behind its prompt: "$ ls". Empty for other calls.
std::string ShellLine(std::string_view tool, const assistant::Arguments& arguments);
// Each with its value, a text as it is and anything else as JSON; sorted.
std::vector<std::pair<std::string, std::string>> ArgumentTexts(const assistant::Arguments& arguments);

// Whether a call's result says that the person refused it.
bool IsDeniedToolResult(std::string_view result);
// The line in which a shell's result tells that its command failed: "Exit code: 2". Empty when it didn't. For
// the tool that is no error, and the model reads it as any other result.
std::string_view ShellFailure(std::string_view tool, std::string_view result);

}  // namespace cli::tui::chat

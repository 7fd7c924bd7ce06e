// How controls and windows are named to the model. The numbers in brackets are those that it acts by.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "assistant/screen/ports/records.h"

namespace screen {

std::string RoleWord(const AXNode& node);      // text field
std::string ValueWord(const AXNode& node);     // on, or "Ada"; empty for a password
std::string DescribeNode(const AXNode& node);  // [7] text field "Name"
std::string NodeLine(const AXNode& node);      // [7] text field "Name" = "Ada" (focused)
std::string QuoteName(const AXNode& node);     // for the person: "Name", or a text field

std::string WindowName(const Window& window);                  // "Draft" (Notes)
std::string WindowLabel(const AXWindow& window);               // sheet [3] "Save"
std::string WindowList(const std::vector<AXWindow>& windows);  // [1] "Notes", [2] "Draft" (minimized)

// On one line, and of more than `characters` only those and "…".
std::string Clip(std::string_view text, std::size_t characters);
std::string ClipStart(std::string_view text, std::size_t characters);  // keeps the end
std::string QuoteClipped(std::string_view text, std::size_t characters);
std::string Capitalize(std::string_view text);
// " (a, b)" of those words that are not empty; nothing when all are.
std::string StateWords(std::vector<std::string> words);

}  // namespace screen

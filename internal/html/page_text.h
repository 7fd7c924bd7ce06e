// What a web page says, without its markup.
#pragma once
#include <string>
#include <string_view>

namespace html {

std::string Title(std::string_view page);  // empty when it has none
// A line for each paragraph, row and heading; no empty lines, no scripts, styles and drawings.
std::string PlainText(std::string_view page);

}  // namespace html

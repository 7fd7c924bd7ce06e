// Files whose bytes would be noise to the model.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace tools {

inline constexpr std::size_t TellingBytes = 4096;  // as much of a file as is looked at

bool IsText(std::string_view start);
// What the file is, and how it can be read instead. None for a text.
std::optional<base::Error> NotText(std::string_view path, std::string_view start);
std::optional<base::Error> NotText(std::string_view path, int file);
// The tool that looks into a document whose words are packed. Empty for what its name doesn't tell to be one.
std::string_view SearcherOf(std::string_view path);

}  // namespace tools

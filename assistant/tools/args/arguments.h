// Reads a call's arguments. The errors are what the model sees when it calls a tool wrongly.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "assistant/tools/args/schema.h"

namespace tools {

// The text as it was sent, blanks around it included; an error when it is missing, blank or no text.
base::Result<std::string> RequiredString(const Arguments& arguments, std::string_view key);
base::Result<std::string> RequiredTrimmed(const Arguments& arguments, std::string_view key);
// The text that was sent, also an empty one; none for anything else.
std::optional<std::string> AnyString(const Arguments& arguments, std::string_view key);

// These never fail: what is missing, blank or of another kind gives the fallback.
std::string OptionalString(const Arguments& arguments, std::string_view key, std::string_view fallback = {});
std::string TrimmedString(const Arguments& arguments, std::string_view key, std::string_view fallback = {});
bool OptionalBool(const Arguments& arguments, std::string_view key, bool fallback = false);
// Any number, cut toward zero.
std::int64_t OptionalInt(const Arguments& arguments, std::string_view key, std::int64_t fallback = 0);
// The same as an int. A huge one stays huge: wrapped around, a mark would mean another element.
int SmallInt(const Arguments& arguments, std::string_view key, int fallback = 0);
// Also a text that holds a number.
double OptionalFloat(const Arguments& arguments, std::string_view key, double fallback = 0);
// The texts of a list that aren't blank; a single text counts as a list of one.
std::vector<std::string> OptionalStringSlice(const Arguments& arguments, std::string_view key);

// A whole number, or a text that holds one. None when it is missing or a blank text; anything else is an error.
base::Result<std::optional<std::int64_t>> IntReadArg(const Arguments& arguments, std::string_view key);

// For the summary of a call: trimmed, and of more than 60 bytes only "…" and the end.
std::string ShortPath(std::string_view path);

}  // namespace tools

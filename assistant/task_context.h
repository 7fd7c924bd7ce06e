// What the program tells the model of a task. It stands in front of the person's words and in one message with
// them, so that each request of a chat begins like the one before it, and the provider can keep that cached.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "sdk/message.h"

namespace assistant {

// Without a context, only the words.
std::string WithTaskContext(std::string_view context, std::string_view words);
std::string_view WithoutTaskContext(std::string_view message);
bool HasTaskContext(const std::vector<sdk::Message>& conversation);
// Whether the latest word on it was just this. A section is known by its first line, up to a colon or a
// bracket.
bool IsTold(const std::vector<sdk::Message>& conversation, std::string_view section);
// The line that a section ends with: one that has only lost its last words would seem to have been told
// already. By it the section is known, too, since a project's own instructions may well have a line like its
// heading.
std::string EndOfSection(std::string_view heading);
// The section, unless it was told. Where the conversation knows another one of that heading, with the words
// that take that back, also when there is none any more.
std::string ToTell(const std::vector<sdk::Message>& conversation, std::string_view heading,
                   std::string section);

}  // namespace assistant

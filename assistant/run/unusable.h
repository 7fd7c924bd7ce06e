// Answers of a model that can't be used or mean something else than they seem to.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

// The tool that an answer calls which is nothing but a call, as JSON or in the words of some model's template;
// else empty.
std::string CallWrittenAsText(std::string_view answer, const std::vector<std::string>& offered);
// Whether its end asks the person something.
bool AsksSomething(std::string_view answer);

}  // namespace assistant

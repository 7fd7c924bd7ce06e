// What a model can do, in one word: "completion", "tools", "vision", "video".
#pragma once
#include <string>

namespace schema::model {

using Capability = std::string;

}  // namespace schema::model

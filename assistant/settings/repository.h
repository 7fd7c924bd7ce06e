// What a project says of itself.
#pragma once
#include <string>

namespace assistant {

// Whether the folder or one above it holds a ".git".
bool IsGitRepository(const std::string& path);

}  // namespace assistant

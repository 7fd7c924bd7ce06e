// Files whose text goes into a prompt, without anybody having asked for them.
#pragma once
#include <string>

namespace assistant {

// At most the first `size` bytes. Empty for whatever is no regular file or can't be read; and, unless `project`
// is empty, for a file that is reached through a link which leads out of that folder.
std::string ReadPlainFile(const std::string& project, const std::string& path, std::size_t size);

}  // namespace assistant

// Pictures and sounds that a prompt names by their paths.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "sdk/message.h"

namespace cli {

struct FileData {
    std::string Text;  // without the paths of the files that were read
    std::vector<sdk::ImageData> Files;
};
// Reads every file that `text` names and that exists, and says so on standard error. Blanks in a path may be
// escaped as for a shell.
base::Result<FileData> extractFileData(std::string text);
// The paths in `text` that could lead to such files, as they were written.
std::vector<std::string> extractFileNames(std::string_view text);

}  // namespace cli

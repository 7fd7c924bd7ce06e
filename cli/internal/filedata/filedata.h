// Pictures and sounds that a prompt names by their paths or file addresses. Begin with ExtractWithFiles.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "sdk/message.h"

namespace cli::filedata {

struct File {
    std::string Path;
    sdk::ImageData Data;
};

struct Extracted {
    std::string Text;  // without the references to the files that were read
    std::vector<File> Files;
};
// A reference to a file that doesn't exist stays in the text. Any other problem with one fails the whole.
base::Result<Extracted> ExtractWithFiles(std::string_view text);

// What could lead to such a file, as it was written.
std::vector<std::string> References(std::string_view text);
// The path that a reference stands for.
std::string NormalizePath(std::string_view reference);
// Without the backslashes that a shell, or a terminal that a file was dropped on, puts in.
std::string ShellUnescape(std::string_view path);

// The file, when its bytes say that it is a picture or a sound. ErrNotExist when there is none.
base::Result<sdk::ImageData> GetData(const std::string& path);
std::string_view Kind(std::string_view path);  // "audio" or "image", by its name

}  // namespace cli::filedata

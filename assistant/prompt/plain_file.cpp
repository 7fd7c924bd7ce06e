#include "assistant/prompt/plain_file.h"

#include "base/files/confined.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {

std::string ReadPlainFile(const std::string& project, const std::string& path, std::size_t size) {
    const auto info = files::Stat(path);
    if (!info || !info->IsRegular || !files::Confined(project, files::Absolute(path).value_or(path))) return "";
    // One byte more shows whether the cut goes through a character.
    const auto start = files::ReadStart(path, size + 1).value_or("");
    return std::string(text::CutBytes(start, size));
}

}  // namespace assistant

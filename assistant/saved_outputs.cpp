#include "assistant/saved_outputs.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/text_forms.h"

namespace assistant {
namespace {

// In a temporary folder that all accounts share, another one may have taken the name.
base::Result<> makePrivate(const std::string& folder) {
    if (::mkdir(folder.c_str(), 0700) == 0) return {};
    const int error = errno;
    struct ::stat found = {};
    if (error != EEXIST || ::lstat(folder.c_str(), &found) != 0)
        return base::Error::System("create " + folder, error);
    if (!S_ISDIR(found.st_mode) || found.st_uid != ::getuid() || (found.st_mode & 077) != 0)
        return base::Error(folder + " is not this person's alone");
    return {};
}

}  // namespace

std::string SavedOutputsFolder(std::string_view chat) {
    const auto own =
        fmt::format("kovowenlo-{}/{}", ::getuid(), chat.empty() ? "outputs" : text::PlainName(chat));
    return files::Join(files::Absolute(files::TemporaryFolder()).value_or("/tmp"), own);
}

base::Result<files::TemporaryFile> NewSavedOutput(const std::string& folder, std::string_view tool) {
    TRY(makePrivate(std::string(files::Folder(folder))));
    TRY(makePrivate(folder));
    auto path = files::Join(folder, fmt::format("{}-XXXXXX.txt", text::PlainName(tool)));
    const int file = ::mkostemps(path.data(), 4, O_CLOEXEC);
    if (file < 0) return base::Error::System("create " + path, errno);
    return files::TemporaryFile{std::move(path), base::Descriptor(file)};
}

}  // namespace assistant

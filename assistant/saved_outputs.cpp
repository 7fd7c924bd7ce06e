#include "assistant/saved_outputs.h"

#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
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

// Each may have 64 MB; but of long web pages, say, an answer may ask for dozens at once.
constexpr std::size_t alwaysKept = 10;
constexpr std::uint64_t mostKept = 100u << 20;

// What is still written to is locked.
void removeOldest(const std::string& folder) {
    struct output {
        base::Time Date;
        std::string Path;
        std::uint64_t Size;
    };
    std::vector<output> kept;
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>())) {
        const auto path = files::Join(folder, entry.Name);
        if (const auto info = files::LStat(path); info && info->IsRegular)
            kept.emplace_back(info->Modified, path, info->Size);
    }
    std::ranges::sort(kept, std::greater(), &output::Date);
    std::uint64_t together = 0;
    for (std::size_t i = 0; i < kept.size(); i++) {
        together += kept[i].Size;
        if (i < alwaysKept || together <= mostKept) continue;
        const base::Descriptor file(::open(kept[i].Path.c_str(), O_RDONLY | O_CLOEXEC));
        if (::flock(file.Number(), LOCK_EX | LOCK_NB) == 0)
            (void)files::Remove(kept[i].Path);  // or the next time
    }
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
    (void)::flock(file, LOCK_SH);  // nobody else has it
    removeOldest(folder);
    return files::TemporaryFile{std::move(path), base::Descriptor(file)};
}

}  // namespace assistant

#include "assistant/tools/args/root.h"

#include <dirent.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <memory>

#include "base/text.h"

#if defined(__APPLE__)
#define st_mtim st_mtimespec
#define O_PATH O_RDONLY
#endif

namespace tools {
namespace {

constexpr int maxLinks = 40;  // the system's own limit
constexpr int passThrough = O_PATH | O_DIRECTORY | O_CLOEXEC;
constexpr std::size_t temporaryNameBytes = 200;  // with what is added, still a name that the disk takes

base::Error failure(std::string_view step, const std::string& path, int number) {
    if (number != ENOENT) return base::Error::System(fmt::format("{} {}", step, path), number);
    return {base::ErrNotExist,
            path + " does not exist in the working directory; list the directory to find the right path"};
}

// Empty when the entry is no link.
std::string linkTarget(int folder, const std::string& name) {
    char target[PATH_MAX];
    const auto size = ::readlinkat(folder, name.c_str(), target, sizeof target);
    return {target, static_cast<std::size_t>(std::max<ssize_t>(size, 0))};
}

// `ahead` has the next element last.
void pushElements(std::vector<std::string>& ahead, std::string_view path) {
    const auto elements = text::Split(path, "/");
    for (auto element = elements.rbegin(); element != elements.rend(); ++element)
        if (!element->empty() && *element != ".") ahead.emplace_back(*element);
}

}  // namespace

base::Result<Root> Root::Open(const std::string& folder, Without without) {
    base::Descriptor top(::open(folder.c_str(), passThrough));
    if (!top.IsOpen()) return base::Error::System("open " + folder, errno);
    return Root(std::move(top), without);
}

base::Result<Root::place> Root::find(const std::string& path, finalLink link) const {
    if (path.starts_with('/')) return ErrEscapes;
    if (path.contains('\0')) return failure("open", path, EINVAL);

    // ".." goes back to a folder that we hold: the system's ".." may have been moved meanwhile.
    std::vector<base::Descriptor> behind;
    behind.emplace_back(::fcntl(top.Number(), F_DUPFD_CLOEXEC, 0));
    if (!behind.back().IsOpen()) return failure("open", path, errno);
    std::vector<std::string> ahead;
    pushElements(ahead, path);

    for (int links = 0; !ahead.empty();) {
        auto name = std::move(ahead.back());
        ahead.pop_back();
        const int folder = behind.back().Number();
        const bool mayFollow = !ahead.empty() || link == finalLink::Follow;
        if (name == "..") {
            behind.pop_back();
            if (behind.empty()) return ErrEscapes;
        } else if (without == Without::Hidden && name.starts_with('.')) {
            return failure("open", path, ENOENT);
        } else if (const auto target = mayFollow ? linkTarget(folder, name) : ""; !target.empty()) {
            if (target.starts_with('/')) return ErrEscapes;
            if (++links > maxLinks) return failure("open", path, ELOOP);
            pushElements(ahead, target);
        } else if (ahead.empty()) {
            return place{std::move(behind.back()), std::move(name)};
        } else {
            base::Descriptor next(::openat(folder, name.c_str(), passThrough | O_NOFOLLOW));
            if (!next.IsOpen()) return failure("open", path, errno);
            behind.push_back(std::move(next));
        }
    }
    return place{std::move(behind.back()), "."};
}

base::Result<files::Info> Root::stat(const std::string& path, finalLink link) const {
    const auto at = TRY(find(path, link));
    auto info = StatAt(at.Folder.Number(), at.Name);
    if (!info && info.error().Is(base::ErrNotExist)) return failure("stat", path, ENOENT);
    return info;
}

base::Result<files::Info> Root::Stat(const std::string& path) const { return stat(path, finalLink::Follow); }
base::Result<files::Info> Root::LStat(const std::string& path) const { return stat(path, finalLink::Keep); }

base::Result<base::Descriptor> Root::OpenFile(const std::string& path) const {
    const auto at = TRY(find(path, finalLink::Follow));
    base::Descriptor file(::openat(at.Folder.Number(), at.Name.c_str(),
                                   O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!file.IsOpen()) return failure("open", path, errno);
    return file;
}

base::Result<std::vector<files::Entry>> Root::List(const std::string& folder) const {
    const auto opened = TRY(OpenFile(folder));
    return TRY(ListAt(opened.Number()), folder);
}

base::Result<> Root::MakeFolders(const std::string& path) const {
    std::string made;
    for (auto element : text::Split(path, "/")) {
        made = files::Join(made, element);
        const auto at = TRY(find(made, finalLink::Follow));
        if (auto info = StatAt(at.Folder.Number(), at.Name); info && info->IsFolder) continue;
        if (::mkdirat(at.Folder.Number(), at.Name.c_str(), 0755) == 0) continue;
        const int error = errno;
        if (auto info = StatAt(at.Folder.Number(), at.Name); info && info->IsFolder) continue;  // a race
        return failure("mkdir", made, error == EEXIST ? ENOTDIR : error);
    }
    return {};
}

base::Result<> Root::Rename(const std::string& from, const std::string& to) const {
    const auto step = fmt::format("rename {} {}", from, to);
    const auto source = TRY(find(from, finalLink::Keep));
    const auto target = find(to, finalLink::Keep);
    if (!target)
        return target.error().Is(base::ErrNotExist) ? base::Error::System(step, ENOENT) : target.error();
    if (::renameat(source.Folder.Number(), source.Name.c_str(), target->Folder.Number(),
                   target->Name.c_str()) != 0)
        return base::Error::System(step, errno);
    return {};
}

base::Result<> Root::Remove(const std::string& path) const {
    const auto at = TRY(find(path, finalLink::Keep));
    const auto info = StatAt(at.Folder.Number(), at.Name);
    if (::unlinkat(at.Folder.Number(), at.Name.c_str(), info && info->IsFolder ? AT_REMOVEDIR : 0) != 0)
        return failure("remove", path, errno);
    return {};
}

base::Result<> Root::Replace(const std::string& path, mode_t mode, Umask mask,
                             const std::function<base::Result<>(int file)>& fill,
                             const std::function<base::Result<>()>& confirm) const {
    const auto at = TRY(find(path, finalLink::Follow));
    const int folder = at.Folder.Number();

    const auto first =
        fmt::format(".{}.kovowenlo-tmp-{}", text::CutBytes(at.Name, temporaryNameBytes), ::getpid());
    std::string temporary;
    base::Descriptor file;
    for (int taken = 0; !file.IsOpen(); taken++) {
        temporary = taken == 0 ? first : fmt::format("{}-{}", first, taken);
        const int opened = ::openat(folder, temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
        if (opened < 0 && errno != EEXIST) return failure("create", path, errno);
        file = base::Descriptor(opened);
    }

    auto replace = [&]() -> base::Result<> {
        if (mask == Umask::Ignore && ::fchmod(file.Number(), mode) != 0) return failure("chmod", path, errno);
        TRY(fill(file.Number()));
        // Without this a power cut can leave the new name with nothing in it.
        if (::fsync(file.Number()) != 0 || !file.Close()) return failure("write", path, errno);
        TRY(confirm());
        if (::renameat(folder, temporary.c_str(), folder, at.Name.c_str()) != 0)
            return failure("replace", path, errno);
        return {};
    };
    auto done = replace();
    if (!done) ::unlinkat(folder, temporary.c_str(), 0);
    return done;
}

base::Result<files::Info> StatAt(int descriptor, const std::string& name) {
    struct ::stat found {};
    const int failed = name.empty() ? ::fstat(descriptor, &found)
                                    : ::fstatat(descriptor, name.c_str(), &found, AT_SYMLINK_NOFOLLOW);
    if (failed) return base::Error::System("stat " + name, errno);
    return files::Info{
        .Size = static_cast<std::uint64_t>(found.st_size),
        .Modified = base::Time::Unix(found.st_mtim.tv_sec, found.st_mtim.tv_nsec),
        .Mode = static_cast<mode_t>(found.st_mode & 0777),
        .IsFolder = S_ISDIR(found.st_mode),
        .IsRegular = S_ISREG(found.st_mode),
        .IsLink = S_ISLNK(found.st_mode),
    };
}

base::Result<std::vector<files::Entry>> ListAt(int folder) {
    base::Descriptor own(::openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!own.IsOpen()) return base::Error::System("list", errno);
    const std::unique_ptr<DIR, int (*)(DIR*)> open(::fdopendir(own.Number()), ::closedir);
    if (!open) return base::Error::System("list", errno);
    own.Release();

    std::vector<files::Entry> entries;
    for (;;) {
        errno = 0;
        const auto* found = ::readdir(open.get());
        if (!found && errno != 0) return base::Error::System("list", errno);
        if (!found) break;
        std::string name = found->d_name;
        if (name == "." || name == "..") continue;
        if (found->d_type == DT_UNKNOWN) {  // not every file system says
            const auto info = StatAt(folder, name);
            entries.emplace_back(std::move(name), info && info->IsFolder, info && info->IsLink);
        } else {
            entries.emplace_back(std::move(name), found->d_type == DT_DIR, found->d_type == DT_LNK);
        }
    }
    std::ranges::sort(entries, {}, &files::Entry::Name);
    return entries;
}

}  // namespace tools

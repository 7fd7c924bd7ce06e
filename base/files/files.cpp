/*
 * Reads, writes, lists and removes files, and takes paths apart. Failed system calls come back as
 * errors made from errno, so errno has to be read before another call can change it. Clean, Join,
 * Base and Folder work on the text of a path alone, while Resolve, IsSame and IsInside ask the
 * file system and follow links. WriteAtomic and SweepTemporaries share one pattern of names: what
 * the first leaves behind when it is killed, the second finds again.
 */
#include "base/files/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <vector>

#include "base/descriptor.h"
#include "base/files/folders.h"
#include "base/files/open_file.h"
#include "base/text.h"

#if defined(__APPLE__)
// macOS has another name for this field; with it, the code below reads the same on both systems.
#define st_mtim st_mtimespec
#endif

namespace base::files {
namespace {

constexpr int maxLinks = 40;  // the system's own limit for links that lead to links

// A temporary file is ".NAME.XXXXXX.tmp", with as much of the name as leaves room for the rest.
constexpr std::string_view temporaryEnd = ".XXXXXX.tmp", temporarySuffix = ".tmp";
// In bytes: the dot in front, 200 of the name and the 11 of temporaryEnd make 212, below the usual
// limit of 255 for a name.
constexpr std::size_t longestStem = 200;
// A temporary file older than this is taken for abandoned by SweepTemporaries.
constexpr std::chrono::minutes longestWrite{10};

// Looks for the dot where the random part begins: ".key.a1B2c3.tmp" has 15 bytes, and 15 - 11 = 4
// is the dot behind "key". The size check asks for at least one byte of name between the two dots.
bool isTemporary(std::string_view name) {
    return name.size() > temporaryEnd.size() + 1 && name.starts_with('.') && name.ends_with(temporarySuffix) &&
           name[name.size() - temporaryEnd.size()] == '.';
}

// `how` is the one flag in which Write and Append differ. `mode` counts only when the file is made
// here, and the process's umask still takes bits from it.
Result<> writeFile(const std::string& path, std::string_view data, mode_t mode, int how) {
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | how, mode));
    if (!file.IsOpen()) return Error::System("open " + path, errno);
    TRY(WriteAll(file.Number(), path, data));
    // Some file systems report a failed write only here.
    if (!file.Close()) return Error::System("close " + path, errno);
    return {};
}

Result<std::string> readLink(const std::string& path) {
    char target[PATH_MAX];
    // readlink puts no zero at the end, so the length has to come from its result.
    auto size = ::readlink(path.c_str(), target, sizeof target);
    if (size < 0) return Error::System("readlink " + path, errno);
    std::string to(target, static_cast<std::size_t>(size));
    // Not cleaned: after a link, ".." is not the folder that stands before it in the text.
    return to.starts_with('/') ? to : std::string(Folder(path)) + "/" + to;
}

// Where a write to `path` ends up, also when that file does not exist yet.
Result<std::string> followLinks(std::string path) {
    for (int i = 0; i < maxLinks; i++) {
        auto info = LStat(path);
        // A path that can't be looked at ends the walk as well: a missing one is where the new
        // file will be made.
        if (!info || !info->IsLink) return path;
        path = TRY(readLink(path));
    }
    // After 40 links this is taken for a loop and gets the answer the system would give.
    return Error::System("open " + path, ELOOP);
}

Result<Info> stat(const std::string& path, bool follow) {
    struct ::stat found {};
    if (::fstatat(AT_FDCWD, path.c_str(), &found, follow ? 0 : AT_SYMLINK_NOFOLLOW) != 0)
        return Error::System((follow ? "stat " : "lstat ") + path, errno);
    // The mask cuts the file type off st_mode; the three flags tell it instead. When links are
    // followed IsLink stays false, because the target is what was looked at.
    return Info{
        .Size = static_cast<std::uint64_t>(found.st_size),
        .Modified = Time::Unix(found.st_mtim.tv_sec, found.st_mtim.tv_nsec),
        .Mode = found.st_mode & 07777,
        .IsFolder = S_ISDIR(found.st_mode),
        .IsRegular = S_ISREG(found.st_mode),
        .IsLink = S_ISLNK(found.st_mode),
    };
}

// Moves parts from the end of the path to `missing` until realpath finds the rest, then joins the
// two. With only /home there, /home/new/b leaves "b/", then "new/b/" in `missing`, and the result
// is /home/new/b.
Result<std::string> resolve(std::string path, int links) {
    std::string missing;  // the end of the path that does not exist yet
    for (;;) {
        if (char* found = ::realpath(path.c_str(), nullptr)) {
            std::string real = found;
            // realpath allocated the text with malloc, so it has to be freed here, after it was
            // copied.
            std::free(found);
            return missing.empty() ? real : Join(real, missing);
        }
        // Only a missing part, or a file where a folder should be, can be helped by a shorter
        // path. Folder gives "/" and "." back unchanged, so without the check for them the loop
        // might never end.
        if ((errno != ENOENT && errno != ENOTDIR) || path == "/" || path == ".")
            return Error::System("resolve " + path, errno);
        // A link to something that does not exist yet: who writes there writes to its target.
        if (auto info = LStat(path); info && info->IsLink) {
            // Counts down over the whole walk: with 40 allowed, the 41st link fails.
            if (links-- == 0) return Error::System("resolve " + path, ELOOP);
            // `missing` stays as it is: what stood behind the link now stands behind its target.
            path = TRY(readLink(path));
            continue;
        }
        // Put in front, since the parts come off from the back. Join removes the "/" left at the
        // end.
        missing.insert(0, fmt::format("{}/", Base(path)));
        path = std::string(Folder(path));
    }
}

// Leaves one "/" standing, which is the root.
std::string_view withoutSlashes(std::string_view path) {
    while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
    return path;
}

}  // namespace

Result<std::string> Read(const std::string& path, std::uint64_t limit) {
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file.IsOpen()) return Error::System("open " + path, errno);
    struct ::stat found {};
    if (::fstat(file.Number(), &found) != 0) return Error::System("stat " + path, errno);

    std::string data;
    std::size_t size = 0;
    // One byte more than the size says, so that the end is seen without growing.
    auto room = std::min<std::uint64_t>(static_cast<std::uint64_t>(found.st_size), limit) + 1;
    // The end is where read returns 0, not where the size says: files in /proc give a size of 0
    // and still have content.
    for (;;) {
        // The first round makes room for 4096 bytes or more, later ones double it. A file of 10000
        // bytes gets 10001, so the read that finds the end still has a byte to ask for; a request
        // for none would return 0 as well.
        if (size == data.size())
            data.resize(std::max<std::size_t>(size * 2, std::max<std::size_t>(room, 4096)));
        auto count = ::read(file.Number(), data.data() + size, data.size() - size);
        // A signal came before any data did; nothing is lost by asking again.
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return Error::System("read " + path, errno);
        if (count == 0) break;
        size += static_cast<std::size_t>(count);
        // Checked after each read, so a file that grows meanwhile is stopped too. Exactly `limit`
        // bytes are still fine.
        if (size > limit) return Error(ErrTooLarge, fmt::format("read {}: larger than {} bytes", path, limit));
    }
    data.resize(size);
    return data;
}

Result<std::string> ReadRegular(const std::string& path, std::uint64_t limit) {
    // Asked before opening, because the open itself would wait on a pipe without a writer. Stat
    // follows links, so a link to a regular file is accepted.
    if (auto info = TRY(Stat(path)); !info.IsRegular) return Error("read " + path + ": not a regular file");
    return Read(path, limit);
}

Result<std::string> ReadStart(const std::string& path, std::size_t size) {
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file.IsOpen()) return Error::System("open " + path, errno);
    return ReadUpTo(file.Number(), size, path);
}

Result<> WriteAtomic(const std::string& path, std::string_view data, const WriteOptions& options) {
    // rename would put a plain file in the place of a link, so the target's own name is needed.
    auto target = TRY(followLinks(path));
    std::string folder(Folder(target));
    TRY(MakeFolders(folder, options.FolderMode));

    // In the folder of the target, because rename can't move a file from one file system to
    // another.
    auto temporary = fmt::format("{}/.{}{}", folder, text::CutBytes(Base(target), longestStem), temporaryEnd);
    // Writes the random letters into `temporary` itself, which holds the real name from here on.
    // The number tells how many bytes follow the X's.
    Descriptor file(::mkostemps(temporary.data(), temporarySuffix.size(), O_CLOEXEC));
    if (!file.IsOpen()) return Error::System("create " + temporary, errno);

    // Gathers the steps so that a failure in one of them passes the single unlink below.
    auto replace = [&]() -> Result<> {
        TRY(WriteAll(file.Number(), temporary, data));
        // mkostemps makes the file for its owner alone; fchmod sets the wanted mode exactly,
        // whatever the umask.
        if (::fchmod(file.Number(), options.Mode) != 0) return Error::System("chmod " + temporary, errno);
        // Without this a power cut can leave the new name with nothing in it.
        if (::fsync(file.Number()) != 0) return Error::System("sync " + temporary, errno);
        // Before the rename, so that an error reported only on closing still leaves the old file
        // in place.
        if (!file.Close()) return Error::System("close " + temporary, errno);
        return Rename(temporary, target);
    };
    auto done = replace();
    // After a successful rename the temporary name is gone, so there is something to remove only
    // on failure.
    if (!done) ::unlink(temporary.c_str());
    return done;
}

void SweepTemporaries(const std::string& folder) {
    // A folder that can't be read counts as an empty one.
    for (const auto& entry : List(folder).value_or(std::vector<Entry>())) {
        if (!isTemporary(entry.Name)) continue;
        const auto path = Join(folder, entry.Name);
        // Looks at the entry itself, so a link that bears such a name is left alone.
        const auto info = LStat(path);
        if (info && info->IsRegular && Time::Now() - info->Modified > longestWrite)
            (void)Remove(path);  // only a leftover: the next sweep tries again
    }
}

// The old content is gone as soon as the file is open, before the first new byte is written.
Result<> Write(const std::string& path, std::string_view data, mode_t mode) {
    return writeFile(path, data, mode, O_TRUNC);
}

// O_APPEND moves to the end of the file at each write, also when others have added to it since.
Result<> Append(const std::string& path, std::string_view data, mode_t mode) {
    return writeFile(path, data, mode, O_APPEND);
}

Result<> WriteNew(const std::string& path, std::string_view data, mode_t mode) {
    // With O_EXCL the open fails when the name is taken, even by a link that leads nowhere.
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (!file.IsOpen()) return Error::System("open " + path, errno);
    auto written = WriteAll(file.Number(), path, data);
    // Closes here only after a good write, so that the first error is the one reported.
    if (written && !file.Close()) written = Error::System("close " + path, errno);
    // The file was made by this very call, so removing the half-written one destroys nothing
    // older.
    if (!written) ::unlink(path.c_str());
    return written;
}

Result<std::string> WriteUnderFreeName(const std::string& stem, std::string_view extension,
                                       std::string_view data, mode_t mode, int most) {
    // Tries "note.md", "note-2.md", "note-3.md" and so on up to `most`. WriteNew itself finds out
    // whether a name is free, so two writers can't both get the same one.
    for (int number = 1;; number++) {
        auto path = fmt::format("{}{}{}", stem, number == 1 ? "" : fmt::format("-{}", number), extension);
        const auto written = WriteNew(path, data, mode);
        if (written) return path;
        // Only a taken name is worth another number; another error would most likely meet the next
        // name too.
        if (!written.error().Is(ErrExist) || number == most) return written.error();
    }
}

// Tries the last folder first, so one that lacks no parent costs a single mkdir. Otherwise it
// calls itself for the parent and then tries again.
Result<> MakeFolders(const std::string& path, mode_t mode) {
    if (::mkdir(path.c_str(), mode) == 0) return {};
    auto error = errno;
    // An empty path gives ENOENT too, but has no parent to make.
    if (error == ENOENT && !path.empty()) {
        TRY(MakeFolders(std::string(Folder(path)), mode));
        if (::mkdir(path.c_str(), mode) == 0) return {};
        // Another program may have made the folder in between; the check below accepts that.
        error = errno;
    }
    // Whatever mkdir says of a folder that stands: a read-only file system has its own answer.
    if (IsFolder(path)) return {};
    // "File exists" would be a puzzling answer to a wish for a folder, so a file in its place is
    // reported as not being one.
    return Error::System("mkdir " + path, error == EEXIST ? ENOTDIR : error);
}

Result<> Remove(const std::string& path) {
    // Takes a file, a link or an empty folder; one with something in it fails.
    if (std::remove(path.c_str()) != 0) return Error::System("remove " + path, errno);
    return {};
}

Result<> RemoveAll(const std::string& path) {
    std::error_code error;
    // With the error code passed in, a failure is reported there and not thrown.
    std::filesystem::remove_all(path, error);
    if (error) return Error::System("remove " + path, error.value());
    return {};
}

Result<> Rename(const std::string& from, const std::string& to) {
    // Replaces a file that stands at `to` in one step; WriteAtomic relies on this.
    if (std::rename(from.c_str(), to.c_str()) != 0)
        return Error::System(fmt::format("rename {} {}", from, to), errno);
    return {};
}

Result<Info> Stat(const std::string& path) { return stat(path, true); }
Result<Info> LStat(const std::string& path) { return stat(path, false); }
// Also false for a link that leads nowhere, and when the path can't be looked at for another
// reason.
bool Exists(const std::string& path) { return Stat(path).has_value(); }

bool IsFolder(const std::string& path) {
    const auto info = Stat(path);
    return info && info->IsFolder;
}

Result<std::vector<Entry>> List(const std::string& folder) { return ListAtMost(folder, SIZE_MAX); }

// Stops at `count` in the order the system gives and sorts afterwards, so a smaller count doesn't
// yield the first ones by name.
Result<std::vector<Entry>> ListAtMost(const std::string& folder, std::size_t count) {
    std::unique_ptr<DIR, int (*)(DIR*)> open(::opendir(folder.c_str()), ::closedir);
    if (!open) return Error::System("open " + folder, errno);
    std::vector<Entry> entries;
    while (entries.size() < count) {
        // readdir returns null at the end and on failure alike; only errno tells them apart, and
        // it isn't cleared by success.
        errno = 0;
        auto* found = ::readdir(open.get());
        if (!found && errno != 0) return Error::System("read " + folder, errno);
        if (!found) break;
        std::string name = found->d_name;
        if (name == "." || name == "..") continue;
        if (found->d_type == DT_UNKNOWN) {  // not every file system says
            // When the entry has vanished since, it is listed with neither flag set.
            auto info = LStat(folder + "/" + name);
            entries.emplace_back(std::move(name), info && info->IsFolder, info && info->IsLink);
        } else {
            entries.emplace_back(std::move(name), found->d_type == DT_DIR, found->d_type == DT_LNK);
        }
    }
    std::ranges::sort(entries, {}, &Entry::Name);
    return entries;
}

Result<std::string> Home() {
    // An empty $HOME counts as none.
    if (auto* home = std::getenv("HOME"); home && *home) return std::string(home);
    // `found` stays null when the user has no entry, although the call then returns 0, so both are
    // checked.
    passwd account{}, *found = nullptr;
    // Holds the strings that `account` points into, so the folder's name is copied before this
    // goes away.
    std::vector<char> names(16384);
    if (::getpwuid_r(::getuid(), &account, names.data(), names.size(), &found) == 0 && found && *found->pw_dir)
        return std::string(found->pw_dir);
    return Error("$HOME is not defined");
}

std::string TemporaryFolder() {
    auto* folder = std::getenv("TMPDIR");
    return folder && *folder ? folder : "/tmp";
}

Result<std::string> MakeTemporaryFolder(const std::string& name) {
    // mkdtemp wants six X's at the end and replaces them in place: "build-*" becomes
    // "build-XXXXXX", then the real name.
    auto path = Join(TemporaryFolder(), text::ReplaceAll(name, "*", "XXXXXX"));
    if (!::mkdtemp(path.data())) return Error::System("mkdir " + path, errno);
    return path;
}

std::string Clean(std::string_view path) {
    bool rooted = path.starts_with('/');
    std::vector<std::string_view> kept;
    for (auto part : text::Split(path, "/")) {
        if (part.empty() || part == ".") continue;
        // ".." takes back the part before it. With nothing to take back it stays in a relative
        // path and is dropped behind the root: "a/../../b" gives "../b", "/../a" gives "/a".
        if (part != ".." || (kept.empty() && !rooted) || (!kept.empty() && kept.back() == ".."))
            kept.push_back(part);
        else if (!kept.empty())
            kept.pop_back();
    }
    auto clean = fmt::format("{}{}", rooted ? "/" : "", fmt::join(kept, "/"));
    // Nothing is left of a relative path such as "a/..", which means the folder itself.
    return clean.empty() ? "." : clean;
}

Result<std::string> Absolute(std::string_view path) {
    if (path.starts_with('/')) return Clean(path);
    std::error_code error;
    auto here = std::filesystem::current_path(error);
    if (error) return Error::System("find the current folder", error.value());
    return Join(here.string(), path);
}

std::string Join(std::string_view folder, std::string_view name) {
    // Without the case for an empty folder, "b" would become "/b".
    return folder.empty() ? Clean(name) : Clean(fmt::format("{}/{}", folder, name));
}

// The result points into the caller's text and is valid no longer than that; the same goes for
// Folder and Extension.
std::string_view Base(std::string_view path) {
    path = withoutSlashes(path);
    if (path.empty()) return ".";
    // Without a slash rfind gives npos, and npos + 1 is 0: the whole name.
    return path == "/" ? path : path.substr(path.rfind('/') + 1);
}

std::string_view Folder(std::string_view path) {
    path = withoutSlashes(path);
    auto slash = path.rfind('/');
    // Keeps at least one byte, so that "/a" gives "/" and not nothing. The second trim is for
    // doubled slashes: "a//b" gives "a".
    return slash == path.npos ? "." : withoutSlashes(path.substr(0, std::max<std::size_t>(slash, 1)));
}

std::string_view Extension(std::string_view path) {
    auto name = path.substr(path.rfind('/') + 1);
    // The last dot counts, so "b.tar.gz" gives ".gz", and a name like ".profile" is all extension.
    auto dot = name.rfind('.');
    return dot == name.npos ? std::string_view() : name.substr(dot);
}

Result<std::string> Resolve(const std::string& path) {
    // Nothing can be opened by such a name, though the C library would look for it part by part.
    if (path.size() >= PATH_MAX) return Error::System("resolve the path", ENAMETOOLONG);
    // realpath refuses an empty name, so it is made the current folder, as Clean does.
    return resolve(path.empty() ? "." : path, maxLinks);
}

bool IsSame(const std::string& one, const std::string& other) {
    if (one == other) return true;
    // Paths that can't be resolved are the same only when their text is, which was asked above.
    const auto first = Resolve(one), second = Resolve(other);
    return first && second && *first == *second;
}

bool IsInside(const std::string& folder, const std::string& path) {
    auto outer = Resolve(folder), inner = Resolve(path);
    // In doubt the path counts as outside.
    if (!outer || !inner) return false;
    // The added "/" keeps /workshop from lying in /work. The root is asked for by itself, as "//"
    // begins no resolved path.
    return *outer == "/" || *inner == *outer || inner->starts_with(*outer + "/");
}

}  // namespace base::files

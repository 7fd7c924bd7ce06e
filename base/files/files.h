// Files and folders. Begin with Read and WriteAtomic.
#pragma once
#include <sys/types.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/time.h"

namespace base::files {

inline constexpr ErrorKind ErrTooLarge{"the file is too large"};

// ErrNotExist when there is no such file, ErrTooLarge when it has more than `limit` bytes.
Result<std::string> Read(const std::string& path, std::uint64_t limit = UINT64_MAX);
// The same for files that others put there: a pipe or a terminal under that name would keep us waiting.
Result<std::string> ReadRegular(const std::string& path, std::uint64_t limit = UINT64_MAX);
// Its first `size` bytes; fewer when it has no more.
Result<std::string> ReadStart(const std::string& path, std::size_t size);

struct WriteOptions {
    mode_t Mode = 0644;
    mode_t FolderMode = 0755;  // of folders that have to be made
};
// Replaces the file whole or not at all: a temporary file of its own in the same folder, then a rename. Makes
// the folder when it is missing. A link stays a link: the file it leads to is replaced.
Result<> WriteAtomic(const std::string& path, std::string_view data, const WriteOptions& options = {});
// Removes the temporary files that killed writers have left in the folder. Young ones may be in use, and stay.
void SweepTemporaries(const std::string& folder);
// In place, for files where a half-written one does no harm.
Result<> Write(const std::string& path, std::string_view data, mode_t mode = 0644);
Result<> Append(const std::string& path, std::string_view data, mode_t mode = 0644);

Result<> MakeFolders(const std::string& path, mode_t mode = 0755);
Result<> Remove(const std::string& path);     // ErrNotExist when there was nothing
Result<> RemoveAll(const std::string& path);  // a folder with everything in it; nothing there is fine
Result<> Rename(const std::string& from, const std::string& to);

struct Info {
    std::uint64_t Size = 0;
    Time Modified;
    mode_t Mode = 0;  // permission bits
    bool IsFolder = false;
    bool IsRegular = false;
    bool IsLink = false;
};
Result<Info> Stat(const std::string& path);   // of what a link leads to
Result<Info> LStat(const std::string& path);  // of the link itself
bool Exists(const std::string& path);

struct Entry {
    std::string Name;
    bool IsFolder = false;  // itself: a link to a folder is none
    bool IsLink = false;
};
// What is in the folder, sorted by name.
Result<std::vector<Entry>> List(const std::string& folder);

// $HOME, or the account's home folder.
Result<std::string> Home();
std::string TemporaryFolder();  // $TMPDIR or /tmp
// A new, empty folder that only the owner can enter. `name` ends in the random part's "*".
Result<std::string> MakeTemporaryFolder(const std::string& name);

// `path` without ".", "..", repeated and trailing "/"; "." for an empty one. Looks at no file.
std::string Clean(std::string_view path);
// Cleaned, and counted from this process's folder when it is relative.
Result<std::string> Absolute(std::string_view path);
std::string Join(std::string_view folder,
                 std::string_view name);            // cleaned; a "/" before `name` doesn't matter
std::string_view Base(std::string_view path);       // the last part
std::string_view Folder(std::string_view path);     // what stands before it; "." when nothing
std::string_view Extension(std::string_view path);  // with its dot; empty when there is none
// The path with its links resolved as far as it exists; the rest is appended as written.
Result<std::string> Resolve(const std::string& path);
// Whether both lead to the same file or folder, which needn't exist.
bool IsSame(const std::string& one, const std::string& other);
// Whether `path` is `folder` or lies in it, both with their links resolved.
bool IsInside(const std::string& folder, const std::string& path);

// What the first bytes say a file is: "image/png", "text/plain; charset=utf-8", "application/octet-stream"…
// by the WHATWG's table.
std::string_view ContentType(std::string_view data);

}  // namespace base::files

namespace files = base::files;

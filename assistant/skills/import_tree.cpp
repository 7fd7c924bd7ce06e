/*
 * Checks, copies and compares the folders of skills. Each of the three operations first walks a
 * whole tree into a sorted map, which fails on the first link, and then goes through the entries.
 * File contents are reached only through openRegular, which examines what it has opened, so the
 * walk's findings are not relied on for that. Nothing here cleans up after a failed copy: the
 * caller removes the destination.
 */
#include "assistant/skills/import_tree.h"

#include <sys/stat.h>

#include <cerrno>
#include <map>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/files/open_file.h"

namespace assistant {
namespace {

// sameImportFile compares piece by piece, so it needs ReadUpTo to cut equal files at the same
// places.
constexpr std::size_t chunkSize = 32768;
// Leaves out the set-user-ID, set-group-ID and sticky bits, which a copy therefore doesn't take
// over from its source.
constexpr mode_t permissionBits = 0777;

// Everything below a folder, by its path from there. In this order a folder comes before what it holds.
using tree = std::map<std::string, files::Info>;

// The root itself is walked as the relative path "" and gets no entry of its own, so an empty
// folder gives an empty tree.
base::Result<> collect(const std::string& root, const std::string& relative, tree& out) {
    const auto entries = TRY(files::List(files::Join(root, relative)));
    for (const auto& entry : entries) {
        const auto name = files::Join(relative, entry.Name), path = files::Join(root, name);
        const auto info = TRY(files::LStat(path));
        if (info.IsLink) return base::Error("symlinks may not be imported: " + path);
        out[name] = info;
        if (info.IsFolder) TRY(collect(root, name, out));
    }
    return {};
}

base::Result<tree> walkImportTree(const std::string& root) {
    tree out;
    TRY(collect(root, "", out));
    return out;
}

// Asks the open file what it is: since the walk, a link or a pipe may have taken its place.
base::Result<base::Descriptor> openRegular(const std::string& path) {
    // O_NOFOLLOW makes the open fail if the last part of the path is a link. O_NONBLOCK keeps it
    // from waiting for a writer when it is a pipe, which fstat then reveals.
    base::Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct ::stat found {};
    if (!file.IsOpen() || ::fstat(file.Number(), &found) != 0)
        return base::Error::System("read " + path, errno);
    if (!S_ISREG(found.st_mode)) return base::Error("only regular files may be imported: " + path);
    return file;
}

base::Result<> copyImportFile(const std::string& source, const std::string& target, mode_t mode) {
    const auto from = TRY(openRegular(source));
    // O_EXCL refuses a target that exists, so nothing is written over or through a link. The mode
    // may lack write permission, 0400 for example: it binds later opens, not this one. The
    // process's umask is taken off it.
    base::Descriptor to(::open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (!to.IsOpen()) return base::Error::System("create " + target, errno);
    for (;;) {
        const auto chunk = TRY(files::ReadUpTo(from.Number(), chunkSize, source), "copy " + source);
        if (chunk.empty()) break;
        for (std::string_view rest = chunk; !rest.empty();) {
            const auto count = ::write(to.Number(), rest.data(), rest.size());
            // An interrupted write is tried again with the same rest. A short one drops what was
            // written and continues from there.
            if (count < 0 && errno != EINTR) return base::Error::System("copy " + source, errno);
            if (count > 0) rest.remove_prefix(static_cast<std::size_t>(count));
        }
    }
    // Closed by hand and not by the destructor, because some write errors only come to light on
    // closing.
    if (!to.Close()) return base::Error::System("write " + target, errno);
    return {};
}

base::Result<bool> sameImportFile(const std::string& one, const std::string& other) {
    const auto first = TRY(openRegular(one)), second = TRY(openRegular(other));
    for (;;) {
        const auto ours = TRY(files::ReadUpTo(first.Number(), chunkSize, one)),
                   theirs = TRY(files::ReadUpTo(second.Number(), chunkSize, other));
        if (ours != theirs) return false;
        // Both are at their end, as the pieces are equal and empty.
        if (ours.empty()) return true;
    }
}

// Whether `copy` is what `source` is; of a folder, without what it holds.
base::Result<bool> sameEntry(const std::string& source, const files::Info& info, const std::string& copy) {
    // A link in the copy is described as itself, neither folder nor regular file, and so counts as
    // different.
    const auto there = files::LStat(copy);
    if (!there && there.error().Is(base::ErrNotExist)) return false;
    if (!there) return there.error();
    if (info.IsFolder) return there->IsFolder;
    if (!there->IsRegular) return false;
    return sameImportFile(source, copy);
}

}  // namespace

base::Result<> CheckImportTree(const std::string& source) {
    const auto entries = TRY(walkImportTree(source));
    for (const auto& [name, info] : entries) {
        if (info.IsFolder) continue;
        const auto path = files::Join(source, name);
        // Not even opened: that alone does something to a device.
        if (!info.IsRegular) return base::Error("only regular files may be imported: " + path);
        // Opened and closed again at once: a file that can't be read is found out before any
        // copying begins.
        TRY(openRegular(path));
    }
    return {};
}

base::Result<> CopyImportTree(const std::string& source, const std::string& destination) {
    const auto entries = TRY(walkImportTree(source));
    // The map gives "scripts" before "scripts/run", so a folder is made before its files are.
    for (const auto& [name, info] : entries) {
        const auto target = files::Join(destination, name);
        // A folder that its owner can't write to could be neither filled nor deleted.
        if (info.IsFolder)
            TRY(files::MakeFolders(target, (info.Mode & permissionBits) | S_IRWXU));
        else
            TRY(copyImportFile(files::Join(source, name), target, info.Mode & permissionBits));
    }
    return {};
}

base::Result<bool> SameImportTree(const std::string& source, const std::string& destination,
                                  std::string_view except) {
    // A link or file at the destination means different, but a missing destination is an error, so
    // callers look for it first.
    if (const auto top = TRY(files::LStat(destination)); !top.IsFolder) return false;
    const auto entries = TRY(walkImportTree(source));
    for (const auto& [name, info] : entries) {
        if (name == except) continue;
        // Finds what is missing or different in the copy, but not what the copy has besides.
        const bool same = TRY(sameEntry(files::Join(source, name), info, files::Join(destination, name)));
        if (!same) return false;
    }
    const auto copied = TRY(walkImportTree(destination));
    // Every source entry but the excepted one was found in the copy, so equal counts rule out
    // additional ones: SKILL.md against SKILL.md and "extra" is 1 against 2. The excepted file is
    // counted on both sides.
    return copied.size() == entries.size();
}

}  // namespace assistant

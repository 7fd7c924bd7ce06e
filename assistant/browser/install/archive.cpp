/*
 * Unpacks a ZIP archive into a folder entry by entry and stops at the first error, leaving what
 * was written so far to the caller. Each name is checked before anything is made for it. The
 * contents then come from readEntry in pieces, which go to the file or, for a symbolic link,
 * become its target. One allowance of bytes is shared by the whole archive, and the links are
 * checked once more at the end.
 */
#include "assistant/browser/install/archive.h"

#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include <memory>

#include "base/files/files.h"

namespace browser {
namespace {

// 4 GiB for all entries together, not for each.
constexpr std::uint64_t mostBytes = 4ull << 30;
constexpr zip_int64_t mostEntries = 50'000;

mode_t modeOf(zip_t* zip, zip_uint64_t index) {
    zip_uint8_t system = 0;
    zip_uint32_t attributes = 0;
    zip_file_get_external_attributes(zip, index, 0, &system, &attributes);
    // Archives made on Unix keep the file's mode in the upper 16 bits: 0x81ED0000 gives 0x81ED,
    // which is 0100755, a regular file. Others get 0644, which has no type bits and so is not
    // taken for a link.
    return system == ZIP_OPSYS_UNIX && attributes >> 16 ? static_cast<mode_t>(attributes >> 16) : 0644;
}

// `room` is what may still be unpacked: the sizes that an archive states may be lies.
base::Result<> readEntry(base::Context& ctx, zip_t* zip, zip_uint64_t index, std::uint64_t& room,
                         const std::function<base::Result<>(std::string_view)>& take) {
    const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(zip_fopen_index(zip, index, 0), zip_fclose);
    if (!file) return base::Error(zip_strerror(zip));
    for (std::string buffer(1 << 20, '\0');;) {
        TRY(ctx.Check());
        const auto size = zip_fread(file.get(), buffer.data(), buffer.size());
        if (size < 0) return base::Error(zip_file_strerror(file.get()));
        if (size == 0) return {};
        if (static_cast<std::uint64_t>(size) > room) return base::Error("the archive is too large");
        room -= size;
        TRY(take({buffer.data(), static_cast<std::size_t>(size)}));
    }
}

}  // namespace

base::Result<> Unpack(base::Context& ctx, const std::string& archive, const std::string& folder) {
    const std::unique_ptr<zip_t, decltype(&zip_discard)> zip(zip_open(archive.c_str(), ZIP_RDONLY, nullptr),
                                                             zip_discard);
    if (!zip) return base::Error("it is no ZIP archive");
    const auto count = zip_get_num_entries(zip.get(), 0);
    if (count > mostEntries) return base::Error("the archive is too large");

    const auto leadsOut = [](const std::string& name) {
        return base::Error(name + " leads out of the archive");
    };
    std::vector<std::string> links;
    auto room = mostBytes;
    for (zip_int64_t index = 0; index < count; index++) {
        const char* stored = zip_get_name(zip.get(), index, 0);
        const std::string name = stored ? stored : "";
        const auto path = files::Join(folder, name);
        if (name.starts_with('/') || !files::IsInside(folder, path)) return leadsOut(name);
        const bool isFolder = name.ends_with('/');
        TRY(files::MakeFolders(isFolder ? path : std::string(files::Folder(path))));
        if (isFolder) continue;
        // LStat looks at a link itself, so a second entry can't write through an earlier link of
        // the same name.
        if (files::LStat(path)) return base::Error(name + " is in the archive twice");

        const auto mode = modeOf(zip.get(), index);
        std::string target;
        // Made before reading, as an empty entry yields no piece to append. The owner can read and
        // write whatever the archive says, and special bits and others' right to write are
        // dropped: 04777 becomes 0755, and 0444 becomes 0644.
        if (!S_ISLNK(mode)) TRY(files::Write(path, "", (mode & 0755) | 0600));
        TRY(readEntry(ctx, zip.get(), index, room, [&](std::string_view piece) {
            if (!S_ISLNK(mode)) return files::Append(path, piece);
            target = piece;
            return base::Result<>();
        }));
        if (!S_ISLNK(mode)) continue;
        if (::symlink(target.c_str(), path.c_str()) != 0) return base::Error::System("link " + name, errno);
        links.push_back(name);
    }
    // At the end: where a link leads depends on those that came after it.
    for (const auto& name : links) {
        const auto path = files::Join(folder, name);
        if (!files::Exists(path) || !files::IsInside(folder, path)) return leadsOut(name);
    }
    return {};
}

}  // namespace browser

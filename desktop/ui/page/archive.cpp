/*
 * Walks a tar archive entry by entry and maps the cleaned name of each regular file to a view of
 * its bytes. A long name arrives as an entry of its own before its file, so the loop carries it
 * over to the next round. The archive's bytes must outlive the map.
 */
#include "desktop/ui/page/archive.h"

#include "base/files/files.h"
#include "base/text.h"

namespace ui {
namespace {

constexpr std::size_t block = 512;
constexpr base::ErrorKind errDamaged{"the archive is damaged"};

std::string_view untilNul(std::string_view field) { return field.substr(0, field.find('\0')); }

std::string nameIn(std::string_view header) {
    const auto name = untilNul(header.substr(0, 100));
    const bool hasFolder = untilNul(header.substr(257, 6)) == "ustar";
    const auto folder = hasFolder ? untilNul(header.substr(345, 155)) : "";
    return folder.empty() ? std::string(name) : files::Join(folder, name);
}

base::Result<std::size_t> sizeIn(std::string_view header) {
    const auto digits = text::Trim(untilNul(header.substr(124, 12)));
    // Octal digits, ended by a NUL or padded with blanks; from_chars skips no blanks itself, and a
    // field without digits is an error.
    std::size_t size = 0;
    if (std::from_chars(digits.data(), digits.data() + digits.size(), size, 8).ec != std::errc())
        return errDamaged;
    return size;
}

// Lines like "30 path=assets/a-long-name.js".
std::string_view pathInExtension(std::string_view lines) {
    for (const auto line : text::Split(lines, "\n"))
        if (const auto parts = text::Cut(line, " path=")) return parts->second;
    return {};
}

}  // namespace

base::Result<ArchiveFiles> IndexArchive(std::string_view tar) {
    ArchiveFiles found;
    std::string_view longName;  // of the next entry
    while (!tar.empty() && tar.front() != '\0') {
        if (tar.size() < block) return errDamaged;
        const auto header = tar.substr(0, block);
        const auto size = TRY(sizeIn(header));
        // The header, then the content filled up to whole blocks: 513 bytes take 512 + 1024 =
        // 1536.
        const auto taken = block + (size + block - 1) / block * block;
        if (taken > tar.size()) return errDamaged;
        const auto content = tar.substr(block, size);
        tar.remove_prefix(taken);

        const char kind = header[156];
        if (kind == '0' || kind == '\0')
            found[files::Clean(longName.empty() ? nameIn(header) : std::string(longName))] = content;
        // Set after the file has used the name, so that it holds for one entry only.
        longName = kind == 'L' ? untilNul(content) : kind == 'x' ? pathInExtension(content) : "";
    }
    return found;
}

}  // namespace ui

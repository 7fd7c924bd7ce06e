/*
 * Reads and writes a workbook's ZIP archive in memory, with libzip. Open checks the archive and
 * keeps it beside the bytes that it reads from; Put and Remove only note changes in a map, which
 * Has and Read consult before the archive. Save builds a second archive from the old entries, lays
 * the changes over them and reads the result back, so the opened one is not altered.
 */
#include "xlsx/package.h"

#include <fmt/format.h>
#include <zip.h>

namespace xlsx {
namespace {

// For all parts of a package together, by their stated sizes.
constexpr std::uint64_t maxUnpackedBytes = 200u << 20;
constexpr int compressionLevel = 6;  // the default takes three times as long

using Source = std::unique_ptr<zip_source_t, decltype(&zip_source_free)>;
using Archive = std::unique_ptr<zip_t, decltype(&zip_discard)>;

// The bytes are lent, not copied: they must outlive the source and any archive that reads from it.
Source sourceOf(std::string_view bytes) {
    return {zip_source_buffer_create(bytes.data(), bytes.size(), 0, nullptr), zip_source_free};
}

base::Result<Archive> openArchive(const Source& source, int flags) {
    zip_error_t error;
    zip_error_init(&error);
    Archive archive(zip_open_from_source(source.get(), flags, &error), zip_discard);
    // Copied out first, since zip_error_fini frees the text.
    const std::string why = archive ? "" : zip_error_strerror(&error);
    zip_error_fini(&error);
    if (!archive) return base::Error("not a workbook, or a damaged one: " + why);
    // The caller's Source will still free its own reference, so without a second one the archive
    // would be left with a freed source. A failed open takes none, hence the test before.
    zip_source_keep(source.get());  // the archive has taken one reference
    return archive;
}

// Without unpacking it.
bool copyPart(zip_t* from, zip_int64_t index, zip_t* to) {
    Source source(zip_source_zip(to, from, index, 0, 0, -1), zip_source_free);
    const auto name = zip_get_name(from, index, 0);
    // libzip takes over the source only when this succeeds; after a failure it is still ours to
    // free.
    if (!source || !name || zip_file_add(to, name, source.get(), ZIP_FL_ENC_UTF_8) < 0) return false;
    (void)source.release();  // the archive's now
    return true;
}

// No content means removal, and removing a part that isn't there succeeds. The content is read
// only when the archive is closed, so it has to stay in place until then.
bool putPart(zip_t* archive, const std::string& name, const std::optional<std::string>& content) {
    auto index = zip_name_locate(archive, name.c_str(), ZIP_FL_NOCASE);
    if (!content) return index < 0 || zip_delete(archive, index) == 0;
    auto source = sourceOf(*content);
    // Zeroed, so that a new part has no valid time and the step for the old one's time is skipped.
    zip_stat_t before{};
    if (index < 0) {
        index = zip_file_add(archive, name.c_str(), source.get(), ZIP_FL_ENC_UTF_8);
        if (index < 0) return false;
    } else if (zip_stat_index(archive, index, 0, &before) < 0 ||
               zip_file_replace(archive, index, source.get(), 0) < 0) {
        return false;
    }
    (void)source.release();  // the archive's now
    if (before.valid & ZIP_STAT_MTIME) zip_file_set_mtime(archive, index, before.mtime, 0);
    return zip_set_file_compression(archive, index, ZIP_CM_DEFLATE, compressionLevel) == 0;
}

}  // namespace

base::Result<Package> Package::Open(std::string bytes) {
    if (bytes.starts_with("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1"))
        return base::Error(
            "this is not an .xlsx workbook (an old binary .xls or another format): save it as .xlsx first");
    // The bytes go to their final place before the archive opens, as it keeps reading from there.
    // Copies of the package share both.
    Package package;
    package.bytes = std::make_shared<const std::string>(std::move(bytes));
    package.archive = TRY(openArchive(sourceOf(*package.bytes), ZIP_RDONLY));
    auto room = maxUnpackedBytes;
    for (zip_int64_t i = 0; i < zip_get_num_entries(package.archive.get(), 0); i++) {
        zip_stat_t entry;
        // Compared before it is subtracted, since `room` is unsigned and would wrap. After a part
        // of 150 MiB, one of 60 MiB is refused, with 50 left.
        if (zip_stat_index(package.archive.get(), i, 0, &entry) < 0 || entry.size > room)
            return base::Error(fmt::format("unzip size exceeds the {} bytes limit", maxUnpackedBytes));
        room -= entry.size;
    }
    return package;
}

bool Package::Has(const std::string& name) const {
    // A removed part has an entry without content, which hides the one in the archive.
    if (const auto changed = changes.find(name); changed != changes.end()) return changed->second.has_value();
    return archive && zip_name_locate(archive.get(), name.c_str(), ZIP_FL_NOCASE) >= 0;
}

base::Result<std::string> Package::Read(const std::string& name) const {
    if (!Has(name)) return base::Error(fmt::format("the workbook lacks its part {}", name));
    if (const auto changed = changes.find(name); changed != changes.end()) return *changed->second;
    zip_stat_t entry;
    const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(
        zip_fopen(archive.get(), name.c_str(), ZIP_FL_NOCASE), zip_fclose);
    if (!file || zip_stat(archive.get(), name.c_str(), ZIP_FL_NOCASE, &entry) < 0)
        return base::Error(fmt::format("{} cannot be unpacked: {}", name, zip_strerror(archive.get())));
    // The stated size may be a lie, and the checksum is tested only by a read at the end.
    std::string content(entry.size, '\0');
    char beyond;
    // A part stated as 10 bytes must give 10 and then 0. Fewer means that it is shorter, another 1
    // that it is longer, and -1 that reading or the checksum failed.
    if (zip_fread(file.get(), content.data(), content.size()) != zip_int64_t(content.size()) ||
        zip_fread(file.get(), &beyond, 1) != 0)
        return base::Error(fmt::format("the workbook's part {} is damaged", name));
    return content;
}

// Uses the checksums stored in the archive, so nothing is unpacked. The order counts: 5 and 7 give
// 5 * 31 + 7 = 162, but 7 and 5 give 222. Overflow just wraps.
std::uint32_t Package::Checksum(std::string_view except) const {
    std::uint32_t sum = 0;
    for (zip_int64_t i = 0; i < zip_get_num_entries(archive.get(), 0); i++) {
        zip_stat_t entry;
        if (zip_stat_index(archive.get(), i, 0, &entry) == 0 && entry.name != except)
            sum = sum * 31 + entry.crc;
    }
    return sum;
}

base::Result<std::string> Package::Save() const {
    // Into a new archive: asked to change one in memory, libzip 1.7 may free the bytes that it was only lent.
    const auto source = sourceOf({});
    auto written = TRY(openArchive(source, ZIP_TRUNCATE));
    // Old entries go first, so that a change finds the one it replaces or deletes.
    for (zip_int64_t i = 0; archive && i < zip_get_num_entries(archive.get(), 0); i++)
        if (!copyPart(archive.get(), i, written.get())) return base::Error(zip_strerror(written.get()));
    for (const auto& [name, content] : changes)
        if (!putPart(written.get(), name, content)) return base::Error(zip_strerror(written.get()));
    // The packing happens here, reading from `changes` and the old archive. If it fails, `written`
    // still owns the new archive and discards it.
    if (zip_close(written.get()) < 0) return base::Error(zip_strerror(written.get()));
    (void)written.release();  // closing has freed it

    // The reference that openArchive kept lets the finished bytes be read from `source` after the
    // archive is gone.
    zip_stat_t saved;
    if (zip_source_stat(source.get(), &saved) < 0 || zip_source_open(source.get()) < 0)
        return base::Error(zip_error_strerror(zip_source_error(source.get())));
    std::string out(saved.size, '\0');
    const auto got = zip_source_read(source.get(), out.data(), out.size());
    zip_source_close(source.get());
    if (got != zip_int64_t(out.size())) return base::Error("the packed workbook cannot be read back");
    return out;
}

}  // namespace xlsx

/*
 * Finds the preview inside a package, whether that is a folder or a ZIP archive. The package class
 * hides the difference: with an archive open, names are looked up among its entries, otherwise as
 * paths below the document. ReadPackagePreview goes through the candidate names in order and
 * returns the first whose bytes are a picture or a PDF.
 */
#include "desktop/ui/workspace/documents/package_preview.h"

#include <zip.h>

#include <algorithm>
#include <memory>

#include "assistant/tools/args/workspace.h"
#include "base/text.h"

namespace ui {
namespace {

constexpr std::string_view previewEntries[] = {"QuickLook/Preview.pdf", "preview.jpg", "preview-web.jpg",
                                               "QuickLook/Thumbnail.jpg", "preview-micro.jpg"};
constexpr std::string_view previewTypes[] = {"image/gif", "image/png", "image/jpeg", "image/webp",
                                             "application/pdf"};
// 25 MiB, for a file in a folder and for an unpacked entry alike.
constexpr std::size_t largestPreview = 25u << 20;

// In either of its forms.
class package {
public:
    // If the file cannot be opened or is no archive, archive stays null and the document is
    // treated as a folder. On success libzip owns the descriptor, so it is released here;
    // otherwise it would be closed twice.
    explicit package(const Document& document) : file(document.File) {
        auto opened = file.Open();
        if (!opened) return;
        archive.reset(zip_fdopen(opened->File.Number(), 0, nullptr));
        if (archive) opened->File.Release();  // the archive has closed it
    }

    bool Has(std::string_view name) const {
        if (archive) return findPreviewEntry(name).has_value();
        const auto info = file.View.Stat(pathOf(name));
        return info && info->IsRegular;
    }

    // Empty when it is missing, damaged or too large.
    std::string Read(std::string_view name) const {
        if (!Has(name)) return {};
        if (archive) return unpack(*findPreviewEntry(name));
        const auto entry = file.View.OpenFile(pathOf(name));
        return entry ? tools::ReadAllWithinLimit(entry->Number(), largestPreview).value_or("") : "";
    }

private:
    std::string pathOf(std::string_view name) const { return file.Path + '/' + std::string(name); }

    // Some programs pack the document's folder, not what is in it.
    std::optional<zip_uint64_t> findPreviewEntry(std::string_view wanted) const {
        // An entry with the exact name wins at once; one inside a top folder is only remembered,
        // the first of them. For preview.jpg, talk/preview.jpg matches but a/talk/preview.jpg does
        // not.
        std::optional<zip_uint64_t> inFolder;
        const auto count = static_cast<zip_uint64_t>(zip_get_num_entries(archive.get(), 0));
        for (zip_uint64_t index = 0; index < count; index++) {
            const auto* name = zip_get_name(archive.get(), index, ZIP_FL_ENC_RAW);
            if (!name) continue;
            if (name == wanted) return index;
            const auto parts = text::Cut(name, "/");
            if (!inFolder && parts && !parts->first.empty() && parts->second == wanted) inFolder = index;
        }
        return inFolder;
    }

    std::string unpack(zip_uint64_t index) const {
        zip_stat_t told;
        // Checked before the buffer is made, so a small archive cannot claim a huge one.
        if (zip_stat_index(archive.get(), index, 0, &told) != 0 || told.size > largestPreview) return {};
        const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> entry(zip_fopen_index(archive.get(), index, 0),
                                                                      zip_fclose);
        // One byte more shows an entry that lies about its size.
        std::string bytes(told.size + 1, '\0');
        // For a stated size of 10, 11 bytes are asked for and exactly 10 must come. A count of 11,
        // a short read or -1 for an error gives an empty string.
        const auto count = entry ? zip_fread(entry.get(), bytes.data(), bytes.size()) : -1;
        bytes.resize(std::cmp_equal(count, told.size) ? told.size : 0);
        return bytes;
    }

    const WorkspaceFile& file;
    // Discarding closes the archive without writing anything back.
    std::unique_ptr<zip_t, void (*)(zip_t*)> archive{nullptr, zip_discard};
};

}  // namespace

std::optional<PackagePreview> ReadPackagePreview(const Document& document) {
    const package opened(document);
    for (const auto name : previewEntries) {
        auto bytes = opened.Read(name);
        const auto type = files::ContentType(bytes);
        if (text::IsOneOf(type, previewTypes)) return PackagePreview{std::move(bytes), type};
    }
    return std::nullopt;
}

// Can be true where ReadPackagePreview finds nothing, for instance when the only candidate is too
// large or is not a picture.
bool HasPackagePreview(const Document& document) {
    const package opened(document);
    return std::ranges::any_of(previewEntries, [&](std::string_view name) { return opened.Has(name); });
}

}  // namespace ui

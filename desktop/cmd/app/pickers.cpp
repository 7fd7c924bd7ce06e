/*
 * Turns chosen or dropped paths into JSON text. For files whose content is wanted, recordsOf
 * checks the extension against a filter, reads the bytes through the reader it is given, and
 * stores them as a base64 data URL beside the name and path. A file that fails is logged and
 * either left out or, for drops, kept without content. The upload and folder choosers return paths
 * alone and read nothing.
 */
#include "desktop/cmd/app/pickers.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/json/json.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "desktop/dialog/dialog.h"

namespace app {
namespace {

// clang-format off
const dialog::FileFilter supported{"Supported Files", {
    "pdf", "docx", "txt", "md", "csv", "json", "xml", "html", "htm", "js", "jsx", "ts", "tsx", "py", "java", "cpp",
    "c", "cc", "h", "cs", "php", "rb", "go", "rs", "swift", "kt", "scala", "sh", "bat", "yaml", "yml", "toml", "ini",
    "cfg", "conf", "log", "rtf", "png", "jpg", "jpeg", "webp",
}};
// clang-format on
const dialog::FileFilter media{"Media Files",
                               {"png", "jpg", "jpeg", "webp", "wav", "mp3", "mp4", "mov", "m4v", "webm"}};
// A shift by 20 multiplies by 1,048,576, so the limits are 10,485,760 and 104,857,600 bytes.
constexpr std::uint64_t largestFile = 10u << 20, largestMedia = 100u << 20;

// An empty DataURL means that the content was refused or could not be read; recordsOf decides by
// it whether to keep the record.
struct fileRecord {
    std::string DataURL, Filename, Path;
};
constexpr auto JsonFields(const fileRecord&) {
    return json::Fields{
        json::Field("dataURL", &fileRecord::DataURL),
        json::Field("filename", &fileRecord::Filename),
        json::Field("path", &fileRecord::Path),
    };
}

std::optional<std::string> readSupported(const std::string& path) {
    // The size is fetched for the warning below. The limit itself is enforced by ReadRegular.
    const auto info = files::Stat(path);
    if (!info) {
        base::log::Error("failed to get file info", {{"error", info.error()}, {"filename", path}});
        return std::nullopt;
    }
    auto bytes = files::ReadRegular(path, largestFile);
    if (bytes) return *std::move(bytes);
    if (bytes.error().Is(files::ErrTooLarge))
        base::log::Warn("file too large, skipping", {{"filename", files::Base(path)}, {"size", info->Size}});
    else
        base::log::Error("failed to read file", {{"error", bytes.error()}, {"filename", path}});
    return std::nullopt;
}

std::optional<std::string> readMedia(const std::string& path) {
    // The size is checked before anything is read, and the limit is passed on to the read as well,
    // since the file may grow in between.
    if (const auto info = files::Stat(path); !info || info->Size > largestMedia) {
        base::log::Warn("media file unreadable or too large, skipping", {{"filename", files::Base(path)}});
        return std::nullopt;
    }
    auto bytes = files::ReadRegular(path, largestMedia);
    if (bytes) return *std::move(bytes);
    base::log::Error("failed to read media file", {{"error", bytes.error()}, {"filename", path}});
    return std::nullopt;
}

// What becomes of a file that gave no content: dropped from the answer, or kept with its name and
// path.
enum class leftOut { Silently, Named };

// Keeps the order of the paths. The reader is called only for an allowed extension, so files of
// another kind are never opened.
std::string recordsOf(std::span<const std::string> paths, const dialog::FileFilter& filter,
                      std::string_view noun, std::optional<std::string> (*read)(const std::string&),
                      leftOut others = leftOut::Silently) {
    std::vector<fileRecord> records;
    for (const auto& path : paths) {
        const std::string name(files::Base(path));
        // Cuts at the last dot and ignores case: "a.tar.gz" gives "gz" and "full.PDF" gives "pdf".
        // Without a dot the extension is empty, which no filter lists, so the file is refused.
        const auto cut = text::CutLast(name, ".");
        const auto extension = cut ? text::Lower(cut->second) : "";
        fileRecord record{.Filename = name, .Path = path};
        if (std::ranges::count(filter.Extensions, extension) == 0)
            base::log::Warn(fmt::format("{} extension not allowed, skipping", noun),
                            {{"filename", name}, {"extension", extension}});
        else if (const auto bytes = read(path))
            record.DataURL =
                fmt::format("data:{};base64,{}", files::ContentType(*bytes), base::ToBase64(*bytes));
        // The test is on the whole URL and not on the bytes: a file read as empty still has its
        // "data:" prefix and is kept.
        if (!record.DataURL.empty() || others == leftOut::Named) records.push_back(std::move(record));
    }
    // No records give "null" and not "[]", so the page has one value to test for.
    return records.empty() ? "null" : json::Write(records);
}

// A cancelled dialog and a failed one both become an empty list, which the callers turn into
// "null".
std::vector<std::string> choose(base::Context& ctx, const dialog::Request& request, std::string_view what) {
    auto paths = dialog::Choose(ctx, request);
    if (paths) return *std::move(paths);
    base::log::Debug(fmt::format("{} selection cancelled or failed", what), {{"error", paths.error()}});
    return {};
}

}  // namespace

std::string ReadSupportedFiles(std::span<const std::string> paths) {
    return recordsOf(paths, supported, "file", readSupported);
}

std::string ReadMediaFiles(std::span<const std::string> paths) {
    return recordsOf(paths, media, "media", readMedia);
}

std::string ReadDroppedFiles(std::span<const std::string> paths) {
    return recordsOf(paths, media, "media", readMedia, leftOut::Named);
}

std::string SelectFiles(base::Context& ctx) {
    return ReadSupportedFiles(
        choose(ctx, {dialog::Choice::Files, "Select Files", {supported}}, "Multiple file"));
}

std::string SelectMediaFiles(base::Context& ctx) {
    return ReadMediaFiles(choose(ctx, {dialog::Choice::Files, "Select Media", {media}}, "Media"));
}

// No filter and no size limit apply here. The answer is an array even when only one file may be
// chosen.
std::string SelectUploadFiles(base::Context& ctx, bool several) {
    const auto paths =
        dialog::Choose(ctx, {several ? dialog::Choice::Files : dialog::Choice::File, "Choose files to upload"});
    return paths ? json::Write(*paths) : "null";
}

std::string SelectWorkingDirectory(base::Context& ctx) {
    const auto paths =
        choose(ctx, {.Choice = dialog::Choice::Folder, .Title = "Select Working Directory", .ShowHidden = true},
               "Directory");
    // A cancelled choice leaves the list empty, so front() must not be reached. The answer is a
    // single JSON string, unlike the arrays above.
    if (paths.empty()) return "null";
    base::log::Debug("Directory selected", {{"path", paths.front()}});
    return json::Write(paths.front());
}

}  // namespace app

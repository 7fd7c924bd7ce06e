#include "cli/line/file_data.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <array>

#include "base/console.h"
#include "base/files.h"
#include "base/text.h"

namespace cli {
namespace {

constexpr std::uint64_t maxSize = 100 << 20;

// Without the backslashes that a shell, or a terminal that a file was dropped on, puts in.
std::string normalizeFilePath(std::string_view path) {
    std::string out;
    for (std::size_t at = 0; at < path.size(); at++) {
        const bool escaped = path[at] == '\\' && at + 1 < path.size() &&
                             std::string_view(" ()[]{}$&;'\\*?~").find(path[at + 1]) != std::string_view::npos;
        out += path[escaped ? ++at : at];
    }
    return out;
}

base::Result<sdk::ImageData> getImageData(const std::string& path) {
    static constexpr std::array<std::string_view, 5> accepted{"image/jpeg", "image/jpg", "image/png",
                                                              "image/webp", "audio/wave"};
    // Its kind comes first: it says more about a large file of the wrong kind than its size.
    auto start = TRY(files::ReadStart(path, 512));
    if (start.empty()) return base::Error("EOF");
    start.resize(512);  // what a shorter file lacks counts as zeros
    const auto type = files::ContentType(start);
    if (std::ranges::find(accepted, type) == accepted.end())
        return base::Error(fmt::format("invalid file type: {}", type));
    if (TRY(files::Stat(path)).Size > maxSize) return base::Error("file size exceeds maximum limit (100MB)");
    return sdk::ImageData{TRY(files::Read(path, maxSize))};
}

}  // namespace

std::vector<std::string> extractFileNames(std::string_view text) {
    // Blanks may be part of a path, so that it runs to the first ending that we know.
    static const re2::RE2 pattern(R"(((?:[a-zA-Z]:)?(?:\./|/|\\)[\S\\ ]+?\.(?i:jpg|jpeg|png|webp|wav)\b))");
    std::vector<std::string> names;
    re2::StringPiece rest(text.data(), text.size());
    for (std::string name; re2::RE2::FindAndConsume(&rest, pattern, &name);) names.push_back(name);
    return names;
}

base::Result<FileData> extractFileData(std::string text) {
    FileData out;
    for (const auto& name : extractFileNames(text)) {
        const auto path = normalizeFilePath(name);
        auto data = getImageData(path);
        if (!data && data.error().Is(base::ErrNotExist)) continue;
        if (!data) {
            base::Print(stderr, "Couldn't process file: {}\n", text::Quote(data.error().Text()));
            return data.error();
        }
        const bool sound = text::Lower(files::Extension(path)) == ".wav";
        base::Print(stderr, "Added {} '{}'\n", sound ? "audio" : "image", path);
        for (const auto& written : {"'" + path + "'", "'" + name + "'", name})
            text = text::ReplaceAll(text, written, "");
        out.Files.push_back(std::move(*data));
    }
    out.Text = text::Trim(text);
    return out;
}

}  // namespace cli

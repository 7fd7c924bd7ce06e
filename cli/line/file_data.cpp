/*
 * Finds paths of pictures and sounds in a prompt, reads those files and takes their paths out of
 * the text. Paths that lead nowhere stay as ordinary words, while any other failure ends the whole
 * call.
 */
#include "cli/line/file_data.h"

#include <re2/re2.h>

#include "base/process/console.h"
#include "base/text.h"
#include "cli/internal/filedata/filedata.h"

namespace cli {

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
        const auto path = filedata::ShellUnescape(name);
        auto data = filedata::GetData(path);
        if (!data && data.error().Is(base::ErrNotExist)) continue;
        if (!data) {
            base::Print(stderr, "Couldn't process file: {}\n", text::Quote(data.error().Text()));
            return data.error();
        }
        base::Print(stderr, "Added {} '{}'\n", filedata::Kind(path), path);
        // The quoted forms go first; otherwise removing the bare name would leave two lone quotes
        // behind.
        for (const auto& written : {"'" + path + "'", "'" + name + "'", name})
            text = text::ReplaceAll(text, written, "");
        out.Files.push_back(std::move(*data));
    }
    out.Text = text::Trim(text);
    return out;
}

}  // namespace cli

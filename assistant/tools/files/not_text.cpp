#include "assistant/tools/files/not_text.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "assistant/tools/formats/workbook_text.h"
#include "base/files/files.h"
#include "base/text.h"

namespace tools {
namespace {

// The commands that are there differ from one computer to the next.
constexpr struct kind {
    std::string_view Extensions, What, How;
} kinds[] = {
    {".docx", "a Word document",
     "Get its words by a command: `soffice --headless --convert-to txt FILE`, `textutil -convert txt -stdout "
     "FILE` on a Mac, or, with sandbox: true, `unzip -p FILE word/document.xml`, which has them among tags."},
    {".doc .odt .pages .rtf", "a text document",
     "Get its words by a command: `soffice --headless --convert-to txt FILE`, or `textutil -convert txt "
     "-stdout FILE` on a Mac."},
    {".pptx .ppt .odp .key", "a presentation",
     "Convert it first, `soffice --headless --convert-to pdf FILE`, and read the PDF."},
    {".xlsx .xlsm .xltx .xltm", "a workbook", "Read it without start and end."},
    {".xls .ods .numbers", "a workbook of another kind",
     "Convert it first, `soffice --headless --convert-to xlsx FILE`, and read that."},
    {".zip .tar .gz .tgz .bz2 .xz .7z .rar .jar", "an archive",
     "List what is in it by a command with sandbox: true, `unzip -l FILE` or `tar -tf FILE`."},
    {".sqlite .sqlite3 .db", "a database", "Ask it by a command: `sqlite3 -readonly FILE .schema`."},
};

const kind* kindOf(std::string_view path) {
    const auto extension = text::Lower(files::Extension(path));
    if (extension.empty()) return nullptr;
    const auto* found = std::ranges::find_if(
        kinds, [&](const kind& each) { return text::IsOneOf(extension, text::Split(each.Extensions, " ")); });
    return found == std::end(kinds) ? nullptr : found;
}

}  // namespace

// A log may hold a stray control character; a NUL stands in no text but UTF-16, which has its mark. Other marks
// prove nothing: a table that begins with "BMI" has that of a bitmap.
bool IsText(std::string_view start) {
    const auto type = files::ContentType(start);
    return type.starts_with("text/") || (type != "application/pdf" && !start.contains('\0'));
}

std::optional<base::Error> NotText(std::string_view path, std::string_view start) {
    if (IsText(start)) return std::nullopt;
    if (const auto* kind = kindOf(path))
        return base::Error(fmt::format("{} is {}, not text. {}", path, kind->What, kind->How));
    const auto extension = text::Lower(files::Extension(path));
    return base::Error(fmt::format("{} is not text ({}, {}). `file` may tell more about it.", path,
                                   extension.empty() ? "no extension" : extension, files::ContentType(start)));
}

std::string_view SearcherOf(std::string_view path) {
    if (text::Lower(files::Extension(path)) == ".pdf") return "read_pdf with action=search";
    if (IsWorkbookPath(path)) return "read";
    return kindOf(path) ? "a command, which read names" : "";
}

std::optional<base::Error> NotText(std::string_view path, int file) {
    std::string start(TellingBytes, '\0');
    start.resize(static_cast<std::size_t>(std::max<ssize_t>(0, ::pread(file, start.data(), start.size(), 0))));
    return NotText(path, start);
}

}  // namespace tools

// view: puts finished work in front of the person.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/code/code.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t maxFiles = 12;

constexpr struct {
    std::string_view Extensions, Text;
} treatments[] = {
    {".md .markdown", "rendered as formatted markdown"},
    {".pdf", "rendered page by page in the app (any length), with zoom, a page number and selectable text"},
    {".csv .tsv", "rendered as a table"},
    {".htm .html",
     "rendered as a live page WITHOUT a network, with the source a click away: scripts, styles, fonts and "
     "pictures from the web do not load there, so put what the page needs into the folder and "
     "name it from there"},
    {".xlsx .xlsm .xltx",
     "rendered as its spreadsheet app shows it, a tab per sheet: each cell as formatted, with its fonts, "
     "fills, borders, merges and widths, and every formula's result — computed when the file stores none"},
    {".xls",
     "rendered as tables, a tab per sheet, each cell as formatted (an old binary workbook: no fills or "
     "borders; save as .xlsx for those)"},
    {".docx",
     "rendered page by page as Word lays it out: fonts, colours, tables, pictures, headers and footers"},
    {".pptx",
     "rendered slide by slide (text, pictures, shapes, tables) with the speaker notes; charts are not drawn"},
    {".doc .rtf .odt .ods .odp .ppt",
     "converted for viewing when this computer can (LibreOffice when installed; .doc, .rtf and .odt also by "
     "macOS's textutil), otherwise opened in its own application — prefer PDF, DOCX or PPTX"},
    {".key .pages .numbers",
     "shown as the preview picture saved inside the file (the first page only) unless LibreOffice is "
     "installed — prefer PDF when the user should read all of it"},
    {".png .jpg .jpeg .gif .webp .bmp .svg", "shown as an image (several images become a gallery)"},
    {".mp3 .m4a .wav .ogg .flac .mp4 .m4v .mov .webm", "played, with a speed control"},
    {".zip .tar .gz .dmg .db .sqlite",
     "NOT rendered in the app — this format opens in its own application, so prefer CSV, HTML, PDF or "
     "markdown when the user should see it in the conversation"},
};

std::string_view viewerTreatment(std::string_view path) {
    const auto extension = text::Lower(files::Extension(path));
    for (const auto& treatment : treatments)
        if (text::IsOneOf(extension, text::Words(treatment.Extensions))) return treatment.Text;
    return "shown as text";
}

std::string describePresentation(const std::vector<std::string>& paths) {
    auto text = paths.size() == 1
                    ? fmt::format("Showing {} in the viewer", paths[0])
                    : fmt::format("Showing {} files in the viewer, opened on {}", paths.size(), paths[0]);
    text += ". The user sees:\n";
    for (const auto& path : paths) text += fmt::format("- {} — {}\n", path, viewerTreatment(path));
    return text +
           "Nothing else was opened; every other file in the folder is one click away in the viewer's Files "
           "browser.";
}

base::Result<std::string> showable(const std::string& workingDir, const std::string& given) {
    const auto path = TRY(CleanWorkspacePath(workingDir, ExistingPath(workingDir, given)));
    const auto info = TRY(StatWithinWorkspace(workingDir, path), given + " cannot be shown");
    if (info.IsFolder) return base::Error(given + " is a directory; show a file");
    if (info.Size == 0)
        return base::Error(given + " is empty, so there is nothing to show; write it before presenting it");
    return path;
}

class viewTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit viewTool(std::shared_ptr<Viewer> viewer)
        : Described("view",
                    "Show finished work to the user: opens these files in the app's viewer, side by side with "
                    "the conversation. This is the ONLY thing that puts a file on screen — writing a file "
                    "opens nothing — so call it once your deliverable is ready and verified, with the result, "
                    "not the scaffolding (never the script that generated it or an input to another file). "
                    "Several images become a gallery. It returns no file contents; use read for that.",
                    {"paths"},
                    {{"paths", schema::Array("The files to show, best first — workspace-relative paths. The "
                                             "first one is what the viewer opens on.",
                                             schema::String())},
                     {"caption", schema::String("One short line saying what the user is looking at, e.g. "
                                                "\"10-year rainfall by state, hover any state\". Optional.")}}),
          viewer(std::move(viewer)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto paths = OptionalStringSlice(arguments, "paths");
        return {.Summary = "show " + (paths.empty() ? "the file" : text::Join(paths, ", ")) + " in the viewer"};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext& at,
                                     const Arguments& arguments) override {
        if (!viewer) return base::Error("view is not configured with a viewer");
        const auto given = OptionalStringSlice(arguments, "paths");
        if (given.empty()) return base::Error("paths must list at least one file to show");
        if (given.size() > maxFiles)
            return base::Error(
                fmt::format("view shows at most {} files at once; present the ones that answer the request "
                            "and leave the rest for the user to open",
                            maxFiles));
        std::vector<std::string> paths;
        for (const auto& each : given)
            if (auto path = TRY(showable(at.WorkingDir, each)); std::ranges::count(paths, path) == 0)
                paths.push_back(std::move(path));
        TRY(viewer->Show(paths, TrimmedString(arguments, "caption")), "the viewer could not show that");
        return ToolResult{.Content = describePresentation(paths)};
    }

private:
    const std::shared_ptr<Viewer> viewer;
};

}  // namespace

std::shared_ptr<Tool> NewViewTool(std::shared_ptr<Viewer> viewer) {
    return std::make_shared<viewTool>(std::move(viewer));
}

}  // namespace tools

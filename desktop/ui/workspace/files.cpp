/*
 * Answers the window's requests about the workspace: its default folder, a folder's listing, a
 * file's content and opening a file in its own application. Each path from a request is checked
 * against the workspace before it is used, and what fails is refused with a status and a sentence.
 * Listings and contents are sent with no-store, so that the window sees the files as they are now.
 */
#include "desktop/ui/workspace/files.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/prompt/scratch.h"
#include "assistant/tools/args/workspace.h"
#include "base/files/folders.h"
#include "base/files/open_file.h"
#include "base/text.h"
#include "base/text_encoding.h"
#include "desktop/ui/http/file_answer.h"
#include "platform/system.h"

namespace ui {
namespace {

// Up to 100,000 names are read and sorted, so the 500 shown are the first in order and not just
// the first found.
constexpr std::size_t mostEntries = 500, mostNames = 100'000;
constexpr std::size_t sniffedBytes = 512;

// 100 MiB for the three document types, 20 MiB for the rest.
std::uint64_t previewLimit(std::string_view path) {
    static constexpr std::string_view documents[] = {".pdf", ".docx", ".pptx"};
    return text::IsOneOf(text::Lower(files::Extension(path)), documents) ? 100u << 20 : 20u << 20;
}

// Folders first. Sizes are looked up last, for what is shown.
AgentFilesResponse listing(const std::string& dir, const std::string& folder, std::vector<files::Entry> all) {
    // Hidden names go before anything is counted, so they neither fill the list nor mark it as
    // truncated.
    std::erase_if(all, [](const auto& entry) { return entry.Name.starts_with('.'); });
    // A link to a folder is listed as a folder.
    for (auto& entry : all) entry.IsFolder |= entry.IsLink && files::IsFolder(folder + '/' + entry.Name);
    // False sorts before true, hence the negation. Names that differ only in case keep the order
    // in which they were read.
    std::ranges::stable_sort(
        all, {}, [](const auto& entry) { return std::pair(!entry.IsFolder, text::Lower(entry.Name)); });

    // Truncated has to be worked out before the resize: 600 entries give true and a list of 500.
    AgentFilesResponse out{.Dir = dir, .Truncated = all.size() > mostEntries};
    all.resize(std::min(all.size(), mostEntries));
    for (const auto& entry : all) {
        // For a link to a file this is the size of the link itself. A file that has vanished since
        // gets 0, and JSON leaves that out.
        const auto info = files::LStat(folder + '/' + entry.Name);
        out.Entries.push_back({entry.Name, entry.IsFolder, info && !entry.IsFolder ? info->Size : 0});
    }
    return out;
}

// With the letters of a text: what banks export is seldom in UTF-8.
base::Result<std::string> contentTypeOf(int file, std::uint64_t size) {
    auto content = TRY(files::ReadUpTo(file, sniffedBytes));
    const auto type = files::ContentType(content);
    if (!type.starts_with("text/")) return std::string(type);
    // Reads on from the sniffed bytes, because a letter that settles the encoding may come late.
    // The entire text is held in memory, so the caller has to limit the size first.
    content += TRY(files::ReadUpTo(file, size));
    return fmt::format("{}; charset={}", type.substr(0, type.find(';')),
                       text::Lower(String(text::EncodingOf(content))));
}

}  // namespace

base::Result<> AgentWorkspace(Call& call) {
    return call.Answer(WorkspaceFolderResponse{assistant::DefaultWorkspace()});
}

base::Result<> AgentFiles(Call& call) {
    const auto workspace = call.TrimmedQuery("workspace");
    if (workspace.empty()) return Refusal(400, "workspace is required");
    const auto view = TRY(OpenWorkspace(workspace));

    auto dir = call.TrimmedQuery("dir");
    const auto within = WithinWorkspace(workspace, dir);
    if (!within || within->starts_with("..")) return Refusal(400, "that folder is outside the workspace");
    // An empty or absolute dir becomes relative to the workspace, since it is appended to the
    // workspace path below and returned in the answer.
    if (dir.empty() || dir.starts_with('/')) dir = *within;
    if (!view.OpenFile(dir)) return NotInWorkspace(dir);

    const auto folder = workspace + '/' + dir;
    auto all = files::ListAtMost(folder, mostNames);
    if (!all) return Refusal(400, "that path is not a folder");
    call.Writer.Headers().Set("Cache-Control", "no-store");
    return call.Answer(listing(dir, folder, *std::move(all)));
}

base::Result<> AgentFile(Call& call) {
    const auto located = TRY(ConfineToWorkspace(call.Ctx, FileRequestOf(call)));
    // Size, type and content all come from this one open file, so a file put in its place
    // meanwhile does not mix with it.
    const auto [file, info] = TRY(located.Open());
    if (info.Size > previewLimit(located.Path)) return Refusal(413, "file is too large to preview");

    const auto type = TRY(contentTypeOf(file.Number(), info.Size));
    call.Writer.Headers().Set("Cache-Control", "no-store");
    // Shown as a page, its scripts would have the window's origin and cookie.
    if (type.starts_with("text/")) call.Writer.Headers().Set("Content-Security-Policy", "sandbox");
    return AnswerFile(call, type, file.Number(), info.Size, info.Modified);
}

// A path that cannot be resolved is the request's fault and gets 400 with the reason; 500 means
// that the system did not open the file.
base::Result<> AgentFileOpen(Call& call) {
    auto asked = call.Body<FileRequest>();
    if (!asked) return Refusal(400, "that request could not be read");
    asked->Workspace = text::Trim(asked->Workspace);
    asked->Path = text::Trim(asked->Path);
    const auto path = ResolveWorkspaceFile(call.Ctx, *asked);
    if (!path) return Refusal(400, path.error().Text());
    if (!platform::OpenAddress(*path)) return Refusal(500, "the file could not be opened");
    return call.Answer(FileOpenedResponse{});
}

}  // namespace ui

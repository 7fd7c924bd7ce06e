/*
 * Answers the page's request for a workbook with JSON, kept in memory for the files shown last.
 * AgentSheet confines the path to the workspace, checks the kind and size before reading, and
 * encodes a view only when recall has none. The mutex guards just the list, not the encoding.
 */
#include "desktop/ui/workspace/sheets/sheets.h"

#include <fmt/format.h>

#include "assistant/tools/formats/workbook_text.h"
#include "base/files/open_file.h"
#include "desktop/ui/workspace/confine.h"
#include "desktop/ui/workspace/sheets/view.h"

namespace ui {
namespace {

constexpr std::size_t maxFileBytes = 20u << 20, maxViews = 8;

}  // namespace

base::Result<> Sheets::AgentSheet(Call& call) {
    const auto found = ConfineToWorkspace(call.Ctx, FileRequestOf(call));
    if (!found) return Refusal(404, found.error().Text());
    const auto file = found->Open();
    if (!file) return Refusal(404, "could not open the workbook");
    if (!tools::IsWorkbookPath(found->Absolute))
        return Refusal(415, "this kind of workbook is read in the page");
    if (file->Info.Size > maxFileBytes) return Refusal(413, std::string(ErrWorkbookTooLarge.Text));

    // A changed size or time makes a new key, so an edited file is read anew and its old view ages
    // out.
    const auto key = fmt::format("{}|{}|{}", found->Absolute, file->Info.Size, file->Info.Modified.Text());
    auto encoded = recall(key);
    if (!encoded) {
        auto bytes = files::ReadUpTo(file->File.Number(), maxFileBytes);
        if (!bytes) return Refusal(500, "could not read the workbook");
        const auto view = ViewWorkbook(call.Ctx, *std::move(bytes));
        if (!view) return Refusal(422, view.error().Text());
        encoded = std::make_shared<const std::string>(json::Write(*view, {.EscapeHtml = true}));
        rememberSheetView(key, encoded);
    }
    call.Writer.Headers().Set("Cache-Control", "no-store");
    call.Writer.Headers().Set("Last-Modified", file->Info.Modified.Utc().Format("%a, %d %b %Y %H:%M:%S GMT"));
    return call.AnswerBytes("application/json", *encoded);
}

Sheets::Encoded Sheets::recall(const std::string& key) {
    std::lock_guard lock(mutex);
    // A hit does not move the entry, so views leave in the order they came. The shared pointer
    // keeps a text alive for an answer even after it is dropped.
    for (const auto& [known, view] : views)
        if (known == key) return view;
    return nullptr;
}

void Sheets::rememberSheetView(const std::string& key, Encoded view) {
    std::lock_guard lock(mutex);
    // Two threads may have encoded the same file at once; the second copy is not added.
    if (std::ranges::any_of(views, [&](const auto& known) { return known.first == key; })) return;
    views.emplace_back(key, std::move(view));
    if (views.size() > maxViews) views.pop_front();
}

}  // namespace ui

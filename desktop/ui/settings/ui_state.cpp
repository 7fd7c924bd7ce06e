/*
 * Keeps the page's preferences in memory and in a JSON file that is read at the first request. A
 * change is made on a copy, checked as a whole and written to disk, and only then does the copy
 * become what is in memory. A refused or failed change therefore leaves the values in memory as
 * they were. One mutex covers both reading and changing, so changes follow one another and none is
 * lost.
 */
#include "desktop/ui/settings/ui_state.h"

#include "base/files/files.h"
#include "base/log.h"

namespace ui {
namespace {

// All in bytes. The total counts keys and values but not the JSON around them. A request holds
// less than the total, so filling it takes several.
constexpr std::size_t maxKey = 200, maxValue = 64u << 10, maxTotal = 1u << 20, maxRequest = 256u << 10;

base::Error usage() {
    return Refusal(400,
                   R"(Send the changes as JSON: {"set": {"kovowenlo.<name>": "<value>" or null}}. Keys are )"
                   R"("theme" or start with "kovowenlo."; a value is at most 64 KB.)");
}

bool allowed(std::string_view key, std::string_view value) {
    constexpr std::string_view prefix = "kovowenlo.";
    if (key.size() > maxKey || value.size() > maxValue) return false;
    return key == "theme" || (key.starts_with(prefix) && key != prefix);
}

// Moves the file out of the way, so that the next save doesn't destroy what may still be recovered
// by hand.
UIStateValues startAfresh(const std::string& path, std::string_view warning, const base::Error& why) {
    base::log::Warn(warning, {{"error", why}});
    (void)files::Rename(path, path + ".corrupt");  // where that fails, so does writing over it
    return {};
}

UIStateValues load(const std::string& path) {
    const auto text = files::ReadRegular(path);
    // No file yet is the usual first start, with nothing to warn of or set aside.
    if (!text && text.error().Is(base::ErrNotExist)) return {};
    if (!text) return startAfresh(path, "could not read the UI preferences", text.error());
    auto values = json::Read<UIStateValues>(*text);
    if (!values)
        return startAfresh(path, "the UI preferences file is unreadable; starting afresh", values.error());
    std::erase_if(*values, [](const auto& entry) { return !allowed(entry.first, entry.second); });
    return *std::move(values);
}

}  // namespace

// The caller must hold mu for as long as it uses the reference, which points into `values`.
UIStateValues& UIState::loadLocked() {
    if (!values) values = load(path);
    return *values;
}

base::Result<> UIState::apply(const UIStateChanges& changes) {
    std::lock_guard lock(mu);
    auto next = loadLocked();
    for (const auto& [key, value] : changes) {
        // A removal is checked as an empty value, so its key has to be an allowed one too.
        if (!allowed(key, value.value_or(""))) return usage();
        if (value)
            next[key] = *value;
        else
            next.erase(key);
    }
    std::size_t total = 0;
    // Summed after all the changes, so a removal makes room for an addition in the same request,
    // whatever their order.
    for (const auto& [key, value] : next) total += key.size() + value.size();
    if (total > maxTotal) return usage();

    // A failure returns here, before `values` is touched.
    TRY(files::WriteAtomic(path, json::Write(next, {.Indent = 2}), {.Mode = 0600, .FolderMode = 0700}));
    values = std::move(next);
    return {};
}

base::Result<> UIState::GetUIState(Call& call) {
    std::lock_guard lock(mu);
    return call.Answer(UIStateResponse{loadLocked()});
}

base::Result<> UIState::PutUIState(Call& call) {
    const auto asked = call.Body<UIStateRequest>({.Limit = maxRequest, .OnlyKnownKeys = true});
    // A missing or null "set" is refused, while an empty object passes and merely writes the file
    // again.
    if (!asked || !asked->Set) return usage();
    TRY(apply(*asked->Set));
    return call.AnswerEmpty();
}

}  // namespace ui

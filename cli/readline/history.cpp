/*
 * Keeps typed inputs in memory for stepping through and merges the new ones into a file that
 * sessions share. NewHistory loads the file; Add and GoOn change the memory and a list of unsaved
 * inputs, and Save writes that list out under a lock. Trouble with the file is only noted and
 * stops no input.
 */
#include "cli/readline/history.h"

#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/home.h"

namespace cli::readline {
namespace {

constexpr std::ptrdiff_t limit = 100;

// One line of the file for each input: within one, lines are parted by what nobody can type.
constexpr std::string_view lineBreak = "\r";

void keepNewest(std::vector<std::string>& entries) {
    // Of 103 entries the first three go.
    if (std::ssize(entries) > limit) entries.erase(entries.begin(), entries.end() - limit);
}

// Makes the file when it is missing.
base::Result<std::vector<std::string>> saved() {
    const auto& file = ::config::HistoryFile;
    TRY(files::MakeFolders(TRY(::config::HomeFolder()), ::config::HomeFolderMode));
    TRY(files::Append(TRY(file.Path()), "", file.Mode));
    const auto lines = TRY(file.Read());
    std::vector<std::string> entries;
    for (auto line : text::Split(lines, "\n"))
        if (line = text::Trim(line); !line.empty()) entries.push_back(text::ReplaceAll(line, lineBreak, "\n"));
    keepNewest(entries);
    return entries;
}

base::Result<> append(const std::vector<std::string>& entries) {
    const auto& file = ::config::HistoryFile;
    // Held until the function returns: reading, adding and writing have to be one step, or two
    // sessions saving together could lose entries.
    const auto held = TRY(base::FolderLock::TakeFor(TRY(file.Path()), ::config::HomeFolderMode));
    auto all = TRY(saved());
    all.insert(all.end(), entries.begin(), entries.end());
    keepNewest(all);
    for (auto& entry : all) entry = text::ReplaceAll(entry, "\n", lineBreak);
    return file.Write(text::Join(all, "\n") + "\n");
}

}  // namespace

History NewHistory() {
    History history;
    if (auto entries = saved())
        history.entries = *std::move(entries);
    else
        history.note(entries.error());
    history.pos = history.entries.size();
    return history;
}

void History::note(const base::Error& trouble) {
    if (!std::exchange(troubled, true)) untold = trouble;
}

void History::Add(std::string text) {
    if (Enabled) unsaved.push_back(text);
    entries.push_back(std::move(text));
    keepNewest(entries);
    pos = entries.size();
}

void History::GoOn(const std::string& text) {
    if (entries.empty()) return Add(text);
    entries.back() += "\n" + text;
    // After a Save the list is empty, and a further line then changes only the memory.
    if (Enabled && !unsaved.empty()) unsaved.back() = entries.back();
    pos = entries.size();
}

void History::Save() {
    if (!Enabled || unsaved.empty()) return;
    // What could not be written stays in the list, so the next Save tries it again.
    if (auto written = append(unsaved))
        unsaved.clear();
    else
        note(written.error());
}

std::string History::Prev() {
    // Stops at the oldest entry, while Next goes one place past the newest, where current gives an
    // empty text.
    pos -= pos > 0;
    return current();
}

std::string History::Next() {
    pos += pos < entries.size();
    return current();
}

}  // namespace cli::readline

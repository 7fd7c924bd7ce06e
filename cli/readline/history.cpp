#include "cli/readline/history.h"

#include "base/files.h"
#include "base/text.h"

namespace cli::readline {
namespace {

constexpr std::ptrdiff_t limit = 100;

}  // namespace

base::Result<History> NewHistory() {
    History history;
    history.filename = files::Join(TRY(files::Home()), ".kovowenlo/history");
    TRY(files::MakeFolders(std::string(files::Folder(history.filename))));
    TRY(files::Append(history.filename, "", 0600));  // makes it when it is missing
    const auto lines = TRY(files::Read(history.filename));
    for (auto line : text::Split(lines, "\n"))
        if (line = text::Trim(line); !line.empty()) history.entries.push_back({std::string(line)});
    history.compact();
    return history;
}

void History::Add(std::string text) {
    entries.push_back({std::move(text), Enabled});
    changed = changed || Enabled;
    compact();
}

void History::compact() {
    if (std::ssize(entries) > limit) {
        entries.erase(entries.begin(), entries.end() - limit);
        changed = true;
    }
    pos = entries.size();
}

base::Result<> History::Save() {
    if (!Enabled || !changed) return {};
    std::string lines;
    for (const auto& entry : entries)
        if (entry.Lasts) lines.append(entry.Text).append("\n");
    TRY(files::WriteAtomic(filename, lines, {.Mode = 0600, .Temporary = "history.tmp"}));
    changed = false;
    return {};
}

std::string History::Prev() {
    pos -= pos > 0;
    return current();
}

std::string History::Next() {
    pos += pos < entries.size();
    return current();
}

}  // namespace cli::readline

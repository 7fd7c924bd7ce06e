#include "cli/readline/history.h"

#include "base/file_lock.h"
#include "base/files.h"
#include "base/text.h"
#include "config/home.h"

namespace cli::readline {
namespace {

constexpr std::ptrdiff_t limit = 100;

void keepNewest(std::vector<std::string>& entries) {
    if (std::ssize(entries) > limit) entries.erase(entries.begin(), entries.end() - limit);
}

base::Result<std::vector<std::string>> saved(const std::string& filename) {
    const auto lines = TRY(files::Read(filename));
    std::vector<std::string> entries;
    for (auto line : text::Split(lines, "\n"))
        if (line = text::Trim(line); !line.empty()) entries.emplace_back(line);
    keepNewest(entries);
    return entries;
}

}  // namespace

base::Result<History> NewHistory() {
    History history;
    history.filename = files::Join(TRY(files::Home()), ".kovowenlo/history");
    TRY(files::MakeFolders(std::string(files::Folder(history.filename))));
    TRY(files::Append(history.filename, "", 0600));  // makes it when it is missing
    history.entries = TRY(saved(history.filename));
    history.pos = history.entries.size();
    return history;
}

void History::Add(std::string text) {
    if (Enabled) unsaved.push_back(text);
    entries.push_back(std::move(text));
    keepNewest(entries);
    pos = entries.size();
}

base::Result<> History::Save() {
    if (!Enabled || unsaved.empty()) return {};
    const auto lock = TRY(base::FolderLock::TakeFor(filename));
    auto all = TRY(saved(filename));
    all.insert(all.end(), unsaved.begin(), unsaved.end());
    keepNewest(all);
    TRY(files::WriteAtomic(filename, text::Join(all, "\n") + "\n", ::config::HistoryFile.Options()));
    unsaved.clear();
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

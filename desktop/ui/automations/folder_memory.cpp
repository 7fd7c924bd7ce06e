#include "desktop/ui/automations/folder_memory.h"

#include <algorithm>
#include <array>
#include <utility>

namespace ui {

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::seconds quietFor{29};
constexpr int lastEcho = 2;
// Before the next run is told of the same files: a cloud may be away for a night.
constexpr std::array<std::chrono::minutes, 5> afterFailures{0min, 15min, 1h, 4h, 16h};

}  // namespace

void FolderMemory::NotePutBack(const std::string& name, const FileVersion& version) {
    Told.Files[name] = version;
    News.erase(name);
}

void FolderMemory::Compare(const FolderScan& found, base::Time now) {
    std::erase_if(News, [&](const auto& entry) { return !found.Files.contains(entry.first); });
    for (const auto& [name, version] : found.Files) {
        const auto told = Told.Files.find(name);
        // One that only comes into view because others were deleted is old.
        if (told == Told.Files.end() && !News.contains(name) && !Told.Covers(name, version.Modified))
            Told.Files[name] = version;
        else if (told != Told.Files.end() && told->second == version)
            News.erase(name);
        else if (const auto known = News.find(name); known == News.end() || known->second.Version != version)
            News[name] = {version, now};
    }
    Told.Capped = found.Capped;
    Told.Since = found.Since;
}

FolderNews FolderMemory::Due(base::Time now) const {
    FolderNews due;
    for (const auto& [name, file] : News)
        if (now - file.Since >= quietFor) due.emplace(name, file);
    const bool startsRun = std::ranges::any_of(due, [](const auto& entry) { return entry.second.StartsRun(); });
    return startsRun ? due : FolderNews{};
}

void FolderMemory::Tell(const std::string& run, const FolderNews& news) {
    Run = run;
    Telling = news;
    for (const auto& [name, file] : news) {
        Told.Files[name] = file.Version;
        News.erase(name);
    }
}

void FolderMemory::Settle(const FolderScan& found,
                          const std::function<bool(const std::string&, base::Time)>& isOwn, int echo,
                          base::Time now) {
    const auto old = std::exchange(Told, {.Capped = found.Capped, .Since = found.Since});
    const auto isTold = [&](const std::string& name, const FileVersion& version) {
        if (const auto told = Telling.find(name); told != Telling.end()) return told->second.Version == version;
        const auto known = old.Files.find(name);
        if (known != old.Files.end() && known->second == version) return true;
        // A command may have moved it, which no record tells.
        return std::ranges::any_of(Telling, [&](const auto& told) {
            return told.second.Version == version && !found.Files.contains(told.first);
        });
    };
    for (const auto& [name, version] : found.Files) {
        if (const auto told = old.Files.find(name); News.contains(name)) {
            // Not told to this run, so due for the next one.
            if (told != old.Files.end()) Told.Files.insert(*told);
        } else if (isTold(name, version) || !old.Covers(name, version.Modified) ||
                   isOwn(name, version.Modified)) {
            Told.Files[name] = version;
        } else {
            News[name] = {version, now, echo};
        }
    }
}

void FolderMemory::TakeBack(const FolderScan& found, base::Time now) {
    for (const auto& [name, told] : Telling) {
        const auto file = found.Files.find(name);
        if (file == found.Files.end()) continue;
        Told.Files.erase(name);
        auto& news = News[name] = {file->second, now, lastEcho, told.Failures + 1};
        if (told.Failures >= std::ssize(afterFailures)) continue;
        news.Since = now + afterFailures[told.Failures];
        news.Echo = told.Echo;
    }
}

bool FolderMemory::HasFailed() const {
    return std::ranges::any_of(News, [](const auto& entry) { return entry.second.Failures > 0; });
}

int EchoOf(const FolderNews& news) {
    int least = news.empty() ? 0 : lastEcho;
    for (const auto& [name, file] : news) least = std::min(least, file.Echo);
    return std::min(least + 1, lastEcho);
}

}  // namespace ui

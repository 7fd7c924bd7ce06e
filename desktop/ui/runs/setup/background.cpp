#include "desktop/ui/runs/setup/background.h"

#include <algorithm>

#include "base/text.h"

namespace ui {
namespace {

constexpr std::size_t keptWhenOver = 20;  // chats; each shell may hold half a megabyte of output

}  // namespace

ChatBackground::Taken ChatBackground::Take(const std::string& chatID,
                                           std::shared_ptr<assistant::EventSink> events) {
    if (chatID.empty()) {
        const chat own;
        own.Tasks->SetEvents(std::move(events));
        return {own.Shells, own.Tasks, base::Hold([own] {
                    own.Tasks->Close();
                    own.Shells->Close();
                })};
    }

    std::lock_guard lock(mutex);
    auto& kept = chats[chatID];
    const auto place = kept.Sinks.insert(kept.Sinks.end(), events);
    kept.Tasks->SetEvents(std::move(events));
    const auto release = [this, chatID, &kept, place] {
        std::vector<chat> over;  // it ends after the lock
        std::lock_guard lock(mutex);
        kept.Sinks.erase(place);
        kept.Tasks->SetEvents(kept.Sinks.empty() ? nullptr : kept.Sinks.back());
        kept.Released = ++released;
        if (kept.Sinks.empty() && kept.Tasks->List().empty() && kept.Shells->List().empty())
            chats.erase(chatID);
        over = takeOldestLocked();
    };
    return {kept.Shells, kept.Tasks, base::Hold(release)};
}

std::vector<ChatBackground::chat> ChatBackground::takeOldestLocked() {
    std::vector<std::pair<std::uint64_t, std::string>> over;
    for (const auto& [id, chat] : chats)
        if (chat.IsOver()) over.emplace_back(chat.Released, id);
    std::ranges::sort(over, std::greater());
    std::vector<chat> oldest;
    for (auto i = keptWhenOver; i < over.size(); i++)
        oldest.push_back(std::move(chats.extract(over[i].second).mapped()));
    return oldest;
}

std::shared_ptr<tools::BackgroundShells> ChatBackground::PeekAgentShells(std::string_view chatID) const {
    std::lock_guard lock(mutex);
    const auto found = chats.find(text::Trim(chatID));
    return found == chats.end() ? nullptr : found->second.Shells;
}

std::shared_ptr<assistant::TaskManager> ChatBackground::PeekAgentTasks(std::string_view chatID) const {
    std::lock_guard lock(mutex);
    const auto found = chats.find(chatID);
    return found == chats.end() ? nullptr : found->second.Tasks;
}

}  // namespace ui

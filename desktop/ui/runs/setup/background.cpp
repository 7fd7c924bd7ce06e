#include "desktop/ui/runs/setup/background.h"

#include "base/text.h"

namespace ui {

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
        std::lock_guard lock(mutex);
        kept.Sinks.erase(place);
        kept.Tasks->SetEvents(kept.Sinks.empty() ? nullptr : kept.Sinks.back());
        if (kept.Sinks.empty() && kept.Tasks->List().empty() && kept.Shells->List().empty())
            chats.erase(chatID);
    };
    return {kept.Shells, kept.Tasks, base::Hold(release)};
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

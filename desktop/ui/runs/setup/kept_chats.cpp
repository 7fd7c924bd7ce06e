#include "desktop/ui/runs/setup/kept_chats.h"

#include <algorithm>

#include "base/text.h"

namespace ui {
namespace {

constexpr std::size_t keptWhenOver = 20;    // chats; each shell may hold half a megabyte of output
constexpr std::size_t withIdleServers = 3;  // chats

}  // namespace

KeptChats::KeptChats(mcp::Tokens& signIns, mcp::ManifestSource& manifest, ChangeHub& serverChanges,
                     std::chrono::milliseconds idleServers)
    : signIns(signIns),
      manifest(manifest),
      serverChanges(serverChanges.Subscribe()),
      idleServers(idleServers),
      tidying([this] { endIdleServers(); }) {}

KeptChats::~KeptChats() { life.Cancel(); }

KeptChats::Taken KeptChats::Take(const std::string& chatID, const std::string& folder,
                                 std::shared_ptr<assistant::EventSink> events) {
    if (chatID.empty()) {
        KeptChat own{.Servers = std::make_shared<ToolServers>(signIns, manifest, folder)};
        own.Tasks->SetEvents(std::move(events));
        return {own, base::Hold([tasks = own.Tasks, shells = own.Shells] {
                    tasks->Close();
                    shells->Close();
                })};
    }

    std::shared_ptr<ToolServers> elsewhere;  // ends after the lock
    std::lock_guard lock(mutex);
    auto& kept = chats[chatID];
    if (!kept) kept = std::make_shared<chat>();
    if (kept->Folder != folder) {
        // What was allowed may name a file or a command of the other folder.
        if (!kept->Folder.empty()) kept->Approvals = std::make_shared<assistant::ApprovalState>();
        elsewhere = std::exchange(kept->Servers, nullptr);
        kept->Folder = folder;
    }
    if (!kept->Servers) kept->Servers = std::make_shared<ToolServers>(signIns, manifest, folder);
    const auto place = kept->Sinks.insert(kept->Sinks.end(), events);
    kept->Tasks->SetEvents(std::move(events));
    return {*kept, base::Hold([this, kept, place] { release(*kept, place); })};
}

void KeptChats::release(chat& kept, std::list<std::shared_ptr<assistant::EventSink>>::iterator place) {
    leftovers old;
    std::lock_guard lock(mutex);
    kept.Sinks.erase(place);
    kept.Tasks->SetEvents(kept.Sinks.empty() ? nullptr : kept.Sinks.back());
    kept.Released = clock::now();
    takeOldestLocked(old);
}

void KeptChats::ForgetSince(const std::string& chatID, base::Time time) {
    if (const auto tasks = PeekAgentTasks(chatID)) tasks->ForgetSince(time);
}

void KeptChats::End(const std::string& chatID) {
    std::unique_lock lock(mutex);
    const auto ended = chats.extract(chatID);
    lock.unlock();
    if (!ended) return;
    ended.mapped()->Tasks->Close();
    ended.mapped()->Shells->Close();
}

void KeptChats::takeOldestLocked(leftovers& old) {
    std::vector<std::pair<clock::time_point, std::string>> over;
    std::vector<std::pair<clock::time_point, chat*>> idle;
    for (const auto& [id, chat] : chats) {
        if (chat->IsOver()) over.emplace_back(chat->Released, id);
        if (chat->Sinks.empty() && chat->Servers) idle.emplace_back(chat->Released, chat.get());
    }
    std::ranges::sort(idle, std::greater());
    for (auto i = withIdleServers; i < idle.size(); i++)
        old.Servers.push_back(std::exchange(idle[i].second->Servers, nullptr));
    std::ranges::sort(over, std::greater());
    for (auto i = keptWhenOver; i < over.size(); i++)
        old.Chats.push_back(std::move(chats.extract(over[i].second).mapped()));
}

void KeptChats::endIdleServers() {
    while (!life.Cancelled()) {
        base::Context until(life, idleServers / 10);
        const bool changed = serverChanges->Pop(until).has_value();
        leftovers old;
        std::lock_guard lock(mutex);
        for (const auto& [id, chat] : chats)
            if (chat->Sinks.empty() && (changed || clock::now() - chat->Released >= idleServers))
                old.Servers.push_back(std::exchange(chat->Servers, nullptr));
    }
}

const KeptChats::chat* KeptChats::findLocked(std::string_view chatID) const {
    const auto found = chats.find(text::Trim(chatID));
    if (found == chats.end()) return nullptr;
    const auto& kept = *found->second;
    const bool plain = kept.Sinks.empty() && kept.Tasks->List().empty() && kept.Shells->List().empty();
    return plain ? nullptr : &kept;
}

std::shared_ptr<tools::BackgroundShells> KeptChats::PeekAgentShells(std::string_view chatID) const {
    std::lock_guard lock(mutex);
    const auto* found = findLocked(chatID);
    return found ? found->Shells : nullptr;
}

std::shared_ptr<assistant::TaskManager> KeptChats::PeekAgentTasks(std::string_view chatID) const {
    std::lock_guard lock(mutex);
    const auto* found = findLocked(chatID);
    return found ? found->Tasks : nullptr;
}

}  // namespace ui

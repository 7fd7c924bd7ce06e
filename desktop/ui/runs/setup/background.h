// What a chat's runs leave running: its background shells and tasks. They stay until the server ends, but of
// what has ended only the latest chats' is kept.
#pragma once
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "assistant/run/tasks.h"
#include "assistant/tools/shell/background_shells.h"
#include "base/hold.h"

namespace ui {

// Safe to use from several threads. It must outlive what it gives out.
class ChatBackground {
public:
    struct Taken {
        std::shared_ptr<tools::BackgroundShells> Shells;
        std::shared_ptr<assistant::TaskManager> Tasks;
        base::Hold Held;
    };
    // For one run. The tasks report to the `events` of the chat's latest run that still holds them. Without a
    // chat id, they are the run's own and end with it.
    Taken Take(const std::string& chatID, std::shared_ptr<assistant::EventSink> events);

    // Null for a chat that has no run and has never had a shell or a task.
    std::shared_ptr<tools::BackgroundShells> PeekAgentShells(std::string_view chatID) const;
    std::shared_ptr<assistant::TaskManager> PeekAgentTasks(std::string_view chatID) const;

private:
    struct chat {
        std::shared_ptr<tools::BackgroundShells> Shells = std::make_shared<tools::BackgroundShells>();
        std::shared_ptr<assistant::TaskManager> Tasks = std::make_shared<assistant::TaskManager>();
        std::list<std::shared_ptr<assistant::EventSink>> Sinks;  // of its runs, the latest last
        std::uint64_t Released = 0;  // when its last run ended, as a place in their order

        bool IsOver() const { return Sinks.empty() && Tasks->Running() == 0 && Shells->Running() == 0; }
    };
    std::vector<chat> takeOldestLocked();

    mutable std::mutex mutex;

    // Guarded by mutex.
    std::map<std::string, chat, std::less<>> chats;
    std::uint64_t released = 0;
};

}  // namespace ui

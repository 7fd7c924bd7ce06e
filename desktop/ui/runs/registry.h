// Which chats have a run going. A run takes, and holds to its end:
//
//   const auto awake = AcquireSleepInhibitor("agent run in progress");  // sleep.h
//   const auto counted = runs.Begin(chatID);
//   const auto stoppable = stops.Register(chatID, ctx);                 // stops.h
#pragma once
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/hold.h"

namespace ui {

inline constexpr base::ErrorKind ErrChatRunning{"the chat has a run going"};

// Safe to use from several threads. It must outlive what it gives out.
class RunRegistry {
public:
    // From now on this file lists the running chats, for readers outside; it is absent while there are none.
    // Gives those that ran when the program ended without warning.
    std::vector<std::string> Track(std::string path);

    base::Hold Begin(const std::string& chatID);  // a chat may have several runs; an empty id counts nothing
    bool Running(const std::string& chatID) const;
    std::vector<std::string> IDs() const;  // sorted

    // For changes that would pull a chat from under its run: ErrChatRunning, or `change` while no run of the
    // chat can begin.
    base::Result<> WhileIdle(const std::string& chatID, const std::function<base::Result<>()>& change);

private:
    void writeMarkerLocked() const;

    // Guarded by mu, which is held while the marker is written: it never shows an older state.
    mutable std::mutex mu;
    std::map<std::string, int> runs;
    std::multiset<std::string> changing;
    std::condition_variable changed;
    std::string marker;
};

}  // namespace ui

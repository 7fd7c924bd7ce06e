// The person's input events on their way into a tab.
#pragma once
#include <deque>

#include "assistant/browser/devtools/session.h"

namespace browser {

// One at a time and in order. Moves and turns of the wheel that wait behind a slow page are merged. Safe to use
// from several threads; never waits.
class InputQueue : public std::enable_shared_from_this<InputQueue> {
public:
    InputQueue(std::shared_ptr<devtools::Connection> connection, std::string session)
        : session(std::move(connection), std::move(session)) {}

    void Add(std::string_view method, json::Object parameters);

private:
    struct event {
        std::string_view Method;
        json::Object Parameters;
    };
    void sendNext();

    devtools::Session session;

    // Guarded by mutex.
    std::mutex mutex;
    std::deque<event> events;
    bool sending = false;
};

}  // namespace browser

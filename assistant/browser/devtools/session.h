// The calls to one target of the browser, and what ends them early.
#pragma once
#include "assistant/browser/devtools/connection.h"

namespace browser::devtools {

// A call that is under way.
class Ticket {
public:
    Answer Await(base::Context& ctx);  // once; gives up after a minute at the latest

private:
    friend class Session;
    std::shared_ptr<Connection> connection;
    std::shared_ptr<base::Queue<Answer>> answer = std::make_shared<base::Queue<Answer>>(1);
    int call = 0;
};

// Safe to use from several threads.
class Session {
public:
    // An empty id: the browser itself.
    Session(std::shared_ptr<Connection> connection, std::string id)
        : connection(std::move(connection)), id(std::move(id)) {}

    const std::string& ID() const { return id; }

    Ticket Send(std::string_view method, json::Object parameters = {});
    Answer Call(base::Context& ctx, std::string_view method, json::Object parameters = {});
    // For the calls that end an obstacle, and for those that the browser answers without the page.
    Answer CallAnyway(base::Context& ctx, std::string_view method, json::Object parameters = {});
    // Without waiting, whatever the obstacle. `then` may run on the connection's thread.
    void Tell(std::string_view method, json::Object parameters = {}, std::function<void(Answer)> then = {});

    // A crashed or closed tab answers no call, nor does one that shows a dialog. Fails those that wait, and all
    // that follow until Clear. ErrGone is never cleared.
    void Obstruct(const base::Error& why);
    void Clear(const base::ErrorKind& kind);
    std::optional<base::Error> Obstacle() const;

private:
    Ticket send(std::string_view method, json::Object parameters);

    const std::shared_ptr<Connection> connection;
    const std::string id;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::optional<base::Error> obstacle;
};

}  // namespace browser::devtools

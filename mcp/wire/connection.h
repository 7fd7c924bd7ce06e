// One JSON-RPC conversation: which answer belongs to which call. What is said in it is the Client's matter.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/queue.h"
#include "base/threads.h"
#include "mcp/wire/message.h"
#include "mcp/wire/transport.h"

namespace mcp {

inline constexpr base::ErrorKind ErrClientClosed{"mcp: the client was closed"};

// Safe to use from several threads.
class Connection {
public:
    struct Handlers {
        // On a thread of its own, with ten minutes to answer: it may ask the person.
        std::function<base::Result<json::Raw>(base::Context&, const Message&)> Request;
        // On the thread that reads: it must not wait.
        std::function<void(const Message&)> Notification;
    };

    // Reads from now on. `name` is the server's, for errors and the log.
    Connection(std::string name, std::unique_ptr<Transport> transport, Handlers handlers);
    ~Connection() { Close(); }

    // Waits until the Context's deadline; `limit` is for one that has none.
    base::Result<json::Raw> Call(base::Context& ctx, std::string_view method, json::Raw params,
                                 base::Context::Clock::duration limit);
    bool IsAsking() const { return asking > 0; }  // the other side waits for an answer of ours
    bool HasEnded();                              // the other side has gone
    base::Result<> Notify(base::Context& ctx, std::string_view method);
    void AgreeOn(std::string_view version) { transport->AgreeOn(version); }
    void Listen() { transport->Listen(); }
    std::string LastWords() const { return transport->LastWords(); }

    // Work that the other side has caused; its Context ends with Close. A flood of it is dropped.
    void Start(std::function<void(base::Context&)> work);
    // Waits for the handlers and for that work, so none of them may call it.
    void Close();

private:
    using slot = base::Queue<base::Result<json::Raw>>;

    base::Result<std::int64_t> expect(slot& answer);
    void settle(std::int64_t id, base::Result<json::Raw> outcome);
    base::Result<json::Raw> exchange(base::Context& ctx, const Message& request, slot& answer);
    void readAll();
    void take(Message message);
    void respond(base::Context& ctx, const Message& request);

    // Fixed once constructed.
    const std::string name;
    const std::unique_ptr<Transport> transport;
    const Handlers handlers;

    base::Context life;
    std::atomic<int> asking = 0;

    // Guarded by mutex.
    std::mutex mutex;
    std::int64_t lastID = 0;
    std::map<std::int64_t, slot*> pending;
    bool ended = false;

    std::once_flag closed;
    base::Threads threads;
};

}  // namespace mcp

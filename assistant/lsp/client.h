// The conversation with one language server: JSON-RPC, each message behind its Content-Length.
#pragma once
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "base/json/json.h"
#include "base/process/piped_program.h"
#include "base/queue.h"

namespace lsp {

// Takes the first message's body out of what has arrived. None: it is not whole yet.
base::Result<std::optional<std::string>> ReadFramedMessage(std::string& arrived);

// Safe to use from several threads.
class Client {
public:
    // Called on the reader's thread, in the order of arrival.
    using Listener = std::function<void(std::string_view method, const json::Raw& params)>;

    Client(base::PipedProgram& server, Listener onNotification);
    ~Client() { life.Cancel(); }

    // The result; "null" when the answer has none.
    base::Result<std::string> Call(base::Context& ctx, std::string_view method, const json::Value& params);
    base::Result<> Notify(base::Context& ctx, std::string_view method, const json::Value& params);
    bool Closed() const;

private:
    using reply = base::Queue<base::Result<std::string>>;

    base::Result<> writeMessage(base::Context& ctx, const json::Object& message);
    base::Result<> readLoop();
    base::Result<> take(std::string_view body);
    void failAllPending(const base::Error& why);

    base::PipedProgram& server;
    const Listener onNotification;
    base::Context life;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::int64_t nextID = 0;
    std::map<std::int64_t, reply*> pending;
    bool closed = false;

    std::jthread reader;
};

}  // namespace lsp

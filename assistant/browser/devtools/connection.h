// The DevTools protocol over two pipes: JSON messages, each ended by a zero byte.
#pragma once
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "assistant/browser/devtools/errors.h"
#include "base/context.h"
#include "base/descriptor.h"
#include "base/json/json.h"
#include "base/queue.h"

namespace browser::devtools {

using Answer = base::Result<json::Value>;

struct Event {
    std::string Session;  // empty: the browser's own
    std::string Method;
    json::Value Params;
};

// Safe to use from several threads. One thread hands out events and answers in the browser's order, so who has
// an answer sees what all earlier events did: otherwise a click would look settled before its navigation is
// known. What runs on that thread may send, but must never wait.
class Connection {
public:
    Connection(base::Descriptor input, base::Descriptor output);
    ~Connection() { Close(); }

    // Once. `onEnd` is the last thing that the thread calls.
    void Listen(std::function<void(const Event&)> onEvent, std::function<void()> onEnd);
    void Close();  // waits for the thread
    bool Alive() const;

    // Never waits. `then` is called once: with the answer, or by whoever fails the call. Gives the call's id.
    int Send(const std::string& session, std::string_view method, json::Object parameters,
             std::function<void(Answer)> then = {});
    void Forget(int call);                                            // nobody waits for it any more
    void Fail(const std::string& session, const base::Error& error);  // its calls that wait for an answer

private:
    struct waiting {
        std::string Session;
        std::function<void(Answer)> Then;
    };
    void read(const std::function<void(const Event&)>& onEvent);
    void take(std::string_view message, const std::function<void(const Event&)>& onEvent);
    void answer(int call, Answer result);
    void write();
    void failAll();

    base::Descriptor input, output;
    base::Context life;
    base::Queue<std::string> outgoing{100'000};
    std::once_flag closed;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::map<int, waiting> calls;
    int lastCall = 0;
    bool ended = false;

    std::jthread reader, writer;
};

}  // namespace browser::devtools

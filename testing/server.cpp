#include "testing/server.h"

#include <condition_variable>
#include <cstdlib>
#include <map>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "base/log.h"

namespace test {
namespace {

constexpr std::chrono::milliseconds lookAgain{1};

}  // namespace

bool Eventually(const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + Limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(lookAgain);
    }
    return true;
}

base::Result<> RecordingWriter::Flush() {
    if (Flushes.size() >= Room) {
        pending.clear();
        return net::ErrClientGone;
    }
    Flushes.push_back(std::exchange(pending, ""));
    return {};
}

base::Result<std::unique_ptr<net::WebSocket>> RecordingWriter::Upgrade(net::WebSocketOptions) {
    return base::Error("no WebSocket without a network");
}

std::string RecordingWriter::Body() const {
    std::string body;
    for (const auto& piece : Flushes) body += piece;
    return body + pending;
}

struct ScriptedServer::state {
    std::mutex mutex;
    std::condition_variable changed;
    std::map<std::pair<std::string, std::string>, net::Handler> handlers;  // by method and path
    std::vector<SeenRequest> seen;

    std::vector<SeenRequest> seenLocked(const std::string& path) const {
        std::vector<SeenRequest> found;
        for (const auto& request : seen)
            if (request.Path == path) found.push_back(request);
        return found;
    }

    void answer(net::Request& request, net::ResponseWriter& writer) {
        net::Handler handler;
        {
            std::lock_guard lock(mutex);
            seen.push_back({request.Method, request.Path, request.Query, request.Headers, request.Body});
            changed.notify_all();
            if (auto found = handlers.find({request.Method, request.Path}); found != handlers.end())
                handler = found->second;
        }
        if (handler) return handler(request, writer);
        writer.Status(404);
        writer.Write("no answer was scripted for " + request.Method + " " + request.Path);
    }
};

ScriptedServer::ScriptedServer() : self(std::make_unique<state>()) {
    auto listener = net::Listener::Open("127.0.0.1:0");
    auto serving =
        listener ? net::Server::Serve(std::move(*listener),
                                      [state = self.get()](net::Request& request, net::ResponseWriter& writer) {
                                          state->answer(request, writer);
                                      })
                 : listener.error();
    if (!serving) {
        base::log::Error("no scripted server", {{"error", serving.error()}});
        std::abort();  // no test can go on
    }
    server = std::move(*serving);
}

ScriptedServer::~ScriptedServer() = default;

std::string ScriptedServer::Url() const { return "http://" + Address(); }
std::string ScriptedServer::Address() const { return server->Address(); }

void ScriptedServer::On(const std::string& method, const std::string& path, net::Handler handler) {
    std::lock_guard lock(self->mutex);
    self->handlers[{method, path}] = std::move(handler);
}

void ScriptedServer::Answer(const std::string& method, const std::string& path, int status, std::string body,
                            net::Headers headers) {
    On(method, path, [=](net::Request&, net::ResponseWriter& writer) {
        writer.Headers() = headers;
        writer.Status(status);
        writer.Write(body);
    });
}

std::vector<SeenRequest> ScriptedServer::Requests() const {
    std::lock_guard lock(self->mutex);
    return self->seen;
}

std::vector<SeenRequest> ScriptedServer::Requests(const std::string& path) const {
    std::lock_guard lock(self->mutex);
    return self->seenLocked(path);
}

SeenRequest ScriptedServer::WaitFor(const std::string& path, std::size_t count) {
    std::unique_lock lock(self->mutex);
    std::vector<SeenRequest> found;
    const bool came = self->changed.wait_for(lock, Limit, [&] {
        found = self->seenLocked(path);
        return found.size() >= count;
    });
    if (came) return found[count - 1];
    throw std::runtime_error("request " + std::to_string(count) + " of " + path + " never came");
}

}  // namespace test

// A real HTTP server on a loopback port that answers what a test tells it to, and remembers what it was asked.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/server/server.h"

namespace test {

// The one limit of every wait in tests: when it passes, a deadlock is assumed.
inline constexpr std::chrono::seconds Limit{20};
// Waits until `condition` holds; false after Limit. For states that nothing announces.
bool Eventually(const std::function<bool()>& condition);

// Takes a handler's answer into memory, for tests of handlers without a network.
class RecordingWriter : public net::ResponseWriter {
public:
    net::Headers& Headers() override { return headers; }
    void Status(int code) override { status = code; }
    int Status() const override { return status; }
    void Write(std::string_view data) override { pending += data; }
    base::Result<> Flush() override;
    bool Flushed() const override { return !Flushes.empty(); }
    base::Result<std::unique_ptr<net::WebSocket>> Upgrade(net::WebSocketOptions) override;

    std::string Body() const;  // all that the client gets
    std::vector<std::string> Flushes;
    std::size_t Room = SIZE_MAX;  // flushes until the client is gone

private:
    net::Headers headers;
    int status = 200;
    std::string pending;
};

struct SeenRequest {
    std::string Method, Path, Query;
    net::Headers Headers;
    std::string Body;
};

// Every answer can be changed while it serves. An unknown path answers 404.
class ScriptedServer {
public:
    ScriptedServer();
    ~ScriptedServer();

    std::string Url() const;      // "http://127.0.0.1:PORT"
    std::string Address() const;  // "127.0.0.1:PORT"

    void On(const std::string& method, const std::string& path, net::Handler handler);
    void Answer(const std::string& method, const std::string& path, int status, std::string body,
                net::Headers headers = {{"Content-Type", "application/json"}});

    std::vector<SeenRequest> Requests() const;
    std::vector<SeenRequest> Requests(const std::string& path) const;
    // The `count`th request of that path, waiting for it.
    SeenRequest WaitFor(const std::string& path, std::size_t count = 1);

private:
    struct state;
    std::unique_ptr<state> self;
    std::unique_ptr<net::Server> server;  // last: its handlers use `self`
};

}  // namespace test

// A remote server of the Model Context Protocol that answers what a test tells it to.
#pragma once
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "testing/server.h"

namespace test {

// It shakes hands, has sessions, and offers the tool "echo". Every answer can be changed while it serves.
class ToolServer {
public:
    // Writes the whole HTTP answer to the request that has this id.
    using Handler = std::function<void(const std::string& id, net::ResponseWriter&)>;

    ToolServer();
    std::string Url() const { return Http.Url() + "/mcp"; }

    void On(const std::string& method, Handler handler);
    void Answer(const std::string& method, const std::string& result);
    void Refuse(const std::string& method, int code);
    void ForgetSession();

    std::vector<std::string> Asked(const std::string& method) const;  // the params of each such request

private:
    void serve(net::Request& request, net::ResponseWriter& writer);

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::map<std::string, Handler> handlers;
    std::multimap<std::string, std::string> asked;
    std::string session;

public:
    ScriptedServer Http;  // last: its handlers use the fields above
};

// A message on one line: RpcAnswer("1", "{}").
std::string RpcAnswer(const std::string& id, const std::string& result);
// Makes the answer a stream of events, and sends this one.
void SendEvent(net::ResponseWriter& writer, const std::string& data, const std::string& name = "message");

}  // namespace test

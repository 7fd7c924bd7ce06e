// Where the person's browser comes back to after a sign-in: a port on this machine, open while this lives.
#pragma once
#include <memory>
#include <string>

#include "base/queue.h"
#include "net/server/server.h"

namespace mcp {

class Callback {
public:
    // `state` is what the answer must bring. `host` is the server's, for the page that the person sees.
    static base::Result<std::unique_ptr<Callback>> Listen(std::string state, std::string host);

    std::string Address() const;
    // The code, or why there is none. The first answer decides.
    base::Result<std::string> Wait(base::Context& ctx);

private:
    Callback(std::string state, std::string host) : state(std::move(state)), host(std::move(host)) {}
    void handle(net::Request& request, net::ResponseWriter& writer);

    const std::string state, host;
    base::Queue<base::Result<std::string>> outcome{1};
    std::unique_ptr<net::Server> server;  // last: its handlers use the fields above
};

}  // namespace mcp

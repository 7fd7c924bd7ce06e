// A restaurant's booking site made of other people's widgets, on this machine. It is peers/table_site/site.js,
// which a script can import as well.
#pragma once
#include "base/json/json.h"
#include "net/client.h"
#include "testing/peers.h"

namespace test {

class TableSite {
public:
    const std::string& Url() const { return server.Url(); }

    // {"bookings": [the fields of each, and whether its visitor had agreed to be "tracked"], "payments": N}
    json::Value State() const { return json::Parse(ask({.Url = Url() + "/test/state"})).value(); }
    // Of the button that leaves the first page; at first "Show me the free tables".
    void SetLabel(const std::string& label) const {
        ask({.Method = "POST", .Url = Url() + "/test/label", .Body = "label=" + net::EscapeQuery(label)});
    }

private:
    static std::string ask(net::ClientRequest request) {
        base::Context ctx;
        return net::ReadAll(ctx, *net::Client{}.Do(ctx, std::move(request)).value()).value();
    }

    const PeerServer server{"table_site/main.js", {}};
};

}  // namespace test

// The desktop's real server over a home folder of its own and a scripted engine, asked as the window asks it.
#pragma once
#include <memory>
#include <string>

#include "base/json/json.h"
#include "desktop/store/store.h"
#include "desktop/ui/server.h"
#include "testing/engine.h"
#include "testing/home.h"
#include "testing/screen/screen.h"

namespace test {

struct Reply {
    int Status = 0;  // 0: there was no answer, and Body says why
    net::Headers Headers;
    std::string Body;

    std::string Text() const;  // "200 {…}", without the last line feed: for one comparison of both
    // A body that is no such record fails the test.
    template <typename Record = json::Value>
    Record As() const {
        auto record = json::Read<Record>(Body);
        if (!record) throw std::runtime_error(record.error().Text() + " in the answer " + Text());
        return *std::move(record);
    }
};

class Desktop {
public:
    static constexpr std::string_view Token = "the-window's-token";

    explicit Desktop(ui::ServerOptions options = {});  // without a Token: the one above
    ~Desktop();
    void Restart();  // a new Server over the same files

    // With the window's cookie. `path` may carry a query.
    Reply Ask(std::string method, std::string_view path, std::string body = {}) const;
    Reply Get(std::string_view path) const { return Ask("GET", path); }
    Reply Post(std::string_view path, std::string body = {}) const {
        return Ask("POST", path, std::move(body));
    }
    // With these headers and no others.
    Reply AskWith(net::Headers headers, std::string method, std::string_view path, std::string body = {}) const;
    base::Result<std::unique_ptr<net::WebSocket>> Connect(std::string_view path,
                                                          net::Headers headers = Cookie()) const;

    static net::Headers Cookie();
    std::string Url() const { return "http://" + address; }
    ui::Rooms& Rooms() { return server->Rooms(); }  // desktop/ui/rooms.h

    TemporaryHome Home;
    test::Engine Engine;
    test::Screen Screen;
    store::Store Store;

private:
    ui::ServerOptions options;
    std::string address;
    std::unique_ptr<ui::Server> server;  // last: it uses all the others
};

}  // namespace test

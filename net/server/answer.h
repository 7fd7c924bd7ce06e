// Sends a handler's answer over HTTP/1. For net/ itself.
#pragma once
#include <optional>
#include <string>

#include "net/server/poller.h"
#include "net/server/server.h"

namespace net {

// Adds a line to the head of a message. Text from elsewhere cannot begin a field or a message of its own.
void addField(std::string& head, std::string_view name, std::string_view value);

class answer final : public ResponseWriter {
public:
    struct Setting {
        int Socket;
        bool Http10;
        bool Keep;  // the connection stays open, as far as the client is concerned
        std::chrono::milliseconds Silence;
        Poller& Watcher;     // of the socket
        std::string& Early;  // what the client has sent after its request
    };
    answer(const Request& request, Setting setting) : request(request), setting(setting) {}

    net::Headers& Headers() override { return headers; }
    void Status(int code) override { status = code; }
    int Status() const override { return status; }
    void Write(std::string_view data) override { body += data; }
    base::Result<> Flush() override;
    bool Flushed() const override { return framing != Framing::Open; }
    base::Result<std::unique_ptr<WebSocket>> Upgrade(WebSocketOptions options) override;

    bool Finish();  // sends the rest; true when the connection can carry another request
    void Fail();    // the handler broke down: 500, or an answer that visibly lacks its end
    bool Upgraded() const { return upgraded; }

private:
    // How the client finds the end of the body.
    enum class Framing { Open, Without, Length, Chunks, UntilClose };

    std::string head();
    void chooseFraming(bool last);
    base::Result<> send(bool last);

    const Request& request;
    Setting setting;
    net::Headers headers;
    int status = 200;
    std::string body;  // written, not yet sent
    Framing framing = Framing::Open;
    std::optional<std::size_t> length;  // of the whole body, as the headers tell it
    std::size_t sent = 0;               // of it, with Framing::Length
    bool upgraded = false;
};

}  // namespace net

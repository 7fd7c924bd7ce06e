// A connection on which a test sends and sees the very bytes.
#pragma once
#include <string>
#include <string_view>

#include "base/descriptor.h"

namespace test {

class Wire {
public:
    Wire();
    explicit Wire(const std::string& address) : Wire() { Connect(address); }

    void Connect(const std::string& address);  // "127.0.0.1:PORT"
    void Send(std::string_view bytes);         // as much as the other end takes
    // What has arrived once `end` is in it; all of it, when the connection ended first.
    std::string ReadUntil(std::string_view end);
    std::string ReadAll();
    void EndSending();
    void Close() { socket.Close(); }

private:
    bool more();

    base::Descriptor socket;
    std::string got;
};

}  // namespace test

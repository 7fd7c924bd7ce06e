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
    bool Send(std::string_view bytes);         // false when the other end does not take it all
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

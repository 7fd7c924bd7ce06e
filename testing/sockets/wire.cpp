#include "testing/sockets/wire.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <cstdlib>
#include <stdexcept>

#include "net/socket.h"
#include "testing/server.h"

namespace test {

Wire::Wire() : socket(net::NewSocket(AF_INET, SOCK_STREAM)) {}

void Wire::Connect(const std::string& address) {
    const auto colon = address.find(':');
    sockaddr_in to{.sin_family = AF_INET,
                   .sin_port = htons(static_cast<in_port_t>(std::atoi(address.c_str() + colon + 1)))};
    inet_pton(AF_INET, address.substr(0, colon).c_str(), &to.sin_addr);
    if (connect(socket.Number(), reinterpret_cast<sockaddr*>(&to), sizeof to) != 0)
        throw std::runtime_error("nobody listens on " + address);
}

bool Wire::Send(std::string_view bytes) {
    while (!bytes.empty()) {
        const auto sent = send(socket.Number(), bytes.data(), bytes.size(), net::NoSignal);
        if (sent <= 0) return false;
        bytes.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
}

std::string Wire::ReadUntil(std::string_view end) {
    while (got.find(end) == got.npos && more()) {
    }
    const auto found = got.find(end);
    auto text = got.substr(0, found == got.npos ? got.size() : found + end.size());
    got.erase(0, text.size());
    return text;
}

std::string Wire::ReadAll() {
    while (more()) {
    }
    return std::exchange(got, {});
}

void Wire::EndSending() { shutdown(socket.Number(), SHUT_WR); }

bool Wire::more() {
    pollfd wanted{.fd = socket.Number(), .events = POLLIN, .revents = 0};
    if (poll(&wanted, 1, static_cast<int>(std::chrono::milliseconds(Limit).count())) <= 0)
        throw std::runtime_error("nothing arrives any more; so far: " + got);
    char piece[65536];
    const auto count = recv(socket.Number(), piece, sizeof piece, 0);
    if (count > 0) got.append(piece, static_cast<std::size_t>(count));
    return count > 0;
}

}  // namespace test

// A name server on a loopback port that knows what a test tells it.
#pragma once
#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "net/socket.h"
#include "net/url.h"

namespace test {

class DnsServer {
public:
    // Addresses for a name; both kinds may be mixed. None: no such host.
    using Answer = std::function<std::vector<std::string>(const std::string& name)>;

    explicit DnsServer(Answer answer) : answer(std::move(answer)) {
        socklen_t size = sizeof address;
        bind(socket, reinterpret_cast<sockaddr*>(&address), size);
        getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
        serving = std::jthread([this] { serve(); });
    }
    ~DnsServer() {
        // An empty question ends it: only on Linux would a shutdown wake it.
        sendto(socket, "", 0, 0, reinterpret_cast<sockaddr*>(&address), sizeof address);
        serving.join();
        close(socket);
    }

    std::string Address() const { return "127.0.0.1:" + std::to_string(ntohs(address.sin_port)); }
    // The names it was asked for, once for each kind of address.
    std::vector<std::string> Asked() const {
        std::lock_guard lock(mutex);
        return asked;
    }

private:
    void serve() {
        char packet[512];
        sockaddr_in client{};
        while (true) {
            socklen_t size = sizeof client;
            const auto length =
                recvfrom(socket, packet, sizeof packet, 0, reinterpret_cast<sockaddr*>(&client), &size);
            if (length <= 12) return;  // also the end
            const auto reply = replyTo({packet, static_cast<std::size_t>(length)});
            sendto(socket, reply.data(), reply.size(), 0, reinterpret_cast<sockaddr*>(&client), size);
        }
    }

    std::string replyTo(std::string_view query) {
        std::string name;
        std::size_t at = 12;
        while (query[at]) {
            const auto length = static_cast<std::size_t>(query[at]);
            name += (name.empty() ? "" : ".") + std::string(query.substr(at + 1, length));
            at += length + 1;
        }
        const auto type = query.substr(at + 1, 2);
        {
            std::lock_guard lock(mutex);
            asked.push_back(name);
        }
        const auto known = answer(name);
        std::string records;
        char count = 0;
        for (const auto& text : known) {
            const auto bytes = net::IpAddress::Parse(text)->Bytes;
            if (type != (bytes.size() == 4 ? std::string_view("\0\1", 2) : std::string_view("\0\x1c", 2)))
                continue;
            records += std::string("\xc0\x0c", 2) + std::string(type) + std::string("\0\1\0\0\0\x3c\0", 7);
            records += static_cast<char>(bytes.size());
            records += bytes;
            ++count;
        }
        std::string reply(query.substr(0, 2));
        reply += "\x81";
        reply += known.empty() ? '\x83' : '\x80';  // "no such name", or success
        reply += std::string("\0\1\0", 3) + count + std::string(4, '\0');
        return reply + std::string(query.substr(12, at + 5 - 12)) + records;
    }

    const Answer answer;
    const int socket = net::NewSocket(AF_INET, SOCK_DGRAM).Release();
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    mutable std::mutex mutex;
    std::vector<std::string> asked;
    std::jthread serving;
};

}  // namespace test

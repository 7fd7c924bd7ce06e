// A server that says exactly what a test wants, byte by byte, also what no proper server would say.
#pragma once
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/text.h"
#include "net/socket.h"

namespace test {

// One accepted connection, on a thread of its own.
class RawConnection {
public:
    explicit RawConnection(int socket) : socket(socket) {}
    ~RawConnection() { Close(); }

    // The next request, whole; empty when the client has closed the connection.
    std::string Request() {
        auto end = fill([&] { return buffer.find("\r\n\r\n"); });
        if (end == buffer.npos) return {};
        end += 4;
        const auto head = text::Lower(buffer.substr(0, end));
        if (const auto at = head.find("content-length: "); at != head.npos)
            end += std::stoul(head.substr(at + 16));
        if (fill([&] { return buffer.size() >= end ? 0 : buffer.npos; }) == buffer.npos) return {};
        auto request = buffer.substr(0, end);
        buffer.erase(0, end);
        return request;
    }
    void Send(std::string_view data) {
        while (!data.empty()) {
            const auto sent = send(socket, data.data(), data.size(), net::NoSignal);
            if (sent <= 0) return;
            data.remove_prefix(static_cast<std::size_t>(sent));
        }
    }
    void Answer(std::string_view body, std::string_view fields = "") {
        Send("HTTP/1.1 200 OK\r\n" + std::string(fields) + "Content-Length: " + std::to_string(body.size()) +
             "\r\n\r\n" + std::string(body));
    }
    // Waits until the client closes.
    void WaitForEnd() {
        fill([&] { return buffer.npos; });
    }
    int Socket() const { return socket; }
    void Close() {
        if (socket < 0) return;
        shutdown(socket, SHUT_RDWR);
        close(socket);
        socket = -1;
    }
    // Ends the connection with an error for the client, once `serve` returns.
    void Reset() {
        const linger now{1, 0};
        setsockopt(socket, SOL_SOCKET, SO_LINGER, &now, sizeof now);
        close(socket);
        socket = -1;
    }

private:
    template <typename Find>
    std::size_t fill(Find find) {
        while (true) {
            if (const auto found = find(); found != buffer.npos) return found;
            char piece[65536];
            const auto size = recv(socket, piece, sizeof piece, 0);
            if (size <= 0) return buffer.npos;
            buffer.append(piece, static_cast<std::size_t>(size));
        }
    }

    int socket;
    std::string buffer;
};

class RawServer {
public:
    using Serve = std::function<void(RawConnection&)>;

    explicit RawServer(Serve serve) : serve(std::move(serve)) {
        socklen_t size = sizeof address;
        bind(listener, reinterpret_cast<sockaddr*>(&address), size);
        listen(listener, 1000);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        accepting = std::jthread([this] { accept(); });
    }
    // Ends every connection.
    ~RawServer() {
        ending = true;
        // A call of our own: only on Linux would a shutdown wake the listener.
        const auto call = net::NewSocket(AF_INET, SOCK_STREAM);
        connect(call.Number(), reinterpret_cast<sockaddr*>(&address), sizeof address);
        accepting.join();
        close(listener);
        {
            std::lock_guard lock(mutex);
            for (int socket : open) shutdown(socket, SHUT_RDWR);
        }
        threads.clear();
    }

    std::string Address() const { return "127.0.0.1:" + std::to_string(ntohs(address.sin_port)); }
    std::string Url(std::string_view path = "/") const { return "http://" + Address() + std::string(path); }
    int Connections() const { return connections; }  // accepted so far

private:
    void accept() {
        while (true) {
            auto accepted = net::Accept(listener);
            if (!accepted.IsOpen() || ending) return;
            const int socket = accepted.Release();
            ++connections;
            std::lock_guard lock(mutex);
            open.push_back(socket);
            threads.emplace_back([this, socket] {
                RawConnection connection(dup(socket));
                serve(connection);
                connection.Close();
                std::lock_guard lock(mutex);
                std::erase(open, socket);
                close(socket);
            });
        }
    }

    const Serve serve;
    const int listener = net::NewSocket(AF_INET, SOCK_STREAM).Release();
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    std::atomic<int> connections = 0;
    std::atomic<bool> ending = false;

    std::mutex mutex;
    std::vector<int> open;
    std::vector<std::jthread> threads;
    std::jthread accepting;
};

}  // namespace test

// Threads take turns: one waits for the network, and when a request is complete, it runs the handler itself
// while another waits in its place. So a handler may block as long as it likes, and a short one costs no
// hand-over to another thread.
#include "net/server.h"

#include <fmt/format.h>

#include <array>
#include <atomic>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "base/log.h"
#include "base/text.h"
#include "net/answer.h"
#include "net/request_reader.h"
#include "net/url.h"
#include "net/wire.h"

namespace net {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using boost::system::error_code;
using Clock = std::chrono::steady_clock;
using namespace std::literals;

constexpr std::size_t readSize = 4 << 10, bodyReadSize = 256 << 10;
constexpr std::size_t readAhead = 64 << 10;  // of later requests, while a handler runs
constexpr auto drainTime = 2s;
constexpr auto retryAccept = 50ms;
constexpr int sparedThreads = 16;  // more than these end when they have nothing to do

class server;

// One client's connection. It lives as long as somebody reads from it or answers on it.
class connection : public std::enable_shared_from_this<connection> {
public:
    connection(server& owner, tcp::socket socket);
    ~connection();

    void Start();
    void Serve();                 // runs the handler for the request that is complete
    void End(base::Error cause);  // at once, whatever it does

private:
    void readLocked();
    void arrived(error_code failed, std::size_t count);
    void proceedLocked();
    void refuseLocked(int status);
    void drainLocked();
    void limitLocked(Clock::duration time);  // for what comes next; 0: none
    void expired();

    // Fixed once constructed.
    server& owner;
    const std::string client;

    // Guarded by mutex; the handler's thread also writes to the socket.
    std::mutex mutex;
    tcp::socket socket;
    asio::steady_timer timer;
    Clock::time_point deadline = Clock::time_point::max();
    Clock::time_point alarm = Clock::time_point::max();  // when the timer looks at the deadline
    requestReader reader;
    std::string incoming;  // where a read that is under way puts its bytes
    std::string bytes;     // arrived, not yet used
    bool reading = false;
    std::optional<base::Error> gone;         // why nothing more will arrive
    bool draining = false;                   // what arrives is of no interest
    std::shared_ptr<base::Context> running;  // of the request that is being answered
};

class server final : public Server {
public:
    server(Listener listener, Handler handler, ServerOptions options);
    ~server() override { Close(); }

    const std::string& Address() const override { return address; }
    std::uint16_t Port() const override { return port; }
    void Close() override;

    void Leave(connection* leaving);

    // Fixed once constructed.
    const ServerOptions Options;
    const net::Handler Handler;

private:
    void acceptLocked();
    void work();
    void addThread();

    const std::string address;
    const std::uint16_t port;

    // Guarded by mutex.
    std::mutex mutex;
    std::condition_variable changed;
    std::unordered_map<connection*, std::weak_ptr<connection>> connections;
    std::list<std::thread> threads, endedThreads;
    bool closed = false;

    std::atomic<int> waiting{0};  // threads that run no handler

    // Last: what is still under way in there uses the fields above.
    asio::io_context io;
    asio::executor_work_guard<asio::io_context::executor_type> open{
        io.get_executor()};      // threads wait for work
    tcp::acceptor acceptor{io};  // guarded by mutex
    asio::steady_timer retry{io};
};

// The connection whose request became complete on this thread, which answers it next.
thread_local std::shared_ptr<connection> ready;

std::string clientOf(const tcp::socket& socket) {
    error_code gone;
    const auto client = socket.remote_endpoint(gone);
    return gone ? "" : JoinHostPort(client.address().to_string(), std::to_string(client.port()));
}

// The target's path; some clients send the whole address.
std::string pathOf(std::string target) {
    if (auto scheme = target.find("://"); !target.starts_with('/') && scheme != target.npos) {
        const auto path = target.find('/', scheme + 3);
        return path == target.npos ? "/" : target.substr(path);
    }
    return target;
}

// What follows such a request may not be HTTP, so nobody here may read it.
bool changesProtocol(const arrivedRequest& request) {
    return text::EqualFold(request.Headers.Get("Upgrade"), "websocket");
}

connection::connection(server& owner, tcp::socket socket)
    : owner(owner),
      client(clientOf(socket)),
      socket(std::move(socket)),
      timer(this->socket.get_executor()),
      reader(owner.Options.MaxHeader, owner.Options.MaxBody) {}

connection::~connection() { owner.Leave(this); }

void connection::Start() {
    std::lock_guard lock(mutex);
    error_code ignored;
    socket.set_option(tcp::no_delay(true), ignored);
    socket.non_blocking(true, ignored);
    limitLocked(owner.Options.IdleTimeout);
    readLocked();
}

void connection::End(base::Error cause) {
    auto context = [&] {
        std::lock_guard lock(mutex);
        if (!gone) gone = cause;
        endConnection(socket.native_handle());
        return running;
    }();
    if (context) context->Cancel(std::move(cause));
}

void connection::readLocked() {
    if (reading || gone) return;
    reading = true;
    incoming.resize(reader.InBody() ? bodyReadSize : readSize);
    socket.async_read_some(
        asio::buffer(incoming),
        [self = shared_from_this()](error_code failed, std::size_t count) { self->arrived(failed, count); });
}

void connection::arrived(error_code failed, std::size_t count) {
    std::unique_lock lock(mutex);
    reading = false;
    if (failed) {
        if (gone) return;
        gone = ErrClientGone;
        const auto context = running;
        lock.unlock();
        if (context) context->Cancel(ErrClientGone);
        return;
    }
    if (draining) return readLocked();
    bytes.append(incoming, 0, count);
    if (!running) return proceedLocked();
    if (bytes.size() < readAhead) readLocked();  // to notice when the client leaves
}

void connection::proceedLocked() {
    limitLocked(owner.Options.IdleTimeout);
    switch (reader.Read(bytes)) {
    case requestReader::Progress::NeedsPermission:
        (void)sendAll(socket.native_handle(), std::array{std::string_view("HTTP/1.1 100 Continue\r\n\r\n")},
                      {.Silence = 1ms});
        return readLocked();
    case requestReader::Progress::NeedsMore:
        return readLocked();
    case requestReader::Progress::Refused:
        return refuseLocked(reader.Status());
    case requestReader::Progress::Complete:
        running = std::make_shared<base::Context>();
        limitLocked(0s);
        ready = shared_from_this();
    }
}

void connection::Serve() {
    std::unique_lock lock(mutex);
    auto asked = reader.Take();
    const auto context = running;
    const auto left = gone;
    const bool changes = changesProtocol(asked);
    if (!changes) readLocked();  // what comes is the next request, or the news that the client has left
    auto* early = changes && !reading ? &bytes : nullptr;
    lock.unlock();
    if (left) context->Cancel(*left);

    const auto query = std::min(asked.Target.find('?'), asked.Target.size());
    Request request{
        .Ctx = *context,
        .Method = std::move(asked.Method),
        .Path = pathOf(asked.Target.substr(0, query)),
        .Query = asked.Target.substr(std::min(query + 1, asked.Target.size())),
        .Headers = std::move(asked.Headers),
        .Body = std::move(asked.Body),
        .Client = client,
    };
    answer reply(request, {.Socket = socket.native_handle(),
                           .Http10 = asked.Http10,
                           .Keep = asked.Keep,
                           .Silence = owner.Options.WriteTimeout,
                           .Early = early});
    bool keep = false;
    try {
        owner.Handler(request, reply);
        keep = reply.Finish();
    } catch (const std::exception& thrown) {
        base::log::Error("request handler failed", {{"path", request.Path}, {"error", thrown.what()}});
        reply.Fail();
    }

    lock.lock();
    running.reset();
    if (reply.Upgraded()) return;  // the WebSocket has the connection
    if (!keep) return drainLocked();
    if (bytes.empty()) {
        limitLocked(owner.Options.IdleTimeout);
        readLocked();
    } else
        proceedLocked();
}

// The client gets its answer even when it still sends: closing at once would take it back.
void connection::drainLocked() {
    draining = true;
    bytes.clear();
    error_code ignored;
    socket.shutdown(tcp::socket::shutdown_send, ignored);
    limitLocked(drainTime);
    readLocked();
}

void connection::refuseLocked(int status) {
    const auto words = StatusText(status);
    const auto text = fmt::format(
        "HTTP/1.1 {} {}\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: {}\r\n"
        "Connection: close\r\n\r\n{}",
        status, words, words.size(), words);
    (void)sendAll(socket.native_handle(), std::array{std::string_view(text)}, {.Silence = 1ms});
    drainLocked();
}

void connection::limitLocked(Clock::duration time) {
    deadline = time > 0s ? Clock::now() + time : Clock::time_point::max();
    if (deadline >= alarm) return;  // the timer looks again when it fires
    alarm = deadline;
    timer.expires_at(alarm);
    timer.async_wait([weak = weak_from_this()](error_code replaced) {
        if (auto self = weak.lock(); self && !replaced) self->expired();
    });
}

void connection::expired() {
    std::lock_guard lock(mutex);
    alarm = Clock::time_point::max();
    const auto now = Clock::now();
    if (deadline <= now)
        endConnection(socket.native_handle());
    else if (deadline != Clock::time_point::max())
        limitLocked(deadline - now);
}

server::server(Listener listener, net::Handler handler, ServerOptions options)
    : Options(options), Handler(std::move(handler)), address(listener.Address()), port(listener.Port()) {
    auto socket = listener.Release();
    acceptor.assign(address.starts_with('[') ? tcp::v6() : tcp::v4(), socket.Number());
    (void)socket.Release();  // the acceptor's now
    for (int i = 0; i < 2; i++) addThread();
    std::lock_guard lock(mutex);
    acceptLocked();
}

void server::acceptLocked() {
    acceptor.async_accept([this](error_code failed, tcp::socket socket) {
        std::shared_ptr<connection> accepted;
        std::unique_lock lock(mutex);
        if (closed) return;
        if (failed) {  // no descriptors left: some will come back
            retry.expires_after(retryAccept);
            retry.async_wait([this](error_code) {
                std::lock_guard lock(mutex);
                if (!closed) acceptLocked();
            });
            return;
        }
        accepted = std::make_shared<connection>(*this, std::move(socket));
        connections.emplace(accepted.get(), accepted);
        acceptLocked();
        lock.unlock();
        accepted->Start();
    });
}

void server::Leave(connection* leaving) {
    std::lock_guard lock(mutex);
    connections.erase(leaving);
}

void server::addThread() {
    std::lock_guard lock(mutex);
    if (closed) return;
    for (auto& ended : endedThreads) ended.join();
    endedThreads.clear();

    waiting++;
    const auto self = threads.emplace(threads.end());
    try {
        *self = std::thread([this, self] {
            work();
            std::lock_guard lock(mutex);
            endedThreads.splice(endedThreads.end(), threads, self);
            changed.notify_all();
        });
    } catch (const std::system_error& refused) {  // requests wait until a handler has ended
        waiting--;
        threads.erase(self);
        base::log::Warn("no thread for more requests", {{"error", refused.what()}});
    }
}

void server::work() {
    while (io.run_one() > 0)
        while (auto next = std::exchange(ready, nullptr)) {
            if (--waiting == 0) addThread();
            next->Serve();
            if (++waiting > sparedThreads && !ready) {
                waiting--;
                return;
            }
        }
}

void server::Close() {
    std::vector<std::shared_ptr<connection>> open;
    std::unique_lock lock(mutex);
    closed = true;
    error_code ignored;
    acceptor.close(ignored);
    for (auto& [key, weak] : connections)
        if (auto one = weak.lock()) open.push_back(std::move(one));
    lock.unlock();
    for (auto& one : open) one->End(ErrServerClosed);
    open.clear();

    io.stop();
    lock.lock();
    changed.wait(lock, [this] { return threads.empty(); });
    for (auto& ended : endedThreads) ended.join();
    endedThreads.clear();
}

}  // namespace

base::Result<std::unique_ptr<Server>> Server::Serve(Listener listener, Handler handler, ServerOptions options) {
    try {
        return std::make_unique<server>(std::move(listener), std::move(handler), options);
    } catch (const std::exception& failed) {
        return base::Error("start the server: "s + failed.what());
    }
}

}  // namespace net

/*
 * Turns the bytes of an agreed connection into messages and back, for both the server's and the
 * client's side. Reading goes from the socket into a buffer, from there into single frames and
 * then into whole messages, with pings, pongs and goodbyes handled on the way. All frames leave
 * through one function that masks them for a client and lets nothing follow a goodbye. Three locks
 * share the state and are taken in the order reading, writing, mutex. However the connection ends,
 * the first recorded reason is the one that later calls report.
 */
#include "net/server/websocket_frames.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>

#include "base/queue.h"
#include "base/random.h"
#include "base/text.h"
#include "net/server/wire.h"

namespace net {
namespace {

using namespace std::literals;

// Bounds each farewell, so closing or destroying a WebSocket can hold up its caller for about this
// long.
constexpr auto goodbyeTime = 1s;
// The longest payload of a control frame, and the most that the 7-bit length can state by itself.
constexpr std::size_t maxControl = 125;

enum class Opcode : unsigned char { Continuation = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };

struct frame {
    Opcode Kind;
    bool Last;
    std::string Data;
};

std::string bigEndian(std::uint64_t number, int bytes) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(number >> (8 * bytes));
    return text;
}

std::uint64_t fromBigEndian(std::string_view bytes) {
    std::uint64_t number = 0;
    // The bytes must be unsigned, or those from 0x80 up would be sign-extended and spoil the
    // number. 03 e8 gives 3 * 256 + 232 = 1000.
    for (unsigned char byte : bytes) number = number << 8 | byte;
    return number;
}

void mask(std::string& data, std::string_view key) {
    // XOR undoes itself, so the same function hides and reveals. The key must have 4 bytes unless
    // the data is empty.
    for (std::size_t i = 0; i < data.size(); i++) data[i] ^= key[i % 4];
}

// The codes that may travel; the others only describe an end.
bool mayBeSent(int code) {
    return (code >= 1000 && code <= 1014 && code != 1004 && code != 1005 && code != 1006) ||
           (code >= 3000 && code <= 4999);
}

// Reading and writing have separate locks so that a waiting reader does not hold up writers. No
// lock may be held when taking reading, and mutex is not held across socket waits, since ended()
// must answer quickly even while a read or write is stuck.
class webSocket final : public WebSocket {
public:
    webSocket(base::Descriptor socket, Side side, std::string early, const WebSocketOptions& options)
        : socket(std::move(socket)), side(side), options(options), bytes(std::move(early)) {}
    ~webSocket() override { Close({.Code = 1001}); }

    base::Result<WebSocketMessage> Read(base::Context& ctx) override;
    base::Result<> Write(base::Context& ctx, std::string_view data, bool binary) override;
    base::Result<> Ping(base::Context& ctx) override;
    void Close(CloseReason reason) override;

private:
    base::Result<WebSocketMessage> readMessage(const WaitLimit& limit);
    base::Result<frame> readFrame(std::size_t room, const WaitLimit& limit);
    base::Error takeGoodbye(std::string_view data);
    base::Result<std::string> take(std::size_t count, const WaitLimit& limit);
    base::Result<> send(Opcode kind, std::string_view data, const WaitLimit& limit);
    base::Error broken(const base::Context& ctx, const base::Error& failure);
    base::Error refuse(int code, std::string words);
    base::Error end(CloseReason reason);
    std::optional<base::Error> ended();

    // Fixed once constructed.
    const base::Descriptor socket;
    const Side side;
    const WebSocketOptions options;

    // Guarded by reading.
    std::timed_mutex reading;
    // May hold the start of later frames, since one receive can bring more than the current frame
    // needs.
    std::string bytes;  // arrived, not yet used

    // Guarded by writing.
    std::timed_mutex writing;
    bool saidGoodbye = false;

    // Guarded by mutex.
    std::mutex mutex;
    // Set once, by end(), and not changed after.
    std::optional<base::Error> why;                   // the connection has ended
    // The queues live on the stacks of waiting Ping calls, so they may be touched only under
    // mutex, and each Ping removes its own before it returns.
    std::map<std::string, base::Queue<bool>*> pings;  // by what their answer will hold
    std::uint64_t pingsSent = 0;
};

base::Result<WebSocketMessage> webSocket::Read(base::Context& ctx) {
    // Set up before the lock, so that a cancelled context also ends the connection while this call
    // still waits for another reader.
    const auto wake = ctx.OnCancel([this] { endConnection(socket.Number()); });
    std::lock_guard lock(reading);
    if (auto error = ended()) return *error;
    auto message = readMessage({.Until = ctx.Deadline()});
    if (message) return message;
    return broken(ctx, message.error());
}

base::Result<WebSocketMessage> webSocket::readMessage(const WaitLimit& limit) {
    std::optional<WebSocketMessage> message;
    while (true) {
        // Each frame may use only what the earlier pieces left over. Since readFrame refuses more
        // than that, the subtraction cannot fall below zero.
        auto next = TRY(readFrame(options.MaxMessage - (message ? message->Data.size() : 0), limit));
        switch (next.Kind) {
        case Opcode::Ping:
            (void)send(Opcode::Pong, next.Data, limit);  // a broken connection shows at the next frame
            continue;
        case Opcode::Pong: {
            std::lock_guard lock(mutex);
            // A pong that nobody waits for is ignored, such as one whose Ping has given up.
            if (auto found = pings.find(next.Data); found != pings.end()) found->second->TryPush(true);
            continue;
        }
        case Opcode::Close:
            return takeGoodbye(next.Data);
        case Opcode::Text:
        case Opcode::Binary:
            if (message) return refuse(1002, "a message began within another");
            message = {std::move(next.Data), next.Kind == Opcode::Binary};
            break;
        case Opcode::Continuation:
            if (!message) return refuse(1002, "a message went on that had not begun");
            message->Data += next.Data;
            break;
        }
        if (!next.Last) continue;
        // Checked on the whole message, because a character may be split between two frames.
        if (!message->Binary && !text::IsUtf8(message->Data)) return refuse(1007, "the text is not UTF-8");
        return std::move(*message);
    }
}

base::Error webSocket::takeGoodbye(std::string_view data) {
    // 1005 stands for a goodbye without a code. It is only reported here; the reply to such a
    // goodbye is empty as well.
    CloseReason reason{.Code = 1005};
    if (!data.empty()) {
        reason.Code = static_cast<int>(fromBigEndian(data.substr(0, 2)));
        // A single byte 03 would read as code 3, and 03 ed as 1005, which may not travel; both are
        // refused with 1002.
        if (data.size() < 2 || !mayBeSent(reason.Code)) return refuse(1002, "a goodbye without a proper code");
        reason.Words = data.substr(2);
        if (!text::IsUtf8(reason.Words)) return refuse(1007, "the text is not UTF-8");
    }
    (void)send(Opcode::Close, data.substr(0, 2), {.Until = wireClock::now() + goodbyeTime});
    return end(std::move(reason));
}

base::Result<frame> webSocket::readFrame(std::size_t room, const WaitLimit& limit) {
    const auto head = TRY(take(2, limit));
    const int first = static_cast<unsigned char>(head[0]), second = static_cast<unsigned char>(head[1]);
    frame next{static_cast<Opcode>(first & 0x0f), (first & 0x80) != 0, {}};
    const bool control = (first & 0x08) != 0, masked = (second & 0x80) != 0;
    // Accepts 0, 1, 2, 8, 9 and 10, the same three low values with and without the control bit.
    const bool known = (first & 0x07) <= 2;
    std::uint64_t size = second & 0x7f;
    if ((first & 0x70) != 0 || !known || (control && (!next.Last || size > maxControl)) ||
        masked != (side == Side::Server))
        return refuse(1002, "a frame breaks the protocol");

    // 126 and 127 are not sizes but announce a length in the next 2 or 8 bytes. Control frames do
    // not get here with them, as they were refused above.
    if (size >= 126) size = fromBigEndian(TRY(take(size == 126 ? 2 : 8, limit)));
    // Decided from the announced size, before any of the payload is buffered.
    if (!control && size > room) return refuse(1009, "the message is too big");
    const auto key = masked ? TRY(take(4, limit)) : "";
    next.Data = TRY(take(size, limit));
    if (masked) mask(next.Data, key);
    return next;
}

base::Result<std::string> webSocket::take(std::size_t count, const WaitLimit& limit) {
    // An orderly end of the stream before enough bytes came means that the other end left without
    // a goodbye: 1006.
    while (bytes.size() < count)
        if (!TRY(receive(socket.Number(), bytes, limit))) return end({.Code = 1006});
    auto taken = bytes.substr(0, count);
    bytes.erase(0, count);
    return taken;
}

base::Result<> webSocket::Write(base::Context& ctx, std::string_view data, bool binary) {
    const auto wake = ctx.OnCancel([this] { endConnection(socket.Number()); });
    if (auto error = ended()) return *error;
    auto sent = send(binary ? Opcode::Binary : Opcode::Text, data, {.Until = ctx.Deadline()});
    if (sent) return {};
    return broken(ctx, sent.error());
}

// After a failure half a message may be under way, in either direction: nothing can follow it.
base::Error webSocket::broken(const base::Context& ctx, const base::Error& failure) {
    const auto cause = ctx.Cause();
    // When refuse() or takeGoodbye() has already recorded a reason, end() keeps that one and hands
    // it back, so a reader sees 1009, say, and not 1006.
    const auto reason = end({.Code = 1006, .Words = cause.value_or(failure).Text()});
    return cause.value_or(reason);
}

base::Result<> webSocket::send(Opcode kind, std::string_view data, const WaitLimit& limit) {
    // 0x80 marks the last frame of a message: each message goes out whole, in one frame. A
    // client's text of 128 bytes begins 81 fe 00 80, followed by the key.
    std::string head(1, static_cast<char>(0x80 | static_cast<int>(kind)));
    const int masked = side == Side::Client ? 0x80 : 0;
    if (data.size() <= 125)
        head += static_cast<char>(masked | static_cast<int>(data.size()));
    else if (data.size() <= 0xffff)
        head += static_cast<char>(masked | 126) + bigEndian(data.size(), 2);
    else
        head += static_cast<char>(masked | 127) + bigEndian(data.size(), 8);
    std::string hidden;
    if (masked) {
        const auto key = base::RandomBytes(4);
        head += key;
        // The caller's bytes are copied before masking, and data now points at the copy, which
        // mask() changes in place.
        data = hidden = data;
        mask(hidden, key);
    }

    std::unique_lock lock(writing, std::defer_lock);
    // The latest time point is taken as no deadline, so the lock is awaited without a timed wait.
    if (limit.Until == wireClock::time_point::max())
        lock.lock();
    else if (!lock.try_lock_until(limit.Until))
        return base::ErrDeadline;
    if (saidGoodbye) return ended().value_or(base::Error::Of(CloseReason{}));
    // Set before sending and under the lock, so no other frame can slip in behind the goodbye,
    // even if sending it fails.
    saidGoodbye = kind == Opcode::Close;
    return sendAll(socket.Number(), std::array{std::string_view(head), data}, limit);
}

base::Result<> webSocket::Ping(base::Context& ctx) {
    base::Queue<bool> answered(1);
    std::unique_lock lock(mutex);
    // Checked under the same lock that adds the queue. Otherwise end() could run in between, and
    // nobody would close the queue to wake this call.
    if (why) return *why;
    const auto mark = std::to_string(++pingsSent);
    pings[mark] = &answered;
    lock.unlock();
    auto done = send(Opcode::Ping, mark, {.Until = ctx.Deadline()});
    if (done)
        if (auto answer = answered.Pop(ctx); !answer) done = answer.error();
    lock.lock();
    pings.erase(mark);
    // The reason for the end says more than the error of a closed queue, so it goes first.
    return why ? base::Result<>(*why) : done;
}

void webSocket::Close(CloseReason reason) {
    if (ended()) return;
    const WaitLimit limit{.Until = wireClock::now() + goodbyeTime};
    // A code that may not travel, like 1006, leaves the goodbye empty, and the words are dropped
    // with it.
    const auto code = mayBeSent(reason.Code) ? bigEndian(static_cast<std::uint64_t>(reason.Code), 2) : "";
    // The code takes 2 of the 125 bytes, which leaves 123 for the words.
    const auto words = text::CutBytes(reason.Words, maxControl - 2);
    (void)send(Opcode::Close, code.empty() ? "" : code + std::string(words), limit);
    // Whoever reads takes the other end's goodbye; else it is taken here. Without that, the system could drop
    // what we have just sent.
    if (std::unique_lock lock(reading, limit.Until); lock)
        while (!ended() && readMessage(limit)) {
        }
    (void)end(std::move(reason));
}

base::Error webSocket::refuse(int code, std::string words) {
    const WaitLimit limit{.Until = wireClock::now() + goodbyeTime};
    (void)send(Opcode::Close, bigEndian(static_cast<std::uint64_t>(code), 2) + words, limit);
    // What is still on its way must be read, or the other end would not get to see our reason.
    for (bool more = true; more; bytes.clear()) more = receive(socket.Number(), bytes, limit).value_or(false);
    return end({code, std::move(words)});
}

// The first reason stays.
base::Error webSocket::end(CloseReason reason) {
    std::lock_guard lock(mutex);
    // After a Close the other end's reply often arrives first, so its reason is then the one kept.
    if (!why) why = base::Error::Of(std::move(reason));
    for (auto& [mark, answered] : pings) answered->Close();
    endConnection(socket.Number());
    return *why;
}

std::optional<base::Error> webSocket::ended() {
    std::lock_guard lock(mutex);
    return why;
}

}  // namespace

std::string CloseReason::Text() const {
    return "the WebSocket was closed (" + std::to_string(Code) + ")" + (Words.empty() ? "" : ": " + Words);
}

std::unique_ptr<WebSocket> newWebSocket(base::Descriptor socket, Side side, std::string early,
                                        const WebSocketOptions& options) {
    return std::make_unique<webSocket>(std::move(socket), side, std::move(early), options);
}

}  // namespace net

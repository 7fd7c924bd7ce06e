/*
 * Collects what a handler writes and sends it over a socket as an HTTP/1 message. Written text
 * gathers in `body`; Flush and Finish both go through send, which empties it. The first send
 * settles how the client will find the end of the body and puts the head in front, so status and
 * headers count only up to then. Later sends carry body bytes alone. What Finish returns decides
 * whether the connection goes on to another request.
 */
#include "net/server/answer.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <ctime>

#include "net/conventions.h"
#include "net/server/wire.h"

namespace net {
namespace {

// The line of the standard "Date" field; it changes once a second.
std::string_view dateLine() {
    // One copy per thread needs no lock. The view returned holds until this thread asks again in a
    // later second, so head() copies it at once.
    thread_local std::time_t madeAt = 0;
    thread_local std::string line;
    const auto now = std::time(nullptr);
    if (now != madeAt) {
        line = "Date: " + HttpDate(base::Time::Unix(now)) + "\r\n";
        madeAt = now;
    }
    return line;
}

bool isOurs(std::string_view name) {
    // head() writes these itself from the chosen framing; a handler's own copy could contradict
    // it.
    static constexpr std::string_view ours[] = {"connection", "keep-alive", "transfer-encoding",
                                                "content-length"};
    return std::ranges::any_of(ours, [&](std::string_view own) {
        // Setting bit 0x20 makes ASCII letters lower case and leaves '-' as it is, so
        // "Content-Length" matches.
        return std::ranges::equal(name, own, [](char a, char b) { return (a | 0x20) == (b | 0x20); });
    });
}

// By hand, since every word of a streamed answer is a chunk.
void addChunkSize(std::string& out, std::size_t size) {
    // Two hex digits for each byte of a size_t, so the number always fits; 26 becomes "1a".
    char digits[2 * sizeof size];
    out.append(digits, std::to_chars(digits, std::end(digits), size, 16).ptr).append("\r\n");
}

}  // namespace

void addField(std::string& head, std::string_view name, std::string_view value) {
    // A name that breaks these rules drops the whole field, while a bad character in a value only
    // turns into a space: "a\r\nb" is sent as "a  b".
    if (name.empty() ||
        std::ranges::any_of(name, [](unsigned char c) { return c <= ' ' || c == ':' || c > 126; }))
        return;
    head += name;
    head += ": ";
    for (char c : value) head += c == '\r' || c == '\n' || c == '\0' ? ' ' : c;
    head += "\r\n";
}

base::Result<> answer::Flush() {
    if (upgraded) return base::Error("the connection is a WebSocket now");
    return send(false);
}

bool answer::Finish() {
    if (upgraded) return false;
    (void)send(true);  // who is gone needs no answer
    // With 10 bytes announced and 7 written, the client still waits for 3, and would take the next
    // answer for them.
    if (framing == Framing::Length && sent != *length) return false;
    return setting.Keep && framing != Framing::UntilClose;
}

void answer::Fail() {
    // Once the head is out, the status can't be changed any more.
    if (upgraded || Flushed()) return;
    // The connection ends with this answer, and a client that is not told would send its next request here.
    headers = {{"Content-Type", "text/plain; charset=utf-8"}, {"Connection", "close"}};
    status = 500;
    body = StatusText(status);
    Finish();
}

base::Result<> answer::send(bool last) {
    std::string start;
    if (framing == Framing::Open) {
        chooseFraming(last);
        start = head();
    }
    std::string_view content = body, end;
    switch (framing) {
    case Framing::Without:
        content = {};
        break;
    case Framing::Length:
        // Anything beyond the announced length is cut off: with 10 announced and 8 sent, 5 more
        // bytes shrink to 2. So `sent` never passes `*length` and the subtraction can't wrap.
        content = content.substr(0, *length - sent);
        sent += content.size();
        break;
    case Framing::Chunks:
        if (!content.empty()) addChunkSize(start, content.size());
        // A chunk of size zero means the end, so a flush with nothing written must not send one. A
        // last "abc" goes out as "3\r\nabc\r\n0\r\n\r\n".
        end = content.empty() ? (last ? "0\r\n\r\n" : "") : (last ? "\r\n0\r\n\r\n" : "\r\n");
        break;
    case Framing::Open:
    case Framing::UntilClose:
        break;
    }
    auto done = sendAll(setting.Socket, std::array{std::string_view(start), content, end},
                        {.Silence = setting.Silence});
    // Only now, since `content` is a view into it.
    body.clear();
    if (!done) {
        setting.Keep = false;
        // Tells a handler that is still running, through its context, that its client can't be
        // reached.
        request.Ctx.Cancel(done.error());
    }
    return done;
}

void answer::chooseFraming(bool last) {
    const auto given = headers.Get("Content-Length");
    std::size_t number = 0;
    if (std::from_chars(given.data(), given.data() + given.size(), number).ec == std::errc{}) length = number;

    if (status == 204 || status == 304 || status < 200) {
        framing = Framing::Without;
        length.reset();
    } else if (request.Method == "HEAD") {
        framing = Framing::Without;
        // A HEAD answer tells the length without the body. A handler that announced 5000 and wrote
        // nothing keeps its 5000; otherwise what it wrote is counted.
        if (last && !(length && body.empty())) length = body.size();
    } else if (last) {
        framing = Framing::Length;
        // The whole body is at hand, so its real size replaces whatever the handler announced.
        length = body.size();
    } else
        framing = length ? Framing::Length : setting.Http10 ? Framing::UntilClose : Framing::Chunks;
}

std::string answer::head() {
    auto words = StatusText(status);
    auto head = fmt::format("HTTP/1.1 {} {}\r\n", status, words.empty() ? "Status" : words);
    if (!headers.Has("Date")) head += dateLine();
    for (const auto& [name, value] : headers)
        if (!isOurs(name)) addField(head, name, value);

    if (length) fmt::format_to(std::back_inserter(head), "Content-Length: {}\r\n", *length);
    if (framing == Framing::Chunks) head += "Transfer-Encoding: chunked\r\n";

    // Must come before the Connection line is chosen below; Finish reads the same flag afterwards.
    if (headers.Get("Connection") == "close" || framing == Framing::UntilClose) setting.Keep = false;
    if (status == 101)
        head += "Connection: Upgrade\r\n";
    else if (!setting.Keep)
        head += "Connection: close\r\n";
    else if (setting.Http10)
        head += "Connection: keep-alive\r\n";
    return head += "\r\n";
}

}  // namespace net

// Frames per second that Client::Chat reads from a stream on loopback, against reading the same lines without
// decoding them, and what a million frames cost in processor time.
#include <fmt/format.h>

#include <algorithm>
#include <ctime>
#include <functional>

#include "base/lines.h"
#include "benchmarks/shared/measure.h"
#include "benchmarks/shared/raw_process.h"
#include "sdk/client.h"

namespace {

// Must be a multiple of the sender's block of 1000, or fewer frames are sent than Measure demands.
constexpr int frames = 1'000'000;
constexpr int rounds = 5;

// The words of an answer as the engine sends them, many at a time.
std::string block(int count) {
    std::string lines;
    // The quotes and the line break need escapes in JSON, so decoding has more to do than copy.
    // Escaped, the break does not split a frame over two lines.
    constexpr std::string_view words[] = {"The", " quick", " brown", " fox", " jumps", " \"over\"", ".\n"};
    for (int i = 0; i < count; i++)
        lines += json::Write(sdk::ChatResponse{
                     .Model = "practice:cloud",
                     .CreatedAt = base::Time::Now(),
                     .Message = {.Role = "assistant", .Content = std::string(words[i % std::size(words)])}}) +
                 "\n";
    return lines;
}

void sendFrames(test::RawConnection& connection) {
    constexpr int perBlock = 1000;
    // One block is made once and sent 1000 times, so the sender spends its time on sending and not
    // on writing JSON.
    auto lines = block(perBlock);
    (void)connection.Request();
    // No length is given, so the body ends where the connection is closed.
    connection.Send("HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n");
    for (int i = 0; i < frames / perBlock; i++) connection.Send(lines);
}

[[noreturn]] void fail(const base::Error& error) {
    fmt::print(stderr, "{}\n", error.Text());
    std::exit(1);
}

struct figures {
    std::vector<double> Wall, Processor;

    void Measure(const std::function<int()>& read) {
        // The processor clock counts the calling thread alone, so the reading must happen on it.
        auto wall = bench::SecondsOn(CLOCK_MONOTONIC), processor = bench::SecondsOn(CLOCK_THREAD_CPUTIME_ID);
        // A stream that broke off early would look fast, so a wrong count ends the benchmark.
        if (int count = read(); count != frames) fail(base::Error(fmt::format("{} frames came", count)));
        Wall.push_back(bench::SecondsOn(CLOCK_MONOTONIC) - wall);
        Processor.push_back(bench::SecondsOn(CLOCK_THREAD_CPUTIME_ID) - processor);
    }
    void Print(std::string_view name) {
        // Sorted, the third of five rounds is the median. The longest time stands last and gives
        // the lowest rate, so the range runs from slow to fast.
        std::ranges::sort(Wall);
        std::ranges::sort(Processor);
        fmt::print("{:<16} {:>10.0f} frames/s ({:.0f} to {:.0f}) {:>6.2f} s processor time per million\n", name,
                   frames / Wall[rounds / 2], frames / Wall.back(), frames / Wall.front(),
                   Processor[rounds / 2] * 1e6 / frames);
    }
};

}  // namespace

int main() {
    bench::RawProcess server(sendFrames);
    base::Context ctx;
    sdk::Client client{.Base = net::Url::Parse(server.Url).value()};

    figures chat, lines;
    // The two ways take turns within each round, so a machine that slows down meanwhile affects
    // both.
    for (int round = 0; round < rounds; round++) {
        chat.Measure([&] {
            int count = 0;
            auto result = client.Chat(ctx, {}, [&](const sdk::ChatResponse& frame) -> base::Result<> {
                // Every frame sent has a word in it, so one that was decoded without its content
                // is missing from the count.
                count += !frame.Message.Content.empty();
                return {};
            });
            if (!result) fail(result.error());
            return count;
        });
        lines.Measure([&] {
            int count = 0;
            auto response = client.Http.Do(ctx, {.Method = "POST", .Url = server.Url});
            if (!response) fail(response.error());
            base::Lines split(1 << 20);
            for (;;) {
                auto piece = (*response)->Read(ctx);
                if (!piece) fail(piece.error());
                // An empty piece marks the end of the body.
                if (piece->empty()) return count;
                split.Take(*piece, [&](std::string_view) {
                    count++;
                    return true;
                });
            }
        });
    }
    chat.Print("through Chat");
    lines.Print("lines alone");
}

// What the desktop's server adds to a word's way from the engine to the window, with 20 chats streaming at
// once. The peer is a client that reads the same engine by itself.
#include <fmt/format.h>

#include <algorithm>
#include <latch>
#include <mutex>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/agent/messages.h"
#include "testing/desktop/desktop.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int chats = 20;
constexpr int wordsPerChat = 500;
// At 10 ms a word, an answer of 500 words lasts at least 5 seconds, and 20 chats give up to 10,000
// delays for each way.
constexpr auto perWord = 10ms;

// Each word is the time at which it was sent.
void streamWords(std::latch& everybody, net::ResponseWriter& writer) {
    // No word is sent until 20 requests are here, so every delay is taken with all chats
    // streaming. With fewer requests than the latch counts, those that came would wait without
    // end.
    everybody.arrive_and_wait();
    for (int i = 0; i < wordsPerChat; i++) {
        std::this_thread::sleep_for(perWord);
        // The reader takes this number from its own clock reading, which works because both ends
        // run in this process and share the steady clock.
        const auto word = fmt::format("{} ", Clock::now().time_since_epoch().count());
        writer.Write(test::FrameLine({.Message = {"assistant", word}}));
        // Flushed word by word, as a word left in a buffer would count the wait for the next one
        // as delay.
        if (!writer.Flush()) return;
    }
    writer.Write(test::FrameLine({.Message = {"assistant"}, .Done = true, .DoneReason = "stop"}));
}

// Safe to use from several threads.
class delays {
public:
    void Arrived(std::string_view word) {
        // The time is taken before parsing and before the lock, so that neither waiting for other
        // readers nor the parsing counts as delay.
        const auto now = Clock::now().time_since_epoch();
        const auto sent = text::Parse<Clock::rep>(text::Trim(word));
        std::lock_guard lock(mutex);
        // Content that is no number, such as that of the closing frame, gives no delay.
        if (sent) all.push_back(now - Clock::duration(*sent));
    }

    // Sorts without the lock, so the readers must have ended. The share must be below 1 and the
    // list not empty: of 10,000 delays 0.99 takes index 9,900, but 1.0 would take 10,000, for
    // which at() throws.
    double Milliseconds(double share) {
        std::ranges::sort(all);
        return all.at(static_cast<std::size_t>(share * static_cast<double>(all.size()))) / 1.0ms;
    }

    void Print(std::string_view name) {
        fmt::print("{:<22} {:>6} words   middle {:.3f} ms   99 in 100 within {:.3f} ms\n", name, all.size(),
                   Milliseconds(0.5), Milliseconds(0.99));
    }

private:
    std::mutex mutex;
    std::vector<Clock::duration> all;
};

// The unnamed number is there because measure takes both readers by this one signature.
base::Result<> readEngine(test::Desktop& desktop, int, delays& seen) {
    base::Context ctx;
    return desktop.Engine.Client().Chat(ctx, {.Model = "large"}, [&](const auto& frame) -> base::Result<> {
        seen.Arrived(frame.Message.Content);
        return {};
    });
}

base::Result<> readSocket(test::Desktop& desktop, int chat, delays& seen) {
    base::Context ctx;
    const auto socket = TRY(desktop.Connect("/api/v1/agent"));
    const ui::AgentChatClientMsg start{
        .Type = "start", .Model = "large", .Prompt = "Count", .ChatID = std::to_string(chat)};
    TRY(socket->Write(ctx, json::Write(start)));
    while (const auto frame = socket->Read(ctx)) {
        const auto message = TRY(json::Read<ui::AgentChatServerMsg>(frame->Data));
        if (message.Event && message.Event->Type == assistant::event::MessageDelta)
            seen.Arrived(message.Event->Content);
    }
    return {};
}

void measure(test::Desktop& desktop, decltype(readEngine) read, delays& seen) {
    std::latch everybody(chats);
    desktop.Engine.Server.On("POST", "/api/chat", [&](net::Request&, net::ResponseWriter& writer) {
        streamWords(everybody, writer);
    });
    // Declared after the latch, so that the threads are joined before the latch goes. This also
    // means that all delays are in when measure returns.
    std::vector<std::jthread> readers;
    for (int chat = 0; chat < chats; chat++)
        readers.emplace_back([&, chat] {
            if (const auto done = read(desktop, chat, seen); !done) fmt::print("{}\n", done.error().Text());
        });
}

}  // namespace

int main() {
    test::UseCleanEnvironment();
    base::log::Configure({.Level = base::log::LevelWarn});
    // A cloud of one's own, so that nothing is asked of the maker.
    const test::Variable cloud("KOVOWENLO_CLOUD_BASE_URL", "http://127.0.0.1:1"),
        key("KOVOWENLO_API_KEY", "none");
    test::Desktop desktop;

    delays direct, relayed;
    measure(desktop, readEngine, direct);
    measure(desktop, readSocket, relayed);
    direct.Print("from the engine");
    relayed.Print("through the socket");
    // A difference of two middles, not the middle of differences, as the two runs send different
    // words.
    fmt::print("added in the middle case: {:.3f} ms\n", relayed.Milliseconds(0.5) - direct.Milliseconds(0.5));
    fmt::print("messages stored for a chat of {} words: {}\n", wordsPerChat,
               desktop.Store.Chat("0")->Messages.size());
}

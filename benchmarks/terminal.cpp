// The terminal chat as a person meets it: its start, what a word costs, a large paste, and doing nothing.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <ctime>

#include "base/files/files.h"
#include "base/process/process.h"
#include "base/queue.h"
#include "base/text.h"
#include "cli/config/settings.h"
#include "testing/engine.h"

namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

// The printed lines name 500 turns, and 40 kB for the next constant, as fixed text, so these must
// change together.
constexpr int starts = 50, measuredWords = 300, turns = 500;
constexpr std::size_t longAnswer = 40'000;

// The program on a terminal of its own.
class program {
public:
    explicit program(std::vector<std::string> arguments)
        : terminal(base::Terminal::Start({.Arguments = std::move(arguments)}, {}).value()) {}

    void Type(std::string_view keys) { terminal->Write(ctx, keys).value(); }
    // Gathers the pieces, as the text may be split between two of them. What earlier calls have
    // read is not looked at again, so the text must arrive after the call begins.
    void Await(std::string_view text) {
        // Made once, so the limit holds for the whole wait and not for each piece.
        base::Context waiting(ctx, test::Limit);
        for (std::string seen; !seen.contains(text);) {
            // A read that fails or runs out of time becomes an empty piece, which ends the
            // benchmark with what was seen.
            const auto piece = terminal->Read(waiting).value_or("");
            seen += piece;
            if (!piece.empty()) continue;
            fmt::print(stderr, "\"{}\" never came in {}\n", text, text::Quote(seen));
            std::exit(1);
        }
    }
    // Reads until the time is over, or sooner if a read fails. It also takes the output away, so a
    // later Await does not see it.
    std::size_t BytesWithin(Clock::duration time) {
        base::Context waiting(ctx, time);
        std::size_t bytes = 0;
        while (const auto piece = terminal->Read(waiting)) bytes += piece->size();
        return bytes;
    }

    // The time that all threads of the program have computed since its start, so callers take the
    // difference of two readings. For 1 s and 250,000,000 ns it gives 1000 + 250 = 1250; if the
    // clock cannot be had, 0.
    double ProcessorMilliseconds() const {
        clockid_t clock;
        timespec used{};
        if (::clock_getcpuclockid(terminal->Pid(), &clock) == 0) ::clock_gettime(clock, &used);
        return static_cast<double>(used.tv_sec) * 1e3 + static_cast<double>(used.tv_nsec) / 1e6;
    }
    double MemoryMegabytes() const {  // at its most, with the libraries that it shares
        const auto status = files::Read(fmt::format("/proc/{}/status", terminal->Pid())).value();
        // Skips the six characters of "VmHWM:"; strtod passes over the blanks and stops at the
        // unit. The kernel gives kB, so 51200 becomes 50.
        return std::strtod(status.c_str() + status.find("VmHWM:") + 6, nullptr) / 1024;
    }

private:
    base::Context ctx;
    const std::unique_ptr<base::Terminal> terminal;
};

// An engine whose answers are written here, piece by piece. The programs that start next talk to it.
class speaker {
public:
    speaker() {
        engine.Server.Answer("HEAD", "/", 200, "");
        engine.Server.Answer("POST", "/api/show", 200,
                             R"({"capabilities":["tools"],"details":{"context_length":1000000}})");
        // Each piece goes out as a frame of its own. An empty piece makes the last frame, and so
        // does a Pop that fails, for instance when the request is cancelled.
        engine.AnswerWith([this](const sdk::ChatRequest&, net::Request& request, net::ResponseWriter& out) {
            for (bool done = false; !done;) {
                const auto piece = Pieces.Pop(request.Ctx).value_or("");
                done = piece.empty();
                out.Write(test::FrameLine({.Message = {.Role = "assistant", .Content = piece}, .Done = done}));
                if (!out.Flush()) return;
            }
        });
    }

    base::Queue<std::string> Pieces{16};  // an empty one ends the answer

private:
    test::Engine engine;
};

// A chat with an engine of its own.
struct conversation {
    // Waiting for the prompt's corner here means that keys typed later meet a chat that is ready.
    explicit conversation(const std::string& kovowenlo) : Chat({kovowenlo}) { Chat.Await("╰"); }

    // The text and a word behind it, until the chat shows that.
    void Say(std::string_view text = {}) {
        // Numbered through the conversation, so w00012 comes once and Await cannot be content with
        // an earlier word that is drawn again.
        const auto word = fmt::format("w{:05}", Words++);
        // The word makes every piece non-empty, so Say never ends an answer by accident, even
        // without a text.
        Model.Pieces.TryPush(fmt::format("{}{} ", text, word));
        Chat.Await(word);
    }
    void EndAnswer() {
        Model.Pieces.TryPush("");
        Chat.Await("\x1b[J");  // the status row has gone
    }

    // Must stay before Chat: members are built in this order, and the program has to start when
    // its engine is already there.
    speaker Model;
    program Chat;
    int Words = 0;
};

double millisecondsUntil(std::vector<std::string> arguments, std::string_view text) {
    const auto started = Clock::now();
    program run(std::move(arguments));
    run.Await(text);
    // Worked out before run is destroyed, so ending the program is not part of the time.
    return Milliseconds(Clock::now() - started).count();
}

void measureStart(const std::string& kovowenlo) {
    // In turns, so that whatever else the machine does meets both.
    std::vector<double> help, prompt;
    for (int round = 0; round < starts; round++) {
        help.push_back(millisecondsUntil({kovowenlo, "--help"}, "Usage:"));
        prompt.push_back(millisecondsUntil({kovowenlo}, "╰"));
    }
    std::ranges::sort(help);
    std::ranges::sort(prompt);
    fmt::print("to the prompt      {:6.1f} ms, {:.1f} times --help ({:.1f} ms)\n", prompt[starts / 2],
               prompt[starts / 2] / help[starts / 2], help[starts / 2]);
}

// Processor time, when every word gets a frame of its own.
void measureWords(const std::string& kovowenlo) {
    std::string text;
    while (text.size() < longAnswer) text += "\n\n## Part\n\nSome **words** and `code`.\n\n- one\n- two\n\n";
    // Built one after the other, each engine just before its program, so that each chat talks to
    // its own.
    conversation fresh(kovowenlo), inLongAnswer(kovowenlo), inLongChat(kovowenlo);
    for (int turn = 0; turn < turns; turn++) {
        inLongChat.Chat.Type("go on\r");
        // A piece of 500 characters in each of 500 turns puts about 250,000 behind the chat before
        // anything is measured.
        inLongChat.Say(std::string_view(text).substr(0, 500));
        inLongChat.EndAnswer();
    }
    // The order decides what the entries of costs mean: 0 is the fresh chat, 1 the long answer, 2
    // the long chat.
    const std::array all{&fresh, &inLongAnswer, &inLongChat};
    for (auto* one : all) {
        one->Chat.Type("go\r");
        // Opens the answer that the measured words go into, and has the long text shown before the
        // first clock reading.
        one->Say(one == &inLongAnswer ? text : "");
    }

    // In turns, as the starts.
    std::array<double, all.size()> costs{};
    // The reading before is taken off here and the one after added below: -120 and then +420 leave
    // 300 ms, or 1 ms for each of 300 words.
    for (std::size_t i = 0; i < all.size(); i++) costs[i] = -all[i]->Chat.ProcessorMilliseconds();
    // Say waits until its word is shown, so words cannot gather into one frame. Every 50th begins
    // a new paragraph, which keeps the one being written short in all three.
    for (int word = 0; word < measuredWords; word++)
        for (auto* one : all) one->Say(word % 50 == 0 ? "\n\n" : "");
    for (std::size_t i = 0; i < all.size(); i++) costs[i] += all[i]->Chat.ProcessorMilliseconds();

    fmt::print("a word, at first   {:6.2f} ms of processor\n", costs[0] / measuredWords);
    fmt::print("  after 40 kB      {:6.2f} times that\n", costs[1] / costs[0]);
    fmt::print("  after 500 turns  {:6.2f} times that\n", costs[2] / costs[0]);
}

void measurePaste(program& chat) {
    std::string lines;
    for (int i = 0; i < 5000; i++) lines += fmt::format("    line {} of a file that is pasted whole;\r", i);
    const auto started = Clock::now();
    // The two sequences mark a bracketed paste. Without them each carriage return would arrive as
    // a press of Enter.
    chat.Type("\x1b[200~" + lines + "\x1b[201~");
    chat.Await("+5000 lines]");
    fmt::print("5,000 lines pasted {:6.1f} ms; a frame is 16\n", Milliseconds(Clock::now() - started).count());
    // This is Ctrl+U, sent because measureIdle goes on with the same chat.
    chat.Type("\x15");
}

void measureIdle(program& chat) {
    // Half a second to take in what is still being drawn, so that it counts neither as time nor as
    // bytes of the idle chat.
    chat.BytesWithin(500ms);
    const auto before = chat.ProcessorMilliseconds();
    const auto bytes = chat.BytesWithin(3s);
    fmt::print("idle for 3 s       {:6.1f} ms of processor, {} bytes\n", chat.ProcessorMilliseconds() - before,
               bytes);
}

}  // namespace

int main(int, char** argv) {
    test::UseCleanEnvironment();
    const test::TemporaryHome home;
    cli::config::SetLastModel("m").value();
    const auto kovowenlo = std::string(files::Folder(argv[0])) + "/../bin/kovowenlo";
    // Must be there before the programs start and until they end; those of measureWords get
    // engines of their own.
    const speaker model;

    measureStart(kovowenlo);
    program chat({kovowenlo});
    chat.Await("╰");
    fmt::print("memory there       {:6.1f} MB\n", chat.MemoryMegabytes());
    measurePaste(chat);
    measureIdle(chat);
    measureWords(kovowenlo);
}

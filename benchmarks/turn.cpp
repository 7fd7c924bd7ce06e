// What the run loop itself costs: a turn of 200 rounds with 20 tool calls each against the scripted engine,
// beside writing each request's JSON once. And how soon a cancel ends a turn, wherever it waits.
//
// "Own time" is all of the turn but the exchanges with the engine; writing the request is part of it.
#include <fmt/format.h>

#include <ctime>
#include <future>

#include "assistant/run/session.h"
#include "base/log.h"
#include "testing/engine.h"
#include "testing/model.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int rounds = 200, callsPerRound = 20, offeredTools = 30;

// Gives a few lines at once; "wait" only when it is cancelled, and "ask" when the person allows it.
class quickTool : public assistant::Tool, public assistant::Classifier, public assistant::ApprovalRequired {
public:
    explicit quickTool(std::string name) : name(std::move(name)) {}
    std::string Name() const override { return name; }
    // Descriptions of this length, with those of the parameters, are written into every request
    // for all 32 tools, so they weigh on the JSON that is timed.
    std::string Description() const override { return std::string(400, 'd'); }
    sdk::ToolFunction Schema() const override {
        const sdk::ToolProperty text{.Type = "string", .Description = std::string(100, 'p')};
        return {name, Description(), {.Type = "object", .Properties = {{"path", text}, {"offset", text}}}};
    }
    assistant::Classification Classify(const assistant::ToolContext&,
                                       const assistant::Arguments&) const override {
        return {};
    }
    bool RequiresApproval(const assistant::Arguments&) const override { return name == "ask"; }
    base::Result<assistant::ToolResult> Execute(base::Context& ctx, const assistant::ToolContext&,
                                                const assistant::Arguments&) override {
        // Sleeps until the cancel, whose error TRY hands back as the tool's result.
        if (name == "wait") TRY(ctx.Sleep(1h));
        assistant::ToolResult result;
        for (int line = 0; line < 8; line++)
            result.Content += fmt::format("    if (parts[{}] == \"größe\") return total;\n", line);
        return result;
    }

private:
    const std::string name;
};

struct absentPerson : assistant::ApprovalPrompter {
    base::Result<assistant::Approval> PromptApproval(base::Context& ctx,
                                                     const assistant::ApprovalRequest&) override {
        // Takes the error without looking, so the sleep must be cut short; the turn has to be
        // cancelled within the hour.
        return ctx.Sleep(1h).error();
    }
};

// On a busy machine the time that passes says little, and the thread's own leaves out the lanes' threads.
struct cost {
    Milliseconds Passed{0}, Computed{0};

    // Reads both clocks at once. The second is that of the calling thread, so a difference means
    // something only between two readings on the same thread.
    static cost Now() {
        std::timespec own{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &own);
        return {Clock::now().time_since_epoch(), own.tv_sec * 1s + own.tv_nsec * 1ns};
    }
    cost operator+(cost other) const { return {Passed + other.Passed, Computed + other.Computed}; }
    cost operator-(cost other) const { return {Passed - other.Passed, Computed - other.Computed}; }
};

// Takes the time of each exchange, without what the session does with the frames.
struct timedClient : assistant::ChatClient {
    sdk::Client Engine;
    cost Away, Writing;
    std::size_t LastSize = 0;

    base::Result<> Chat(base::Context& ctx, const sdk::ChatRequest& request,
                        const sdk::ChatResponseFunc& frame) override {
        const auto start = cost::Now();
        // Written once more just to measure it; the engine's client still writes the request for
        // the exchange itself.
        LastSize = json::Write(request).size();
        Writing = Writing + (cost::Now() - start);
        auto done = Engine.Chat(ctx, request, [&](const sdk::ChatResponse& piece) {
            const auto back = cost::Now();
            auto taken = frame(piece);
            // Takes out the time that the session spends on a frame, as that is its own work. Away
            // may be below zero until the whole exchange is added at the end: with 50 ms in all
            // and 3 in frames, it grows by 47.
            Away = Away - (cost::Now() - back);
            return taken;
        });
        // Counted from before the extra writing, so Away holds that too and it does not show up as
        // the session's time.
        Away = Away + (cost::Now() - start);
        return done;
    }
};

void printRound(std::string_view what, Milliseconds own, Milliseconds writing) {
    // One more than the rounds, because the closing answer without tool calls needs a request as
    // well: 201 in all.
    own /= rounds + 1;
    writing /= rounds + 1;
    // The aim moves with the size of the request: where writing takes 1.5 ms, it is 2 * 1.5 + 2 =
    // 5 ms.
    fmt::print("{:<24} own {:.2f} ms a round; writing the request {:.2f} ms; the aim: at most {:.2f} ms\n",
               what, own.count(), writing.count(), (2 * writing + 2ms).count());
}

assistant::SessionOptions optionsFor(std::shared_ptr<assistant::ChatClient> client) {
    const auto tools = std::make_shared<assistant::Registry>();
    for (int i = 0; i < offeredTools; i++)
        tools->Register(std::make_shared<quickTool>(fmt::format("tool{}", i)));
    for (const auto* name : {"wait", "ask"}) tools->Register(std::make_shared<quickTool>(name));
    // Client and compactor share one client, so with a timedClient a summary would be counted
    // among the exchanges too.
    return {.Client = client,
            .Tools = tools,
            .ApprovalPrompter = std::make_shared<absentPerson>(),
            .Compactor = std::make_shared<assistant::SimpleCompactor>(
                client, assistant::CompactionOptions{.ContextWindowTokens = 2'000'000})};
}

const assistant::RunOptions turn{.Model = "large:cloud", .NewMessages = {{"user", "Read everything."}}};

void measureRounds() {
    test::Engine engine;
    std::vector<sdk::ToolCall> calls;
    for (int i = 0; i < callsPerRound; i++)
        calls.push_back(test::Call("tool1", {{"path", "src/part/main.cpp"}, {"offset", i}}));
    // Without token counts, so that the session has to estimate them.
    for (int i = 0; i < rounds; i++) engine.AnswerWithFrames({{.Message = {.ToolCalls = calls}, .Done = true}});
    // Answers are used in the order they are given here, so this one ends the turn after the 200
    // rounds of calls.
    engine.AnswerWith("That was all.");

    const auto client = std::make_shared<timedClient>();
    client->Engine = engine.Client();
    auto options = optionsFor(client);
    options.Policy = std::make_shared<assistant::Policy>();
    assistant::Session session(options);
    base::Context ctx;
    const auto start = cost::Now();
    const auto outcome = session.Run(ctx, turn);
    // Away holds all writing, so one writing is added back: of 1000 ms with 700 away and 100
    // writing, 400 are the turn's own.
    const auto own = cost::Now() - start - client->Away + client->Writing;
    if (outcome.Error) return fmt::print("the turn failed: {}\n", outcome.Error->Text());
    fmt::print("{} messages, the last request {:.1f} MB\n", outcome.Result->Messages.size(),
               client->LastSize / 1e6);
    printRound("time that passed:", own.Passed, client->Writing.Passed);
    printRound("the turn's thread:", own.Computed, client->Writing.Computed);
}

using arrangement = std::function<void(test::Engine&, assistant::SessionOptions&)>;

// The arrangement runs before the session is made, so it can both script the engine and change the
// options. Each call has a new engine, so no answer is left over from the one before.
void measureCancel(std::string_view where, const arrangement& arrange, bool paused = false) {
    test::Engine engine;
    auto options = optionsFor(assistant::NewChatClient(engine.Client()));
    arrange(engine, options);
    assistant::Session session(options);
    if (paused) session.Pause();
    base::Context ctx;
    // The turn gets a thread of its own, as this one must be free to cancel it.
    auto running = std::async(std::launch::async, [&] { return session.Run(ctx, turn); });
    // The turn has 300 ms to reach the place where it waits. If it has ended by then, there is
    // nothing to cancel and no time is printed.
    if (running.wait_for(300ms) == std::future_status::ready) return fmt::print("{}: it did not wait\n", where);
    const auto start = Clock::now();
    ctx.Cancel();
    // Run has returned after this, so the time covers the whole way out of the turn, not just the
    // notice of the cancel.
    running.wait();
    fmt::print("a cancel {:<20} {:6.2f} ms\n", where, Milliseconds(Clock::now() - start).count());
}

}  // namespace

int main() {
    test::TemporaryHome home;
    base::log::Configure({.Level = base::log::LevelError});
    measureRounds();
    measureCancel("in an answer", [](auto& engine, auto&) { engine.FallSilentAfter("Well"); });
    measureCancel("before a retry", [](auto& engine, auto&) { engine.RefuseWith(429, "slow down"); });
    measureCancel(
        "in a pause", [](auto&, auto&) {}, true);
    measureCancel("at an approval", [](auto& engine, auto&) { engine.AnswerWithCall("ask", {}); });
    measureCancel("in eight tools", [](auto& engine, auto&) {
        // Eight copies of one call, which a single answer asks for together.
        engine.AnswerWithCalls({8, test::Call("wait")});
    });
    // Reports 1,900,000 tokens used, 95 in 100 of the window of 2,000,000 that optionsFor sets, so
    // that the session turns to compacting.
    const auto fillContext = [](test::Engine& engine) {
        engine.AnswerWithFrames({{.Message = {.Content = "Done."}, .Metrics = {.PromptEvalCount = 1'900'000}}});
    };
    // The command sleeps 20 seconds, far beyond the 300 ms, so the cancel meets the turn while the
    // hook runs.
    measureCancel("in a hook", [&](auto& engine, assistant::SessionOptions& options) {
        fillContext(engine);
        options.Hooks = std::make_shared<assistant::HookRunner>(
            assistant::HookRunner{{{.Event = "PreCompact", .Command = "sleep 20"}}});
    });
    measureCancel("in a summary", [&](auto& engine, assistant::SessionOptions& options) {
        fillContext(engine);
        // Must come after fillContext: the first answer fills the context, and the second, the
        // summary, stops after one word.
        engine.FallSilentAfter("They");
        // Replaces the compactor by one with a window of 12,000, which the reported 1,900,000
        // tokens exceed many times over.
        options.Compactor = std::make_shared<assistant::SimpleCompactor>(
            options.Client, assistant::CompactionOptions{.ContextWindowTokens = 12'000});
    });
}

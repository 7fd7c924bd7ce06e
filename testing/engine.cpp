/*
 * Plays the engine's chat endpoint from a script. The verbs append functions to a shared list, and
 * the handler for "/api/chat" takes the next one for each request and lets it write the reply.
 * Handlers run apart from the test, so the list and the count of abandoned chats are guarded by
 * one mutex. Most verbs build frames and pass them to send(), which writes one JSON line for each.
 */
#include "testing/engine.h"

#include <algorithm>
#include <mutex>
#include <stdexcept>

#include "config/environment.h"

namespace test {
namespace {

constexpr auto model = "practice:cloud";

sdk::ChatResponse newFrame(sdk::Message message) {
    message.Role = "assistant";
    return {.Model = model, .CreatedAt = base::Time::Now(), .Message = std::move(message)};
}

// The frame that ends an answer; `words` is reported as the number of generated tokens.
sdk::ChatResponse lastFrame(std::int64_t words, sdk::Message message = {}) {
    auto frame = newFrame(std::move(message));
    frame.Done = true;
    frame.DoneReason = "stop";
    frame.Metrics = {.PromptEvalCount = 7, .EvalCount = words};
    return frame;
}

std::vector<sdk::ChatResponse> wordFrames(std::string_view text) {
    std::vector<sdk::ChatResponse> frames;
    while (!text.empty()) {
        // The search starts at 1, so a blank stays with the word after it: "one two" gives "one"
        // and " two", which join to the same text. Without another blank, `end` is npos and the
        // rest is taken whole; empty text gives no frames.
        auto end = text.find(' ', 1);
        frames.push_back(newFrame({.Content = std::string(text.substr(0, end))}));
        text.remove_prefix(std::min(end, text.size()));
    }
    return frames;
}

void send(net::ResponseWriter& writer, const std::vector<sdk::ChatResponse>& frames) {
    writer.Headers().Set("Content-Type", "application/x-ndjson");
    for (const auto& frame : frames) {
        // Flushed one at a time, so that the client sees a stream and not a single block.
        writer.Write(FrameLine(frame));
        (void)writer.Flush();  // a client that has gone is seen at the end
    }
}

}  // namespace

struct Engine::script {
    using answer = std::function<void(const sdk::ChatRequest&, net::Request&, net::ResponseWriter&)>;

    std::mutex mutex;
    std::vector<answer> answers;
    std::size_t next = 0;
    int abandoned = 0;

    void Add(answer answer) {
        std::lock_guard lock(mutex);
        answers.push_back(std::move(answer));
    }
    answer Next() {
        std::lock_guard lock(mutex);
        if (answers.empty()) throw std::runtime_error("no answer was scripted for a chat");
        // Two answers are used as 0, 1, 1, 1. `next` never passes the size, so an answer added
        // after the last was repeated is still the next one used.
        auto at = std::min(next, answers.size() - 1);
        next = at + 1;
        // A copy is returned, so the answer runs without the lock; one that sleeps would otherwise
        // hold up other chats and the test.
        return answers[at];
    }
    void Abandoned() {
        std::lock_guard lock(mutex);
        abandoned++;
    }
};

std::string FrameLine(const sdk::ChatResponse& frame) { return json::Write(frame) + "\n"; }

// Server is declared before `host`, so its address exists when the variable is set.
Engine::Engine() : self(std::make_shared<script>()), host("KOVOWENLO_HOST", Server.Url()) {
    Server.Answer("HEAD", "/", 200, "");
    Server.Answer("GET", "/api/version", 200, R"({"version":"0.0.0"})");
    // The handler shares ownership of the script, which therefore lasts as long as the handler
    // does.
    Server.On("POST", "/api/chat", [self = self](net::Request& request, net::ResponseWriter& writer) {
        auto chat = json::Read<sdk::ChatRequest>(request.Body);
        if (!chat) throw std::runtime_error("a chat that can't be read: " + chat.error().Text());
        self->Next()(*chat, request, writer);
        // Reached only when the answer returns; one that throws is not counted as abandoned.
        if (request.Ctx.Cancelled()) self->Abandoned();
    });
}
Engine::~Engine() = default;

void Engine::AnswerWith(std::string text) { AnswerWithThinking("", std::move(text)); }

void Engine::AnswerWithThinking(std::string thinking, std::string text) {
    self->Add([=](const sdk::ChatRequest& chat, net::Request&, net::ResponseWriter& writer) {
        auto frames = wordFrames(text);
        // Counted before the thinking is put in front: "hi there" reports 2 with or without it.
        auto words = static_cast<std::int64_t>(frames.size());
        // A request that doesn't mention streaming gets a stream.
        if (!chat.Stream.value_or(true))
            return send(writer, {lastFrame(words, {.Content = text, .Thinking = thinking})});
        if (!thinking.empty()) frames.insert(frames.begin(), newFrame({.Thinking = thinking}));
        frames.push_back(lastFrame(words));
        send(writer, frames);
    });
}

void Engine::AnswerWithCall(std::string tool, sdk::ToolCallFunctionArguments arguments) {
    AnswerWithCalls(
        {{.ID = "call-1", .Function = {.Name = std::move(tool), .Arguments = std::move(arguments)}}});
}
void Engine::AnswerWithCalls(std::vector<sdk::ToolCall> calls) {
    AnswerWithFrames({lastFrame(1, {.ToolCalls = std::move(calls)})});
}

void Engine::AnswerWithFrames(std::vector<sdk::ChatResponse> frames) {
    self->Add([frames = std::move(frames)](const sdk::ChatRequest&, net::Request&,
                                           net::ResponseWriter& writer) { send(writer, frames); });
}

void Engine::BreakOffAfter(std::string text) {
    self->Add([text = std::move(text)](const sdk::ChatRequest&, net::Request&, net::ResponseWriter& writer) {
        send(writer, wordFrames(text));
        // Thrown after the words have been flushed and before any frame with Done, so the client
        // is left with a partial answer.
        throw std::runtime_error("scripted: the answer breaks off");
    });
}

void Engine::FallSilentAfter(std::string text) {
    // The sleep ends early when the client leaves; the handler then finds the request cancelled
    // and counts it. Otherwise it lasts for Limit.
    self->Add(
        [text = std::move(text)](const sdk::ChatRequest&, net::Request& request, net::ResponseWriter& writer) {
            send(writer, wordFrames(text));
            (void)writer.Flush();  // the headers at least
            (void)request.Ctx.Sleep(Limit);
        });
}

void Engine::RefuseWith(int status, std::string error, net::Headers headers) {
    self->Add([=](const sdk::ChatRequest&, net::Request&, net::ResponseWriter& writer) {
        // Replaces the headers as a whole, and comes before the status and body because HTTP sends
        // them in that order.
        writer.Headers() = headers;
        writer.Status(status);
        writer.Write(json::Write(json::Value{{"error", error}}));
    });
}

void Engine::AnswerWith(std::function<void(const sdk::ChatRequest&, net::Request&, net::ResponseWriter&)> how) {
    self->Add(std::move(how));
}

sdk::ChatRequest Engine::WaitForChat(std::size_t count) {
    return json::Read<sdk::ChatRequest>(Server.WaitFor("/api/chat", count).Body).value();
}

// Takes the lock anew for each look, so that handlers can count in between.
bool Engine::WaitForAbandoned(int count) const {
    return Eventually([&] {
        std::lock_guard lock(self->mutex);
        return self->abandoned >= count;
    });
}

sdk::Client Engine::Client() const { return {.Base = config::ConnectableHost()}; }

}  // namespace test

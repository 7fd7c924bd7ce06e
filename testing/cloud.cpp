/*
 * Builds the events of a streamed chat answer and serves them from a scripted server to which
 * environment variables lead the engine. Most verbs pack events, the way the answer ends and
 * perhaps a one-piece message into a `script`, which `set` turns into the handler for chat
 * completions; RefuseWith gives the server a fixed answer instead. The handler picks the form for
 * each request and counts in `abandoned` the clients that leave early.
 */
#include "testing/cloud.h"

#include <fmt/format.h>

#include <atomic>
#include <stdexcept>

#include "base/json/json.h"
#include "base/text.h"

namespace test {
namespace {

// Gives a JSON string with its quotes and escapes, so that quotes or line breaks in a test's text
// cannot break the event around it.
std::string quoted(std::string_view text) { return json::Write(std::string(text)); }

// Both arguments go in as raw JSON, so callers quote their strings first; the default is the
// literal null. The blank line at the end closes a server-sent event.
std::string event(std::string_view delta, std::string_view finish = "null") {
    return fmt::format(
        R"(data: {{"id":"chat-1","object":"chat.completion.chunk","created":1767225600,"model":"practice",)"
        R"("choices":[{{"index":0,"delta":{},"finish_reason":{}}}]}})"
        "\n\n",
        delta, finish);
}

}  // namespace

std::string TextEvent(std::string_view text) {
    return event(fmt::format(R"({{"role":"assistant","content":{}}})", quoted(text)));
}
std::string CallEvent(int index, std::string_view id, std::string_view name, std::string_view arguments) {
    return event(fmt::format(
        R"({{"role":"assistant","tool_calls":[{{"index":{},"id":{},"type":"function","function":{{"name":{},"arguments":{}}}}}]}})",
        index, quoted(id), quoted(name), quoted(arguments)));
}
std::string FinishEvent(std::string_view reason) { return event("{}", quoted(reason)); }
std::string UsageEvent(int promptTokens, int completionTokens) {
    return fmt::format(
        R"(data: {{"choices":[],"usage":{{"prompt_tokens":{},"completion_tokens":{},"total_tokens":{}}}}})"
        "\n\n",
        promptTokens, completionTokens, promptTokens + completionTokens);
}

struct Cloud::script {
    // How the connection goes on once the events are sent: it ends normally, breaks off, or stays
    // open without a word.
    enum class end { whole, broken, silent };
    std::vector<std::string> events;
    end end = end::whole;
    // Left empty, even a chat that asks for no stream gets the events.
    std::string message{};  // of an answer in one piece
};

namespace {

constexpr int promptTokens = 7;

// Cuts before each space, so that the pieces joined give the text again: "Hello from the cloud"
// becomes "Hello", " from", " the" and " cloud". Empty text gives no events.
std::vector<std::string> wordEvents(std::string_view text) {
    std::vector<std::string> events;
    while (!text.empty()) {
        // Searching from 1 passes over the space that leads a piece; from 0 the second piece would
        // be empty and the loop would never end.
        auto end = text.find(' ', 1);
        events.push_back(TextEvent(text.substr(0, end)));
        // After the last word `end` is npos, and remove_prefix must not be given more than the
        // size.
        text.remove_prefix(std::min(end, text.size()));
    }
    return events;
}

}  // namespace

// `Server` is declared before the variables, so it exists when they ask for its URL.
Cloud::Cloud()
    : abandoned(std::make_shared<std::atomic<int>>(0)),
      cloud("KOVOWENLO_CLOUD_BASE_URL", Server.Url()),
      account("KOVOWENLO_ACCOUNT_HOST", Server.Url()),
      console("KOVOWENLO_CONSOLE_HOST", Server.Url()),
      key("KOVOWENLO_API_KEY", "test-key") {
    Server.Answer(
        "GET", "/v1/models", 200,
        R"({"data":[{"id":"practice","default":true,"supports_tools":true,"context_length":32768}]})");
    Server.Answer(
        "POST", "/api/me", 200,
        R"({"id":"7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11","name":"Practice account","plan":"practice"})");
    // A test that does not care about the answer needs no verb.
    AnswerWith("Hello from the cloud");
}
Cloud::~Cloud() = default;

void Cloud::AnswerWith(std::string text) {
    auto events = wordEvents(text);
    // Counted before the closing events join the list: "Hello from the cloud" reports 4 completion
    // tokens and 11 in total.
    auto words = static_cast<int>(events.size());
    events.push_back(FinishEvent("stop"));
    events.push_back(UsageEvent(promptTokens, words));
    events.emplace_back(DoneEvent);
    set({.events = std::move(events),
         .message = fmt::format(R"({{"role":"assistant","content":{}}})", quoted(text))});
}

// The call comes in two pieces, first its id and name, then its arguments with both left empty.
// Only the shared index 0 ties them together, so a client has to join them by it.
void Cloud::AnswerWithCall(std::string tool, std::string arguments) {
    set({.events = {CallEvent(0, "call-1", tool, ""), CallEvent(0, "", "", arguments),
                    FinishEvent("tool_calls"), UsageEvent(promptTokens, 1), std::string(DoneEvent)},
         .message = fmt::format(
             R"({{"role":"assistant","content":null,"tool_calls":[{{"id":"call-1","index":0,"type":"function",)"
             R"("function":{{"name":{},"arguments":{}}}}}]}})",
             quoted(tool), quoted(arguments))});
}

void Cloud::AnswerWithEvents(std::vector<std::string> events) { set({.events = std::move(events)}); }
// Neither this nor the next adds a finish event or the closing [DONE].
void Cloud::BreakOffAfter(std::string text) { set({.events = wordEvents(text), .end = script::end::broken}); }
void Cloud::FallSilentAfter(std::string text) { set({.events = wordEvents(text), .end = script::end::silent}); }

void Cloud::RefuseWith(int status, std::string body, net::Headers headers) {
    Server.Answer("POST", "/v1/chat/completions", status, std::move(body), std::move(headers));
}

void Cloud::set(script script) {
    // The handler holds its own share of the counter and a copy of the script, not the Cloud
    // itself.
    Server.On("POST", "/v1/chat/completions",
              [script = std::move(script), abandoned = abandoned](net::Request& request,
                                                                  net::ResponseWriter& writer) {
                  auto body = json::Parse(request.Body);
                  // Only the presence of the field is looked at, not its value.
                  auto* stream = body ? json::Find(*body, "stream") : nullptr;
                  if (!stream && !script.message.empty()) {
                      writer.Headers().Set("Content-Type", "application/json");
                      writer.Write(fmt::format(
                          R"({{"choices":[{{"index":0,"message":{},"finish_reason":"stop"}}],)"
                          R"("usage":{{"prompt_tokens":{},"completion_tokens":1,"total_tokens":{}}}}})",
                          script.message, promptTokens, promptTokens + 1));
                      return;
                  }
                  writer.Headers().Set("Content-Type", "text/event-stream");
                  for (auto& event : script.events) {
                      writer.Write(event);
                      // Flushing after each event sends it on its own, and a failure here is how
                      // the handler learns that the client has left.
                      if (!writer.Flush()) {
                          (*abandoned)++;
                          return;
                      }
                  }
                  // From here on the two unfinished endings differ: the exception cuts the
                  // connection, the sleep holds it open.
                  if (script.end == script::end::whole) return;
                  (void)writer.Flush();  // an answer may consist of its headers alone
                  if (script.end == script::end::broken)
                      throw std::runtime_error("scripted: the answer breaks off");
                  (void)request.Ctx.Sleep(Limit);
                  (*abandoned)++;
              });
}

bool Cloud::WaitForAbandoned(int count) const {
    // At least `count`, so clients that left before the call count too.
    return Eventually([&] { return *abandoned >= count; });
}

}  // namespace test

// The cloud as a test scripts it: chat completions as streamed events or in one piece, the model list, and the
// account service.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "testing/home.h"
#include "testing/server.h"

namespace test {

// The lines of a streamed answer.
std::string TextEvent(std::string_view text);
// A piece of a tool call; `arguments` is a part of their JSON text.
std::string CallEvent(int index, std::string_view id, std::string_view name, std::string_view arguments);
std::string FinishEvent(std::string_view reason);
std::string UsageEvent(int promptTokens, int completionTokens);
inline constexpr std::string_view DoneEvent = "data: [DONE]\n\n";

// While it lives, the environment leads the engine here, with an API key. Each verb says how chats are answered
// from then on; a chat that asks for no stream gets the same answer in one piece.
class Cloud {
public:
    Cloud();
    ~Cloud();

    void AnswerWith(std::string text);
    void AnswerWithCall(std::string tool, std::string arguments);
    void AnswerWithEvents(std::vector<std::string> events);  // each sent on its own; streams only
    void BreakOffAfter(std::string text);                    // the connection closes without an end
    void FallSilentAfter(std::string text);                  // until whoever asked has gone
    void RefuseWith(int status, std::string body, net::Headers headers = {});

    // The number of chats whose client left before their end, waiting until there are `count`.
    bool WaitForAbandoned(int count = 1) const;
    // The body of the `count`th chat, waiting for it.
    SeenRequest WaitForChat(std::size_t count = 1) { return Server.WaitFor("/v1/chat/completions", count); }

    ScriptedServer Server;  // for everything else: "/v1/models", "/api/me"…

private:
    struct script;
    void set(script script);

    std::shared_ptr<std::atomic<int>> abandoned;
    Variable cloud, account, console, key;
};

}  // namespace test

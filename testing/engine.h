// The engine as a test scripts it, for everything that speaks to it through sdk::Client.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "sdk/client.h"
#include "testing/home.h"
#include "testing/server.h"

namespace test {

// While it lives, KOVOWENLO_HOST leads here. Each verb says how one more chat is answered, in their order;
// the last one also answers all that follow. A chat that asks for no stream gets its text in one frame.
class Engine {
public:
    Engine();
    ~Engine();

    void AnswerWith(std::string text);  // a frame for each word
    void AnswerWithThinking(std::string thinking, std::string text);
    void AnswerWithCall(std::string tool, sdk::ToolCallFunctionArguments arguments);
    void AnswerWithCalls(std::vector<sdk::ToolCall> calls);
    void AnswerWithFrames(std::vector<sdk::ChatResponse> frames);  // as they are
    void BreakOffAfter(std::string text);                          // the connection closes without an end
    void FallSilentAfter(std::string text);                        // until whoever asked has gone
    void RefuseWith(int status, std::string error, net::Headers headers = {});  // {"error": …}
    void AnswerWith(
        std::function<void(const sdk::ChatRequest& request, net::Request&, net::ResponseWriter&)> how);

    // The `count`th chat, waiting for it.
    sdk::ChatRequest WaitForChat(std::size_t count = 1);
    // The number of chats whose client left before their end, waiting until there are `count`.
    bool WaitForAbandoned(int count = 1) const;

    sdk::Client Client() const;

    ScriptedServer Server;  // for everything else: "/api/show", "/api/experimental/web_search"…

private:
    struct script;
    std::shared_ptr<script> self;
    Variable host;
};

// One line of a streamed answer.
std::string FrameLine(const sdk::ChatResponse& frame);

}  // namespace test

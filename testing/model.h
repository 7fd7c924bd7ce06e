// The model as a test scripts it, for everything that speaks to it through a ChatClient. No network is
// involved; engine.h has the same verbs behind one.
//
//   auto model = std::make_shared<test::Model>();
//   model->AnswerWithCall("read", {{"path", "notes.txt"}});
//   model->AnswerWith("They are about cats.");
#pragma once
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/chat_client.h"

namespace test {

// Each verb says how one more request is answered, in their order; the last one also answers all that follow.
// Safe to use from several threads.
class Model : public assistant::ChatClient {
public:
    using Answer = std::function<base::Result<>(base::Context& ctx, const sdk::ChatRequest& request,
                                                const sdk::ChatResponseFunc& frame)>;

    void AnswerWith(std::string text, sdk::Metrics cost = {});  // a frame for each word
    void AnswerWithThinking(std::string thinking, std::string text);
    void AnswerWithCall(std::string tool, sdk::ToolCallFunctionArguments arguments = {});
    // Calls without an id get "call_1", "call_2"…
    void AnswerWithCalls(std::vector<sdk::ToolCall> calls, sdk::Metrics cost = {});
    void AnswerWith(Answer how);
    void RefuseWith(int status, std::string error);
    void FailAfter(std::string text, base::Error error);
    void FallSilentAfter(std::string text);  // until the request is cancelled

    // A script of its own for the requests in which a user message holds these words: for one of several
    // agents.
    Model& When(std::string words);

    std::vector<sdk::ChatRequest> Requests() const;
    // The `count`th request of this script, waiting for it.
    sdk::ChatRequest WaitForRequest(std::size_t count = 1) const;

    base::Result<> Chat(base::Context& ctx, const sdk::ChatRequest& request,
                        const sdk::ChatResponseFunc& frame) override;

private:
    Model* scriptFor(const sdk::ChatRequest& request);

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::string words;
    std::list<Model> scripts;
    std::vector<Answer> answers;
    std::size_t next = 0;
    int calls = 0;
    std::vector<sdk::ChatRequest> requests;
};

sdk::ToolCall Call(std::string tool, sdk::ToolCallFunctionArguments arguments = {});

}  // namespace test

#include "testing/model.h"

#include <algorithm>
#include <stdexcept>

#include "sdk/error.h"
#include "testing/server.h"

namespace test {
namespace {

base::Result<> sendWords(std::string_view text, const sdk::ChatResponseFunc& frame) {
    while (!text.empty()) {
        const auto word = text.substr(0, text.find(' ', 1));
        TRY(frame({.Message = {.Role = "assistant", .Content = std::string(word)}}));
        text.remove_prefix(word.size());
    }
    return {};
}

sdk::ChatResponse lastFrame(const sdk::Metrics& cost) {
    return {.Message = {.Role = "assistant"}, .Done = true, .DoneReason = "stop", .Metrics = cost};
}

}  // namespace

sdk::ToolCall Call(std::string tool, sdk::ToolCallFunctionArguments arguments) {
    return {.Function = {.Name = std::move(tool), .Arguments = std::move(arguments)}};
}

void Model::AnswerWith(Answer how) {
    std::lock_guard lock(mutex);
    answers.push_back(std::move(how));
}

void Model::AnswerWith(std::string text, sdk::Metrics cost) {
    AnswerWith([=](base::Context&, const sdk::ChatRequest&, const auto& frame) -> base::Result<> {
        TRY(sendWords(text, frame));
        return frame(lastFrame(cost));
    });
}

void Model::AnswerWithThinking(std::string thinking, std::string text) {
    AnswerWith([=](base::Context&, const sdk::ChatRequest&, const auto& frame) -> base::Result<> {
        TRY(frame({.Message = {.Role = "assistant", .Thinking = thinking}}));
        TRY(sendWords(text, frame));
        return frame(lastFrame({}));
    });
}

void Model::AnswerWithCall(std::string tool, sdk::ToolCallFunctionArguments arguments) {
    AnswerWithCalls({Call(std::move(tool), std::move(arguments))});
}

void Model::AnswerWithCalls(std::vector<sdk::ToolCall> given, sdk::Metrics cost) {
    AnswerWith([=, this](base::Context&, const sdk::ChatRequest&, const auto& frame) -> base::Result<> {
        sdk::ChatResponse asking{.Message = {.Role = "assistant", .ToolCalls = given}};
        for (auto& call : asking.Message.ToolCalls) {
            std::lock_guard lock(mutex);
            if (call.ID.empty()) call.ID = "call_" + std::to_string(++calls);
        }
        TRY(frame(asking));
        return frame(lastFrame(cost));
    });
}

void Model::RefuseWith(int status, std::string error) {
    FailAfter("", base::Error::Of(sdk::StatusError{.StatusCode = status, .ErrorMessage = std::move(error)}));
}

void Model::FailAfter(std::string text, base::Error error) {
    AnswerWith([=](base::Context&, const sdk::ChatRequest&, const auto& frame) -> base::Result<> {
        TRY(sendWords(text, frame));
        return error;
    });
}

void Model::FallSilentAfter(std::string text) {
    AnswerWith([=](base::Context& ctx, const sdk::ChatRequest&, const auto& frame) -> base::Result<> {
        TRY(sendWords(text, frame));
        return ctx.Sleep(base::Context::Clock::duration::max());
    });
}

Model& Model::When(std::string these) {
    std::lock_guard lock(mutex);
    auto& script = scripts.emplace_back();
    script.words = std::move(these);
    return script;
}

std::vector<sdk::ChatRequest> Model::Requests() const {
    std::lock_guard lock(mutex);
    return requests;
}

sdk::ChatRequest Model::WaitForRequest(std::size_t count) const {
    const auto arrived = [&] {
        std::lock_guard lock(mutex);
        return requests.size() >= count;
    };
    if (!Eventually(arrived)) throw std::runtime_error("the model got no request " + std::to_string(count));
    std::lock_guard lock(mutex);
    return requests[count - 1];
}

Model* Model::scriptFor(const sdk::ChatRequest& request) {
    std::lock_guard lock(mutex);
    for (auto& script : scripts)
        for (const auto& message : request.Messages)
            if (message.Role == "user" && message.Content.contains(script.words)) return &script;
    return nullptr;
}

base::Result<> Model::Chat(base::Context& ctx, const sdk::ChatRequest& request,
                           const sdk::ChatResponseFunc& frame) {
    if (auto* script = scriptFor(request)) return script->Chat(ctx, request, frame);
    TRY(ctx.Check());
    std::unique_lock lock(mutex);
    requests.push_back(request);
    if (answers.empty()) return base::Error("no answer was scripted for a request");
    next = std::min(next + 1, answers.size());
    const auto answer = answers[next - 1];
    lock.unlock();
    return answer(ctx, request, frame);
}

}  // namespace test

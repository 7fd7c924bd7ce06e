// The two endpoints through which every model call enters.
#include <fmt/format.h>

#include "config/environment.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/model_ref.h"
#include "orchestrator/live_stats.h"
#include "orchestrator/relay/attempt.h"
#include "orchestrator/relay/chat_relay.h"
#include "orchestrator/relay/generate_relay.h"
#include "orchestrator/relay/tool_schema.h"
#include "orchestrator/server.h"
#include "sdk/chat.h"

namespace orchestrator {
namespace {

constexpr std::int64_t mostTopLogprobs = 20;

bool refuseTopLogprobs(net::ResponseWriter& writer, std::int64_t count) {
    if (count >= 0 && count <= mostTopLogprobs) return false;
    answerError(writer, 400, "top_logprobs must be between 0 and 20");
    return true;
}

// A long conversation takes megabytes, and its answer minutes: the text goes as soon as it has been read.
template <typename T>
std::optional<T> takeBody(net::Request& request, net::ResponseWriter& writer) {
    auto body = readBody<T>(request, writer);
    // `clear` could keep the memory; swapping with an empty string releases it. `request.Body` is
    // empty from here on.
    std::string().swap(request.Body);
    return body;
}

// Begins the request's attempt, and gives what completes it.
onMetrics beginAttempt(Server& server, net::Request& request, inferenceAttempt attempt) {
    // The source is settled before the attempt is stored, because both the completion below and
    // the failure count read it from there.
    if (config::NoAccount()) attempt.source = telemetry::UnreportedSource;
    setAttempt(request, std::move(attempt));
    // Holds references to the server and the request, so it may run only while both live. An
    // attempt left uncompleted is counted as failed by `inferenceOutcomeMiddleware` once the
    // handler returns.
    return [&server, &request](const sdk::Metrics& metrics) {
        auto finished = attemptOf(request);
        server.LiveStats.Record(finished->model, "", finished->source, metrics);
        server.RecordRequestEvent(request, *finished, metrics);
    };
}

}  // namespace

void Server::ChatEndpoint(net::Request& request, net::ResponseWriter& writer) {
    // Taken before the body is read, so that reading counts towards the attempt's time.
    auto started = base::Time::Now();
    auto chat = takeBody<sdk::ChatRequest>(request, writer);
    if (!chat) return;
    for (auto& tool : chat->Tools) repairToolSchema(tool);
    if (refuseTopLogprobs(writer, chat->TopLogprobs)) return;
    auto model = modelName(chat->Model);
    if (!model) return writeModelRefParseError(writer, model.error(), 400, "model is required");
    // From here on the resolved name is used: `practice:cloud` has become `practice`.
    chat->Model = *std::move(model);

    // A chat without messages is answered here as merely loading the model. It returns before an
    // attempt begins, so it reaches neither the cloud nor the statistics.
    if (chat->Messages.empty())
        return answerJson(writer, 200,
                          sdk::ChatResponse{.Model = chat->Model,
                                            .CreatedAt = base::Time::Now(),
                                            .Message = {.Role = "assistant"},
                                            .Done = true,
                                            .DoneReason = "load"});
    // Copies the model's name, so it has to come before `chat` is moved into the relay. A request
    // silent about streaming counts as streaming.
    auto done = beginAttempt(
        *this, request, {.model = chat->Model, .streaming = chat->Stream.value_or(true), .started = started});
    proxyCloudChatViaOpenAI({cloud, Models, habits}, request, writer, done, *std::move(chat));
}

void Server::CompletionEndpoint(net::Request& request, net::ResponseWriter& writer) {
    auto started = base::Time::Now();
    auto generate = takeBody<sdk::GenerateRequest>(request, writer);
    if (!generate || refuseTopLogprobs(writer, generate->TopLogprobs)) return;
    auto model = modelName(generate->Model);
    // Unlike the chat endpoint, this answers 404 to a missing name, and quotes the name as the
    // client wrote it.
    if (!model)
        return writeModelRefParseError(writer, model.error(), 404,
                                       fmt::format("model '{}' not found", generate->Model));
    generate->Model = *std::move(model);

    // A request that asks for nothing is still relayed but begins no attempt: `done` stays empty,
    // and no failure is counted for it.
    onMetrics done;
    if (!asksForNothing(*generate))
        done = beginAttempt(
            *this, request,
            {.model = generate->Model, .streaming = generate->Stream.value_or(true), .started = started});
    proxyCloudGenerateViaOpenAI({cloud, Models, habits}, request, writer, done, *std::move(generate));
}

}  // namespace orchestrator

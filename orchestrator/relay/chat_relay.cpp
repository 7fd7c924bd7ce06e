#include "orchestrator/relay/chat_relay.h"

#include <fmt/format.h>

#include <optional>

#include "base/log.h"
#include "base/text.h"
#include "config/version.h"
#include "humanize/humanize.h"
#include "internal/cloudgate/cloudgate.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/cloud.h"
#include "orchestrator/cloud/proxy.h"
#include "orchestrator/relay/chat_refusal.h"
#include "orchestrator/relay/chat_request.h"
#include "orchestrator/relay/chat_stream.h"
#include "orchestrator/relay/tool_arguments.h"

namespace orchestrator {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t largestAnswer = 32u << 20;

// When the request went out, told by the client on the thread that waits for the answer.
class uploadWatch {
public:
    void Attach(net::ClientRequest& request) {
        request.Connected = [this] {
            connected = Clock::now();
            written.reset();
        };
        request.Written = [this] { written = Clock::now(); };
    }
    std::chrono::milliseconds Took() const {
        if (!connected || !written) return {};
        return std::chrono::round<std::chrono::milliseconds>(*written - *connected);
    }
    bool Sending() const { return connected && !written; }

private:
    std::optional<Clock::time_point> connected, written;
};

sentChat measure(const sdk::ChatRequest& chat) {
    sentChat sent{.model = chat.Model};
    for (auto& message : chat.Messages)
        for (auto& image : message.Images) {
            if (image.Bytes.empty()) continue;
            sent.images++;
            sent.imageBytes += (image.Bytes.size() + 2) / 3 * 4;
        }
    return sent;
}

base::Result<sdk::ChatResponse> chatResponseFromCompletion(const std::string& model,
                                                           inboundCompletion completion, const toolNames& names,
                                                           modelHabits& habits) {
    sdk::ChatResponse frame{
        .Model = model,
        .CreatedAt = base::Time::Now(),
        .Message = {.Role = "assistant"},
        .Done = true,
        .Metrics = {.PromptEvalCount = completion.usage.promptTokens,
                    .EvalCount = completion.usage.completionTokens,
                    .CachedPromptTokens = completion.usage.cachedTokens()},
    };
    if (completion.choices.empty()) return frame;
    auto& choice = completion.choices.front();
    if (!choice.message.reasoningContent.empty()) habits.Note(model, habit::reasoningContent);
    for (auto& call : choice.message.toolCalls) keepExtraContent(habits, model, call);
    frame.Message.Content = std::move(choice.message.content.text);
    frame.Message.Thinking = std::move(choice.message.thinking());
    frame.Message.ToolCalls = TRY(fromOAIToolCalls(std::move(choice.message.toolCalls)));
    for (auto& call : frame.Message.ToolCalls) call.Function.Name = otherName(names.given, call.Function.Name);
    if (choice.finishReason) frame.DoneReason = *choice.finishReason == "length" ? "length" : "stop";
    return frame;
}

void answerSingle(net::Request& request, net::ResponseWriter& writer, const std::string& model,
                  net::Response& answer, const onMetrics& done, const toolNames& names, modelHabits& habits) {
    auto body = net::ReadAll(request.Ctx, answer, largestAnswer);
    if (!body) {
        auto why = body.error().Is(net::ErrSilence) ? base::Error(errCloudSilent) : body.error();
        return answerError(writer, 502, "invalid cloud response: " + why.Text());
    }
    auto completion = json::Read<inboundCompletion>(*body);
    if (!completion) return answerError(writer, 502, "invalid cloud response: " + completion.error().Text());
    auto frame = chatResponseFromCompletion(model, *std::move(completion), names, habits);
    if (!frame) return answerError(writer, 502, frame.error().Text());
    answerJson(writer, 200, *frame);
    if (done) done(frame->Metrics);
}

void answerUnsent(const net::Request& request, net::ResponseWriter& writer, base::Error why,
                  const uploadWatch& upload, const sentChat& sent) {
    if (why.Is(base::ErrDeadline) && !request.Ctx.Cancelled()) why = errCloudNoAnswer;
    if (!upload.Sending() || request.Ctx.Cancelled()) return answerError(writer, 502, why.Text());
    base::log::Warn("the connection to Orvanta dropped while sending a request",
                    {{"model", sent.model},
                     {"body_bytes", sent.bodyBytes},
                     {"images", sent.images},
                     {"image_bytes", sent.imageBytes},
                     {"error", why}});
    auto size = humanize::HumanBytes(static_cast<std::int64_t>(sent.bodyBytes));
    answerError(
        writer, 502,
        fmt::format("The connection to Orvanta dropped while sending the request ({}): {}", size, why.Text()));
}

// The cloud's answer, whatever its status. Null: none came, and the client has been told why.
std::unique_ptr<net::Response> send(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                                    std::string body, sentChat& sent) {
    sent.bodyBytes = body.size();
    net::ClientRequest outgoing{
        .Method = "POST",
        .Url = relay.cloud.apiURL + "/chat/completions",
        .Body = std::move(body),
        .SilenceTimeout = relay.limits.idle,
    };
    copyProxyRequestHeaders(outgoing.Headers, request.Headers);
    outgoing.Headers.Set("Content-Type", "application/json");
    outgoing.Headers.Remove("Accept");
    if (auto version = text::Trim(config::Version()); !version.empty())
        outgoing.Headers.Set("X-KovoWenlo-Client-Version", version);
    if (auto signing = signCloudProxyRequest(request.Ctx, relay.cloud, outgoing); !signing) {
        base::log::Warn("cloud chat signing failed", {{"error", signing.error()}});
        writeCloudUnauthorized(writer);
        return nullptr;
    }

    uploadWatch upload;
    upload.Attach(outgoing);
    auto answer = [&] {
        base::Context sending(request.Ctx, relay.limits.answer);
        return relay.cloud.client.Do(sending, std::move(outgoing));
    }();
    base::log::Debug("cloud chat request", {{"model", sent.model},
                                            {"body_bytes", sent.bodyBytes},
                                            {"images", sent.images},
                                            {"image_bytes", sent.imageBytes},
                                            {"uploaded_in", base::DurationText(upload.Took())}});
    if (answer) return *std::move(answer);
    answerUnsent(request, writer, answer.error(), upload, sent);
    return nullptr;
}

// The cloud's answer with the status 200. Null: there is none, and the client has been told why.
std::unique_ptr<net::Response> ask(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                                   outboundChatRequest body, sentChat& sent) {
    auto text = json::Write(body);
    if (!body.maxTokens) body = {};  // no second try: a long conversation need not take its memory twice
    auto answer = send(relay, request, writer, std::move(text), sent);
    if (!answer || answer->Status == 200) return answer;

    const auto refusal = readRefusal(request.Ctx, *answer);
    if (!body.maxTokens || !refusesMaxTokens(refusal)) {
        writeCloudChatError(relay, writer, refusal, sent);
        return nullptr;
    }
    std::swap(body.maxTokens, body.maxCompletionTokens);
    answer = ask(relay, request, writer, std::move(body), sent);
    if (answer) relay.habits.Note(sent.model, habit::maxCompletionTokens);
    return answer;
}

}  // namespace

void proxyCloudChatViaOpenAI(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                             const onMetrics& done, sdk::ChatRequest chat) {
    if (cloudgate::Status().Blocked)
        return answerError(writer, 403, "Kovo Wenlo cloud is disabled: remote model is unavailable");

    const bool stream = chat.Stream.value_or(true);
    auto sent = measure(chat);
    auto converted = openAIRequestFromChat(stream, std::move(chat), relay.habits);
    const auto answer = ask(relay, request, writer, std::move(converted.body), sent);
    if (!answer) return;
    if (!stream) return answerSingle(request, writer, sent.model, *answer, done, converted.names, relay.habits);
    streamCloudChat(request.Ctx, writer, sent.model, *answer, done, converted.names, relay.habits);
}

}  // namespace orchestrator

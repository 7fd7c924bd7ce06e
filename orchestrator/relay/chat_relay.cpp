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
    void attach(net::ClientRequest& request) {
        request.Connected = [this] {
            connected = Clock::now();
            written.reset();
        };
        request.Written = [this] { written = Clock::now(); };
    }
    std::chrono::milliseconds took() const {
        if (!connected || !written) return {};
        return std::chrono::round<std::chrono::milliseconds>(*written - *connected);
    }
    bool sending() const { return connected && !written; }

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
                                                           inboundCompletion completion,
                                                           const toolNames& names) {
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
    frame.Message.Content = std::move(choice.message.content.text);
    frame.Message.Thinking = std::move(choice.message.thinking());
    frame.Message.ToolCalls = TRY(fromOAIToolCalls(std::move(choice.message.toolCalls)));
    for (auto& call : frame.Message.ToolCalls) call.Function.Name = otherName(names.given, call.Function.Name);
    if (choice.finishReason) frame.DoneReason = *choice.finishReason == "length" ? "length" : "stop";
    return frame;
}

void answerSingle(net::Request& request, net::ResponseWriter& writer, const std::string& model,
                  net::Response& answer, const onMetrics& done, const toolNames& names) {
    auto body = net::ReadAll(request.Ctx, answer, largestAnswer);
    if (!body) {
        auto why = body.error().Is(net::ErrSilence) ? base::Error(errCloudSilent) : body.error();
        return answerError(writer, 502, "invalid cloud response: " + why.Text());
    }
    auto completion = json::Read<inboundCompletion>(*body);
    if (!completion) return answerError(writer, 502, "invalid cloud response: " + completion.error().Text());
    auto frame = chatResponseFromCompletion(model, *std::move(completion), names);
    if (!frame) return answerError(writer, 502, frame.error().Text());
    answerJson(writer, 200, *frame);
    if (done) done(frame->Metrics);
}

}  // namespace

void proxyCloudChatViaOpenAI(net::Request& request, net::ResponseWriter& writer, const onMetrics& done,
                             sdk::ChatRequest chat, const relayLimits& limits) {
    if (cloudgate::Status().Blocked)
        return answerError(writer, 403, "Kovo Wenlo cloud is disabled: remote model is unavailable");

    bool stream = chat.Stream.value_or(true);
    auto sent = measure(chat);
    auto converted = openAIRequestFromChat(stream, std::move(chat));
    net::ClientRequest outgoing{
        .Method = "POST",
        .Url = cloudProxyBaseURL() + "/v1/chat/completions",
        .Body = json::Write(converted.body),
        .SilenceTimeout = limits.idle,
    };
    converted.body = {};  // a long conversation would take its memory twice for as long as the answer lasts
    sent.bodyBytes = outgoing.Body.size();
    copyProxyRequestHeaders(outgoing.Headers, request.Headers);
    outgoing.Headers.Set("Content-Type", "application/json");
    outgoing.Headers.Remove("Accept");
    if (auto version = text::Trim(config::Version()); !version.empty())
        outgoing.Headers.Set("X-KovoWenlo-Client-Version", version);
    if (auto signing = signCloudProxyRequest(request.Ctx, outgoing); !signing) {
        base::log::Warn("cloud chat signing failed", {{"error", signing.error()}});
        return writeCloudUnauthorized(writer);
    }

    uploadWatch upload;
    upload.attach(outgoing);
    auto answer = [&] {
        base::Context sending(request.Ctx, limits.answer);
        return cloudClient().Do(sending, std::move(outgoing));
    }();
    base::log::Debug("cloud chat request", {{"model", sent.model},
                                            {"body_bytes", sent.bodyBytes},
                                            {"images", sent.images},
                                            {"image_bytes", sent.imageBytes},
                                            {"uploaded_in", base::DurationText(upload.took())}});
    if (!answer) {
        auto why = answer.error();
        if (why.Is(base::ErrDeadline) && !request.Ctx.Cancelled()) why = errCloudNoAnswer;
        if (!upload.sending() || request.Ctx.Cancelled()) return answerError(writer, 502, why.Text());
        base::log::Warn("the connection to Orvanta dropped while sending a request",
                        {{"model", sent.model},
                         {"body_bytes", sent.bodyBytes},
                         {"images", sent.images},
                         {"image_bytes", sent.imageBytes},
                         {"error", why}});
        auto size = humanize::HumanBytes(static_cast<std::int64_t>(sent.bodyBytes));
        return answerError(writer, 502,
                           fmt::format("The connection to Orvanta dropped while sending the request ({}): {}",
                                       size, why.Text()));
    }
    if ((*answer)->Status != 200) return writeCloudChatError(request, writer, **answer, sent);
    if (!stream) return answerSingle(request, writer, sent.model, **answer, done, converted.names);
    streamCloudChat(request.Ctx, writer, sent.model, **answer, done, converted.names);
}

}  // namespace orchestrator

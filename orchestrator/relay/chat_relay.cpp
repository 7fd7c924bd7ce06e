#include "orchestrator/relay/chat_relay.h"

#include <fmt/format.h>

#include <optional>

#include "base/log.h"
#include "base/text.h"
#include "config/version.h"
#include "humanize/humanize.h"
#include "internal/cloudgate/cloudgate.h"
#include "net/stale.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/cloud.h"
#include "orchestrator/cloud/proxy.h"
#include "orchestrator/relay/chat_refusal.h"
#include "orchestrator/relay/chat_request.h"
#include "orchestrator/relay/chat_stream.h"
#include "orchestrator/relay/failure.h"
#include "orchestrator/relay/keepsakes.h"
#include "orchestrator/relay/suiting.h"
#include "orchestrator/relay/thought_tags.h"
#include "orchestrator/relay/tool_arguments.h"
#include "sdk/chat_failure.h"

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
    bool Sent() const { return written.has_value(); }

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

base::Result<sdk::ChatResponse> chatResponseFromCompletion(inboundCompletion completion,
                                                           const askedChat& chat) {
    sdk::ChatResponse frame{
        .Model = chat.model,
        .CreatedAt = base::Time::Now(),
        .Message = {.Role = "assistant"},
        .Done = true,
        .Metrics = {.PromptEvalCount = completion.usage.promptTokens,
                    .EvalCount = completion.usage.completionTokens,
                    .CachedPromptTokens = completion.usage.cachedTokens},
    };
    if (!completion.error.message.empty()) return stoppedByProvider(completion.error.message);
    if (completion.choices.empty()) return frame;
    auto& choice = completion.choices.front();
    if (choice.finishReason && isFailure(*choice.finishReason) && choice.message.toolCalls.empty())
        return stoppedByProvider(*choice.finishReason);
    if (const auto key = thinkingKey(choice.message)) chat.habits.Note(chat.model, *key);
    json::Array reasoningDetails;
    addReasoningDetails(reasoningDetails, choice.message.reasoningDetails);
    keepForNextRound(chat.habits, chat.model, choice.message.toolCalls, reasoningDetails);
    thoughtTags tags;
    const auto said = tags.Take(choice.message.text()), rest = tags.Finish();
    if (tags.Found()) chat.habits.Note(chat.model, habit::thoughtTags);
    frame.Message.Content = said.text + rest.text;
    frame.Message.Thinking = choice.message.thinking() + said.thinking + rest.thinking;
    auto calls = fromOAIToolCalls(std::move(choice.message.toolCalls));
    if (!calls && choice.finishReason && doneReason(*choice.finishReason) == "length")
        return calls.error()
            .WithText(fmt::format("the model's call was cut off ({})", tooLongForOneAnswer))
            .WithKind(sdk::ErrAnswerTooLong);
    frame.Message.ToolCalls = TRY(std::move(calls));
    for (auto& call : frame.Message.ToolCalls)
        call.Function.Name = otherName(chat.names.given, call.Function.Name);
    if (choice.finishReason) frame.DoneReason = doneReason(*choice.finishReason);
    return frame;
}

base::Result<sdk::ChatResponse> readWhole(const std::string& body, const askedChat& chat) {
    if (isEventStream(body)) return wholeAnswer(body, chat);
    auto completion = json::Read<inboundCompletion>(body);
    const bool hasAnswer = completion && (!completion->choices.empty() || !completion->error.message.empty());
    if (!hasAnswer)
        if (const auto words = refusalWords(body); !words.empty())
            return stoppedByProvider(words).WithKind(errRefused);
    return chatResponseFromCompletion(TRY(std::move(completion), "invalid cloud response"), chat);
}

void answerSingle(base::Context& ctx, net::ResponseWriter& writer, net::Response& answer,
                  const askedChat& chat) {
    auto body = net::ReadAll(ctx, answer, largestAnswer);
    if (!body)
        return answerFailure(writer, 502,
                             whyBrokenOff(body.error(), chat.cloud).Wrap("invalid cloud response"));
    auto frame = readWhole(*body, chat);
    if (!frame) {
        // After a 502 the agent asks again, for as long as it takes.
        const bool final = frame.error().Is(errFiltered) || frame.error().Is(errRefused) ||
                           frame.error().Is(sdk::ErrAnswerCutOff) || frame.error().Is(sdk::ErrContextLength);
        return answerFailure(writer, final ? 400 : 502, frame.error());
    }
    answerJson(writer, 200, *frame);
    if (chat.done) chat.done(frame->Metrics);
}

void answerUnsent(const net::Request& request, net::ResponseWriter& writer, base::Error why,
                  const uploadWatch& upload, const sentChat& sent, std::string_view cloud) {
    if (why.Is(base::ErrDeadline) && !request.Ctx.Cancelled())
        why = base::Error(net::ErrNetwork,
                          fmt::format("no answer from {} within 15 minutes: connection timed out", cloud));
    if (upload.Sent()) why = why.WithKind(sdk::ErrAnswerCutOff);
    if (!upload.Sending() || request.Ctx.Cancelled()) return answerFailure(writer, 502, why);
    base::log::Warn("the connection to the cloud dropped while sending a request",
                    {{"model", sent.model},
                     {"body_bytes", sent.bodyBytes},
                     {"images", sent.images},
                     {"image_bytes", sent.imageBytes},
                     {"error", why}});
    auto size = humanize::HumanBytes(static_cast<std::int64_t>(sent.bodyBytes));
    answerFailure(
        writer, 502,
        why.Wrap(fmt::format("The connection to {} dropped while sending the request ({})", cloud, size)));
}

net::ClientRequest requestTo(const chatRelay& relay, const std::string& url, const net::Request& request,
                             std::string body) {
    net::ClientRequest outgoing{
        .Method = "POST",
        .Url = url,
        .Body = std::move(body),
        .SilenceTimeout = relay.limits.idle,
    };
    copyProxyRequestHeaders(outgoing.Headers, request.Headers);
    outgoing.Headers.Set("Content-Type", "application/json");
    outgoing.Headers.Remove("Accept");
    if (auto version = text::Trim(config::Version()); !version.empty())
        outgoing.Headers.Set("X-KovoWenlo-Client-Version", version);
    return outgoing;
}

// The cloud's answer, whatever its status. Null: none came, and the client has been told why.
std::unique_ptr<net::Response> send(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                                    const outboundChatRequest& body, sentChat& sent) {
    for (bool again : {true, false}) {
        auto outgoing = requestTo(relay, sent.url, request, json::Write(body));
        sent.bodyBytes = outgoing.Body.size();
        if (auto signing = signCloudProxyRequest(request.Ctx, relay.cloud, outgoing); !signing) {
            base::log::Warn("cloud chat signing failed", {{"error", signing.error()}});
            writeCloudUnauthorized(writer);
            return nullptr;
        }

        uploadWatch upload;
        upload.Attach(outgoing);
        sent.at = Clock::now();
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
        if (again && answer.error().Is(net::ErrStale) && !request.Ctx.Cancelled()) continue;
        answerUnsent(request, writer, answer.error(), upload, sent, relay.cloud.Name());
        break;
    }
    return nullptr;
}

// A short answer that has arrived, for whoever reads it next.
class arrivedAnswer : public net::Response {
public:
    arrivedAnswer(base::Context& ctx, net::Response& answer) {
        Status = answer.Status;
        // Some clouds leave the connection open after the last event.
        while (!text::Trim(Body).ends_with("[DONE]") && Body.size() < largestAnswer) {
            const auto piece = answer.Read(ctx);
            if (!piece) failure = piece.error();
            if (!piece || piece->empty()) break;
            Body += *piece;
        }
    }
    base::Result<std::string_view> Read(base::Context&) override {
        if (!std::exchange(wasRead, true) && !Body.empty()) return Body;
        if (failure) return *failure;
        return std::string_view();
    }

    std::string Body;

private:
    std::optional<base::Error> failure;
    bool wasRead = false;
};

// Told not to think, some models do so all the same: then a few words have no room left.
bool isShortQuestion(const outboundChatRequest& body) {
    const auto limit = body.maxTokens ? body.maxTokens : body.maxCompletionTokens;
    return body.reasoningEffort == noThinking && limit && *limit < roomForThoughts;
}

bool endedInThoughts(const chatRelay& relay, const std::string& body, const sentChat& sent) {
    const onMetrics nobody;
    const auto said = readWhole(body, {sent.model, {}, relay.habits, relay.cloud.Name(), nobody});
    return said && text::Trim(said->Message.Content).empty() && said->Message.ToolCalls.empty() &&
           said->DoneReason == "length";
}

// Most services need the version that we add to a whole address without one, and a few don't know it.
bool isElsewhere(const chatRelay& relay, const cloudRefusal& refusal, const sentChat& sent) {
    const bool isAboutModel = refusal.worded && text::Lower(refusal.why.Text()).contains("model");
    // 405: of those that show a page at any other address.
    return (refusal.status == 404 || refusal.status == 405) && !isAboutModel && !relay.cloud.chatsURL.empty() &&
           sent.url != relay.cloud.chatsURL;
}

// The cloud's answer with the status 200. Null: there is none, and the client has been told why.
std::unique_ptr<net::Response> ask(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                                   outboundChatRequest body, sentChat& sent) {
    suitingTries tries(body, relay.habits);
    const auto& cloud = relay.cloud;
    sent.url = relay.habits.Has(sent.model, habit::addressAsGiven) ? cloud.chatsURL
                                                                   : cloud.apiURL + "/chat/completions";
    for (;;) {
        sent.rested = relay.habits.HasRested(sent.model);
        auto answer = send(relay, request, writer, body, sent);
        if (!answer) return nullptr;
        if (answer->Status == 200) {
            relay.habits.NoteAnswer(sent.model);
            if (isShortQuestion(body)) {
                auto arrived = std::make_unique<arrivedAnswer>(request.Ctx, *answer);
                if (endedInThoughts(relay, arrived->Body, sent) && tries.LeaveOutLimit()) continue;
                answer = std::move(arrived);
            }
            tries.Remember();
            if (sent.url == cloud.chatsURL) relay.habits.Note(sent.model, habit::addressAsGiven);
            return answer;
        }
        const auto refusal = readRefusal(request.Ctx, *answer, sent);
        if (tries.Suit(refusal)) continue;
        if (isElsewhere(relay, refusal, sent)) {
            sent.url = cloud.chatsURL;
            continue;
        }
        writeCloudChatError(relay, writer, refusal, sent);
        return nullptr;
    }
}

}  // namespace

void proxyCloudChatViaOpenAI(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                             const onMetrics& done, sdk::ChatRequest chat) {
    if (cloudgate::Status().Blocked)
        return answerError(writer, 403, "Kovo Wenlo cloud is disabled: remote model is unavailable");
    if (!relay.cloud.Fault.empty()) return answerError(writer, 403, relay.cloud.Fault);

    const bool stream = chat.Stream.value_or(true);
    auto sent = measure(chat);
    auto converted = openAIRequestFromChat(stream, std::move(chat), relay.habits);
    if (relay.cloud.own) suitOtherProviders(converted.body);
    const auto answer = ask(relay, request, writer, std::move(converted.body), sent);
    if (!answer) return;
    const askedChat asked{sent.model, converted.names, relay.habits, relay.cloud.Name(), done, sent.at};
    (stream ? streamCloudChat : answerSingle)(request.Ctx, writer, *answer, asked);
}

}  // namespace orchestrator

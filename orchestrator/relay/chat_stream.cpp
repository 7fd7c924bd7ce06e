#include "orchestrator/relay/chat_stream.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "net/event_stream.h"
#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/failure.h"
#include "orchestrator/relay/keepsakes.h"
#include "orchestrator/relay/text_event.h"
#include "orchestrator/relay/thought_tags.h"
#include "orchestrator/relay/tool_arguments.h"
#include "sdk/chat.h"
#include "sdk/chat_failure.h"

namespace orchestrator {
namespace {

using Clock = base::Context::Clock;

constexpr std::size_t longestEvent = 8u << 20;
constexpr std::size_t longestPage = 64u << 10;  // in place of an answer; its head may be long
constexpr json::WriteOptions frameOptions{.EscapeHtml = true};
constexpr std::string_view frameEnd = "},\"done\":false}\n";

// One answer: events go in, lines for the client gather in `Out`.
class chatConversion {
public:
    explicit chatConversion(const askedChat& chat)
        : model(chat.model), names(chat.names), habits(chat.habits), sentAt(chat.sentAt) {
        frameStart = R"({"model":)";
        json::Append(frameStart, model, frameOptions);
        frameStart += R"(,"created_at":")";
        timeAt = frameStart.size();
    }

    std::string Out;

    void Take(std::string_view piece) {
        beginFrame();
        if (!begun && !text::Trim(piece).empty()) {
            begun = true;
            isDocument = text::Trim(piece).starts_with('{');
        }
        if (isDocument || (!hasEvents && document.size() < longestPage)) document += piece;
        if (isDocument ? document.size() > longestEvent
                       : !events.Take(piece, [&](const net::Event& event) { return take(event); }))
            stop(base::Error(fmt::format("an event is longer than {} bytes", longestEvent)));
        if (!firstWordAt && (!Out.empty() || !calls.empty())) firstWordAt = Clock::now();
    }
    // The cloud sends nothing more, for whatever reason.
    void Finish(std::optional<base::Error> why) {
        beginFrame();
        if (!ended && isDocument) {
            take(document);
            if (finishReason.empty() && !chunk.choices.empty()) finishReason = "stop";
        } else if (!ended) {
            events.Finish([&](const net::Event& event) { return take(event); });
        }
        // With its finish reason an answer is complete, however its connection ends.
        if (!ended && finishReason.empty()) {
            const auto words = hasEvents ? "" : refusalWords(document);
            if (!words.empty())
                stop(stoppedByProvider(words).WithKind(errRefused));
            else
                stop(why.value_or(base::Error(net::ErrNetwork, "unexpected EOF")));
        }
        ended = true;
    }
    bool Ended() const { return ended; }

    // The last lines. None: the answer failed, and they say so.
    std::optional<sdk::Metrics> Close();
    const base::Error& Why() const { return *failure; }  // only after that

private:
    bool take(const net::Event& event) {
        hasEvents = true;
        if (event.Name.empty()) return take(event.Data);
        stop(stoppedByProvider(refusalWords(event.Data)));
        return false;
    }
    bool take(std::string_view event);
    oaiToolCall& callOf(const oaiToolCall& delta);
    void takeToolCall(oaiToolCall& delta);
    void learnShape(std::string_view event);
    void appendText(const thoughtTags::parts& said);
    void appendDelta(std::string_view text, std::string_view thinking);
    std::nullopt_t fail(base::Error why) {
        appendLine(newFrame());
        appendLine(chatFailure(why));
        failure = std::move(why);
        return std::nullopt;
    }
    void stop(base::Error why) {
        ended = true;
        failure = std::move(why);
    }

    // Everything up to a frame's text; the same for all that arrived together.
    void beginFrame() {
        frameStart.resize(timeAt);
        base::Time::Now().AppendTo(frameStart);
        frameStart += R"(","message":{"role":"assistant","content":)";
    }
    sdk::ChatResponse newFrame() const {
        return {.Model = model, .CreatedAt = base::Time::Now(), .Message = {.Role = "assistant"}};
    }
    template <typename Line>
    void appendLine(const Line& line) {
        json::Append(Out, line, frameOptions);
        Out += '\n';
    }

    const std::string& model;
    const toolNames& names;
    modelHabits& habits;
    const Clock::time_point sentAt;
    std::optional<Clock::time_point> firstWordAt;

    net::EventStream events{longestEvent, net::EventStream::Ends::WithEachLine};
    // Some gateways answer in one piece although a stream was asked for.
    bool begun = false, isDocument = false;
    std::string document;
    bool hasEvents = false;  // else it may be a page or a record that says why there are none

    thoughtTags tags;
    textEventShape shape;
    inboundChunk chunk;  // used again for each event, with its memory
    std::string frameStart;
    std::size_t timeAt;  // in frameStart; what comes before it stays the same

    std::vector<oaiToolCall> calls;  // as far as they have arrived
    json::Array reasoningDetails;
    std::optional<habit> thoughtUnder;
    std::string finishReason;
    std::optional<oaiUsage> usage;
    bool counted = false;
    bool ended = false;
    std::optional<base::Error> failure;
};

// False when the answer has ended.
bool chatConversion::take(std::string_view event) {
    if (auto word = tags.Over() ? shape.Match(event) : std::nullopt) {
        Out.append(frameStart).append("\"").append(*word).append("\"").append(frameEnd);
        return true;
    }
    if (event == "[DONE]") {
        ended = true;
        return false;
    }
    chunk.choices.clear();
    chunk.usage.reset();
    chunk.error.message.clear();
    if (auto read = json::ReadInto(event, chunk); !read) {
        base::log::Debug("skipping undecodable cloud chat chunk", {{"error", read.error()}});
        chunk.choices.clear();
        return true;
    }
    if (!chunk.error.message.empty()) {
        stop(stoppedByProvider(chunk.error.message));
        return false;
    }
    if (chunk.usage) {
        usage = chunk.usage;
        counted = counted || usage->totalTokens > 0 || usage->promptTokens > 0;
    }
    learnShape(event);
    for (auto& choice : chunk.choices) {
        if (!choice.finishReason.empty()) {
            finishReason = doneReason(choice.finishReason);
            if (isFailure(choice.finishReason)) failure = stoppedByProvider(choice.finishReason);
        }
        auto& said = isDocument ? choice.message : choice.delta;
        for (auto& call : said.toolCalls) takeToolCall(call);
        if (const auto key = thinkingKey(said)) thoughtUnder = key;
        addReasoningDetails(reasoningDetails, said.reasoningDetails);
        auto parts = tags.Take(said.text());
        parts.thinking.insert(0, said.thinking());
        appendText(parts);
    }
    return true;
}

void chatConversion::learnShape(std::string_view event) {
    if (chunk.usage || chunk.choices.size() != 1) return;
    auto& choice = chunk.choices.front();
    const auto* details = choice.delta.reasoningDetails.if_array();
    if (choice.finishReason.empty() && choice.delta.toolCalls.empty() && choice.delta.thinking().empty() &&
        (!details || details->empty()) && !choice.delta.content.text.empty())
        shape.Learn(event, choice.delta.content.text);
}

bool isWhole(std::string_view arguments) { return arguments.ends_with('}') && json::Parse(arguments); }

// Whether the piece is the first of a call that follows `latest`.
bool begins(const oaiToolCall& piece, const oaiToolCall& latest) {
    const auto &name = piece.function.name, &known = latest.function.name;
    if (name.empty() || known.empty()) return false;
    return !piece.id.empty() || isWhole(latest.function.arguments) || (!piece.index && name != known);
}

// Some providers give all calls the same index, or none: their ids tell them apart, and some leave out those
// too.
oaiToolCall& chatConversion::callOf(const oaiToolCall& delta) {
    oaiToolCall* latest = nullptr;
    for (auto& call : calls) {
        if (delta.index && call.index != delta.index) continue;
        if (!delta.id.empty() && call.id == delta.id) return call;
        latest = &call;
    }
    if (latest && !begins(delta, *latest)) return *latest;
    return calls.emplace_back(oaiToolCall{.index = delta.index});
}

void chatConversion::takeToolCall(oaiToolCall& delta) {
    auto& call = callOf(delta);
    if (!delta.id.empty()) call.id = std::move(delta.id);
    if (!delta.function.name.empty()) call.function.name = std::move(delta.function.name);
    if (delta.hasExtraContent()) call.extraContent = std::move(delta.extraContent);
    call.function.arguments += delta.function.arguments;
}

void chatConversion::appendText(const thoughtTags::parts& said) {
    if (!said.text.empty() || !said.thinking.empty()) appendDelta(said.text, said.thinking);
}

// What json::Write gives for such an sdk::ChatResponse, at a fraction of the cost: there is one for every word.
void chatConversion::appendDelta(std::string_view text, std::string_view thinking) {
    json::Writer frame(Out, frameOptions);
    Out += frameStart;
    frame.Write(text);
    if (!thinking.empty()) {
        Out += R"(,"thinking":)";
        frame.Write(thinking);
    }
    Out += frameEnd;
}

std::optional<sdk::Metrics> chatConversion::Close() {
    appendText(tags.Finish());
    if (tags.Found()) habits.Note(model, habit::thoughtTags);
    if (failure) base::log::Warn("cloud chat stream ended early", {{"error", *failure}});
    if (failure && failure->Is(errRefused)) return fail(*failure);
    if (thoughtUnder) habits.Note(model, *thoughtUnder);
    keepForNextRound(habits, model, calls, reasoningDetails);
    bool cutOff = failure || finishReason == "length";

    auto last = newFrame();
    std::vector<std::string> truncated, invalid;
    for (auto& call : calls) {
        const auto& text = call.function.arguments;
        const bool mayBeDue = cutOff && text::Trim(text).empty();  // none would do for some tools
        auto arguments = mayBeDue ? decltype(unmarshalToolArguments(text))(errArgumentsEndEarly)
                                  : unmarshalToolArguments(text);
        auto& name = otherName(names.given, call.function.name);
        if (arguments) {
            last.Message.ToolCalls.push_back(
                {.ID = call.id, .Function = {.Name = name, .Arguments = *std::move(arguments)}});
            continue;
        }
        bool early = cutOff || arguments.error().Is(errArgumentsEndEarly);
        base::log::Warn(early ? "cloud tool call arrived truncated"
                              : "cloud tool call arrived with arguments that are not JSON",
                        {{"tool", call.function.name}, {"bytes", text.size()}, {"error", arguments.error()}});
        (early ? truncated : invalid).push_back(name);
    }

    std::string error;
    const bool tooLong = !truncated.empty() && finishReason == "length";
    if (!truncated.empty())
        error = fmt::format("the model's {} call was cut off mid-response ({})", text::Join(truncated, ", "),
                            tooLong ? tooLongForOneAnswer : "the upstream stream ended early");
    else if (!invalid.empty())
        error = fmt::format("the model's {} call arrived with arguments that are not valid JSON",
                            text::Join(invalid, ", "));
    else if (failure && last.Message.ToolCalls.empty())
        error = "the model's response was cut off before it completed";
    if (!error.empty()) {
        auto why = failure ? failure->WithText(error + ": " + failure->Text()) : base::Error(error);
        if (!truncated.empty()) why = why.WithKind(sdk::ErrCallCutOff);
        if (tooLong) why = why.WithKind(sdk::ErrAnswerTooLong);
        return fail(why.WithKind(sdk::ErrAnswerCutOff));
    }

    last.Done = true;
    last.DoneReason = finishReason.empty() ? "stop" : finishReason;
    if (counted)
        last.Metrics = {.PromptEvalCount = usage->promptTokens,
                        .EvalCount = usage->completionTokens,
                        .CachedPromptTokens = usage->cachedTokens};
    if (sentAt != Clock::time_point() && firstWordAt) {
        const auto now = Clock::now();
        last.Metrics.TotalDuration = now - sentAt;
        last.Metrics.PromptEvalDuration = *firstWordAt - sentAt;
        last.Metrics.EvalDuration = now - *firstWordAt;
    }
    appendLine(last);
    return last.Metrics;
}

// An answer that was read to its end leaves its connection for the next chat. The end follows the last event
// at once; a cloud that keeps the client waiting for it loses the connection.
void readToEnd(base::Context& parent, net::Response& answer) {
    base::Context ctx(parent, std::chrono::milliseconds(20));
    for (auto rest = answer.Read(ctx); rest && !rest->empty();) rest = answer.Read(ctx);
}

}  // namespace

base::Error whyBrokenOff(base::Error why, std::string_view cloud) {
    if (!why.Is(net::ErrSilence)) return why;
    return why.WithText(fmt::format("nothing from {} for 10 minutes: connection timed out", cloud));
}

void streamCloudChat(base::Context& ctx, net::ResponseWriter& writer, net::Response& answer,
                     const askedChat& chat) {
    writer.Headers().Set("Content-Type", "application/x-ndjson");
    chatConversion converting(chat);
    auto send = [&]() -> base::Result<> {
        if (converting.Out.empty()) return {};
        writer.Write(converting.Out);
        converting.Out.clear();
        return writer.Flush();
    };
    while (!converting.Ended()) {
        auto piece = answer.Read(ctx);
        if (ctx.Cancelled()) return;
        if (!piece)
            converting.Finish(whyBrokenOff(piece.error(), chat.cloud));
        else if (piece->empty())
            converting.Finish(std::nullopt);
        else
            converting.Take(*piece);
        if (!send()) return;
    }
    auto metrics = converting.Close();
    (void)send();  // the answer was complete; whether its last line still found a reader changes nothing
    if (!metrics) return;
    if (chat.done) chat.done(*metrics);
    readToEnd(ctx, answer);
}

base::Result<sdk::ChatResponse> wholeAnswer(std::string_view events, const askedChat& chat) {
    chatConversion converting(chat);
    converting.Take(events);
    if (!converting.Ended()) converting.Finish(std::nullopt);
    if (!converting.Close()) return converting.Why();
    sdk::ChatResponse frame;
    std::string content, thinking;
    for (const auto line : text::Split(text::Trim(converting.Out), "\n")) {
        frame = TRY(json::Read<sdk::ChatResponse>(line));
        content += frame.Message.Content;
        thinking += frame.Message.Thinking;
    }
    frame.Message.Content = std::move(content);
    frame.Message.Thinking = std::move(thinking);
    return frame;
}

}  // namespace orchestrator

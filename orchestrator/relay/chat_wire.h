// The cloud's side of a chat: what is sent to its chat completions, and what comes back.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/json/json.h"
#include "sdk/tool.h"

namespace orchestrator {

// A text, or an image as a "data:" address.
struct contentPart {
    enum class kind { text, image };
    kind is = kind::text;
    std::string value;
    bool unseen = false;  // an image that is left out: words are sent in its place
};
inline constexpr std::string_view unseenPicture = "[A picture, which you can't see]";
void WriteJson(json::Writer& out, const contentPart& part);

struct oaiFunction {
    std::string name;
    std::string arguments;  // one JSON text; in a stream, a piece of it
};
constexpr auto JsonFields(const oaiFunction&) {
    return json::Fields{
        json::Field("name", &oaiFunction::name),
        json::Field("arguments", &oaiFunction::arguments),
    };
}
bool ReadJson(json::Reader& in, oaiFunction& out);  // some providers send the arguments as an object

struct oaiToolCall {
    std::string id;
    std::optional<std::int64_t> index;  // in a stream: which call this continues
    std::string type;
    oaiFunction function;
    json::Raw extraContent;  // the provider's own, which it wants to see again

    bool hasExtraContent() const { return !extraContent.Text.empty() && extraContent.Text != "null"; }
};
constexpr auto JsonFields(const oaiToolCall&) {
    return json::Fields{
        json::Field("id", &oaiToolCall::id),
        json::Field("index", &oaiToolCall::index, json::WhenSet),
        json::Field("type", &oaiToolCall::type),
        json::Field("function", &oaiToolCall::function),
        json::Field("extra_content", &oaiToolCall::extraContent, json::WhenSet),
    };
}

// Where a message only calls tools.
struct noText {};
inline void WriteJson(json::Writer& out, const noText&) { out.Null(); }

struct oaiMessage {
    std::string role;
    std::variant<std::string, std::vector<contentPart>, noText> content;
    std::string thinking;
    std::string_view thinkingKey;  // under which it goes back; empty: it doesn't
    json::Raw reasoningDetails;    // as the provider sent them
    std::vector<oaiToolCall> toolCalls;
    std::string name;
    std::string toolCallID;
};
void WriteJson(json::Writer& out, const oaiMessage& message);

struct oaiStreamOptions {
    bool includeUsage = true;
};
constexpr auto JsonFields(const oaiStreamOptions&) {
    return json::Fields{json::Field("include_usage", &oaiStreamOptions::includeUsage)};
}

struct oaiJsonSchema {
    std::string name;
    json::Raw schema;
};
constexpr auto JsonFields(const oaiJsonSchema&) {
    return json::Fields{
        json::Field("name", &oaiJsonSchema::name, json::WhenSet),
        json::Field("schema", &oaiJsonSchema::schema),
    };
}

struct oaiResponseFormat {
    std::string type;
    std::optional<oaiJsonSchema> jsonSchema;
};
constexpr auto JsonFields(const oaiResponseFormat&) {
    return json::Fields{
        json::Field("type", &oaiResponseFormat::type),
        json::Field("json_schema", &oaiResponseFormat::jsonSchema, json::WhenSet),
    };
}

inline constexpr std::string_view noThinking = "none";  // as a reasoning effort
inline constexpr std::int64_t roomForThoughts = 1000;   // tokens of an answer: fewer would all go into them

struct outboundChatRequest {
    std::string model;
    std::vector<oaiMessage> messages;
    bool stream = false;
    std::optional<oaiStreamOptions> streamOptions;
    std::optional<std::int64_t> maxTokens;
    std::optional<std::int64_t> maxCompletionTokens;  // in its place, for some models
    std::optional<std::int64_t> seed;
    json::Value stop;
    std::optional<double> temperature;
    std::optional<double> topP;
    std::optional<oaiResponseFormat> responseFormat;
    sdk::Tools tools;
    std::optional<std::string> reasoningEffort;
};
constexpr auto JsonFields(const outboundChatRequest&) {
    return json::Fields{
        json::Field("model", &outboundChatRequest::model),
        json::Field("messages", &outboundChatRequest::messages),
        json::Field("stream", &outboundChatRequest::stream, json::WhenSet),
        json::Field("stream_options", &outboundChatRequest::streamOptions, json::WhenSet),
        json::Field("max_tokens", &outboundChatRequest::maxTokens, json::WhenSet),
        json::Field("max_completion_tokens", &outboundChatRequest::maxCompletionTokens, json::WhenSet),
        json::Field("seed", &outboundChatRequest::seed, json::WhenSet),
        json::Field("stop", &outboundChatRequest::stop, json::WhenSet),
        json::Field("temperature", &outboundChatRequest::temperature, json::WhenSet),
        json::Field("top_p", &outboundChatRequest::topP, json::WhenSet),
        json::Field("response_format", &outboundChatRequest::responseFormat, json::WhenSet),
        json::Field("tools", &outboundChatRequest::tools, json::WhenSet),
        json::Field("reasoning_effort", &outboundChatRequest::reasoningEffort, json::WhenSet),
    };
}

// A message's content: a text, or a list of parts. Parts that are neither text nor thinking are read over.
struct inboundContent {
    std::string text;
    std::string thinking;
};
bool ReadJson(json::Reader& in, inboundContent& out);

// A whole message, or a piece of one.
struct inboundDelta {
    std::string role;
    inboundContent content;
    std::string refusal;  // the model's words too, where it won't answer
    std::string reasoning;
    std::string reasoningContent;
    json::Value reasoningDetails;
    std::vector<oaiToolCall> toolCalls;

    std::string& text() { return content.text.empty() ? refusal : content.text; }
    std::string& thinking() {
        if (!reasoning.empty()) return reasoning;
        return reasoningContent.empty() ? content.thinking : reasoningContent;
    }
};
constexpr auto JsonFields(const inboundDelta&) {
    return json::Fields{
        json::Field("content", &inboundDelta::content),
        json::Field("role", &inboundDelta::role),
        json::Field("refusal", &inboundDelta::refusal),
        json::Field("reasoning", &inboundDelta::reasoning),
        json::Field("reasoning_content", &inboundDelta::reasoningContent),
        json::Field("reasoning_details", &inboundDelta::reasoningDetails),
        json::Field("tool_calls", &inboundDelta::toolCalls),
    };
}

struct oaiUsage {
    std::int64_t promptTokens = 0;
    std::int64_t completionTokens = 0;
    std::int64_t totalTokens = 0;
    std::int64_t cachedTokens = 0;
};
// Gateways that count by themselves send fractions, or an empty list for a record: no reason to lose the words
// beside it.
bool ReadJson(json::Reader& in, oaiUsage& out);

// How a provider's "finish_reason" is told to the client: "length" or "stop".
std::string_view doneReason(std::string_view finishReason);
// The answer has failed, though its stream ends as any other.
bool isFailure(std::string_view finishReason);

struct inboundChoice {
    std::int64_t index = 0;
    inboundDelta message;
    std::optional<std::string> finishReason;
};
constexpr auto JsonFields(const inboundChoice&) {
    return json::Fields{
        json::Field("index", &inboundChoice::index),
        json::Field("message", &inboundChoice::message),
        json::Field("finish_reason", &inboundChoice::finishReason),
    };
}

// What a provider says went wrong, wherever its record has the words: {"error":{"message":…}}, {"error":…},
// {"message":…}, {"detail":[{"msg":…}]}. Empty when it has none.
std::string errorWords(const json::Value& told);
// What a gateway's page says, shortened; any other text as it is.
std::string pageWords(std::string_view body);
// Whether a body is a stream of events, if only the beginning of one.
bool isEventStream(std::string_view body);
// What a body says in place of an answer: a provider's record, or a gateway's page. Empty: it
// is an answer, or a record that broke off.
std::string refusalWords(std::string_view body);

struct oaiError {
    std::string message;
};
// The provider won't let the answer through, and would not the next time either.
inline constexpr base::ErrorKind errFiltered{"the answer was filtered"};
// It sent words in place of an answer, with the status 200. The same question would get the same words.
inline constexpr base::ErrorKind errRefused{"there is no answer"};
base::Error stoppedByProvider(std::string_view why);
bool ReadJson(json::Reader& in, oaiError& out);

// The single answer to a call that is not streamed.
struct inboundCompletion {
    std::vector<inboundChoice> choices;
    oaiUsage usage;
    oaiError error;  // some send it with the status 200
};
constexpr auto JsonFields(const inboundCompletion&) {
    return json::Fields{
        json::Field("choices", &inboundCompletion::choices),
        json::Field("usage", &inboundCompletion::usage),
        json::Field("error", &inboundCompletion::error),
    };
}

struct inboundChunkChoice {
    std::int64_t index = 0;
    inboundDelta delta;
    inboundDelta message;  // of a whole answer; in a stream, some repeat here all that was said so far
    std::string finishReason;
};
constexpr auto JsonFields(const inboundChunkChoice&) {
    return json::Fields{
        json::Field("index", &inboundChunkChoice::index),
        json::Field("delta", &inboundChunkChoice::delta),
        json::Field("message", &inboundChunkChoice::message),
        json::Field("finish_reason", &inboundChunkChoice::finishReason),
    };
}

// One event of a streamed answer.
struct inboundChunk {
    std::vector<inboundChunkChoice> choices;
    std::optional<oaiUsage> usage;
    oaiError error;
};
constexpr auto JsonFields(const inboundChunk&) {
    return json::Fields{
        json::Field("choices", &inboundChunk::choices),
        json::Field("usage", &inboundChunk::usage),
        json::Field("error", &inboundChunk::error),
    };
}

}  // namespace orchestrator

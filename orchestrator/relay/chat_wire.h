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
};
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

struct oaiToolCall {
    std::string id;
    std::int64_t index = 0;  // in a stream: which call this continues
    std::string type;
    oaiFunction function;
    json::Raw extraContent;  // the provider's own, which it wants to see again

    bool hasExtraContent() const { return !extraContent.Text.empty() && extraContent.Text != "null"; }
};
constexpr auto JsonFields(const oaiToolCall&) {
    return json::Fields{
        json::Field("id", &oaiToolCall::id),
        json::Field("index", &oaiToolCall::index),
        json::Field("type", &oaiToolCall::type),
        json::Field("function", &oaiToolCall::function),
        json::Field("extra_content", &oaiToolCall::extraContent, json::WhenSet),
    };
}

struct oaiMessage {
    std::string role;
    std::variant<std::string, std::vector<contentPart>> content;
    std::string reasoning;
    std::string reasoningContent;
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
    json::Raw schema;
};
constexpr auto JsonFields(const oaiJsonSchema&) {
    return json::Fields{json::Field("schema", &oaiJsonSchema::schema)};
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
    std::string reasoning;
    std::string reasoningContent;
    std::vector<oaiToolCall> toolCalls;

    std::string& thinking() {
        if (!reasoning.empty()) return reasoning;
        return reasoningContent.empty() ? content.thinking : reasoningContent;
    }
};
constexpr auto JsonFields(const inboundDelta&) {
    return json::Fields{
        json::Field("content", &inboundDelta::content),
        json::Field("role", &inboundDelta::role),
        json::Field("reasoning", &inboundDelta::reasoning),
        json::Field("reasoning_content", &inboundDelta::reasoningContent),
        json::Field("tool_calls", &inboundDelta::toolCalls),
    };
}

struct oaiPromptTokensDetails {
    std::int64_t cachedTokens = 0;
};
constexpr auto JsonFields(const oaiPromptTokensDetails&) {
    return json::Fields{json::Field("cached_tokens", &oaiPromptTokensDetails::cachedTokens)};
}

struct oaiUsage {
    std::int64_t promptTokens = 0;
    std::int64_t completionTokens = 0;
    std::int64_t totalTokens = 0;
    std::optional<oaiPromptTokensDetails> promptTokensDetails;

    std::int64_t cachedTokens() const { return promptTokensDetails ? promptTokensDetails->cachedTokens : 0; }
};
constexpr auto JsonFields(const oaiUsage&) {
    return json::Fields{
        json::Field("prompt_tokens", &oaiUsage::promptTokens),
        json::Field("completion_tokens", &oaiUsage::completionTokens),
        json::Field("total_tokens", &oaiUsage::totalTokens),
        json::Field("prompt_tokens_details", &oaiUsage::promptTokensDetails),
    };
}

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

// The single answer to a call that is not streamed.
struct inboundCompletion {
    std::vector<inboundChoice> choices;
    oaiUsage usage;
};
constexpr auto JsonFields(const inboundCompletion&) {
    return json::Fields{
        json::Field("choices", &inboundCompletion::choices),
        json::Field("usage", &inboundCompletion::usage),
    };
}

struct inboundChunkChoice {
    std::int64_t index = 0;
    inboundDelta delta;
    std::string finishReason;
};
constexpr auto JsonFields(const inboundChunkChoice&) {
    return json::Fields{
        json::Field("index", &inboundChunkChoice::index),
        json::Field("delta", &inboundChunkChoice::delta),
        json::Field("finish_reason", &inboundChunkChoice::finishReason),
    };
}

struct oaiError {
    std::string message;
};
constexpr auto JsonFields(const oaiError&) { return json::Fields{json::Field("message", &oaiError::message)}; }

// One event of a streamed answer.
struct inboundChunk {
    std::vector<inboundChunkChoice> choices;
    std::optional<oaiUsage> usage;
    std::optional<oaiError> error;
};
constexpr auto JsonFields(const inboundChunk&) {
    return json::Fields{
        json::Field("choices", &inboundChunk::choices),
        json::Field("usage", &inboundChunk::usage),
        json::Field("error", &inboundChunk::error),
    };
}

// The body of a refusal.
struct oaiErrorResponse {
    oaiError error;
};
constexpr auto JsonFields(const oaiErrorResponse&) {
    return json::Fields{json::Field("error", &oaiErrorResponse::error)};
}

}  // namespace orchestrator

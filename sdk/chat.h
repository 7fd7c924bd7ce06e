// Chat and generate calls: what is asked, and the frames that answer.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "base/time.h"
#include "sdk/message.h"
#include "sdk/metrics.h"
#include "sdk/think.h"
#include "sdk/tool.h"

namespace sdk {

// Describes the bodies of the chat and generate calls and the frames that answer them, with their
// JSON keys. Client::Chat and Client::Generate write a request as one document and read each line
// of the answer into a new response, which goes to the caller's function. A frame therefore holds
// only what its own line said, and whoever wants the whole answer has to gather it from frame to
// frame. Optional members keep a value that was not given apart from false or empty.
struct ChatRequest {
    std::string Model{};
    std::vector<Message> Messages{};
    std::optional<bool> Stream{};  // absent: yes
    json::Raw Format{};            // "json" in quotes, or a JSON schema
    // The type is qualified because the member takes its name: inside the struct, plain Tools
    // means the member. Message, DebugInfo and Metrics in the responses are written this way for
    // the same reason.
    sdk::Tools Tools{};
    std::optional<json::Object> Options{};  // by the names of sdk::Options
    ThinkValue Think{};
    // Optional, unlike the plain bool of Logprobs, so that an explicit false can be told from no
    // choice at all. The same goes for Shift.
    std::optional<bool> Truncate{};
    std::optional<bool> Shift{};
    bool DebugRenderOnly = false;
    bool Logprobs = false;
    std::int64_t TopLogprobs = 0;

    // Gives the text of the tools alone; the model and the messages are not in it.
    std::string String() const { return sdk::String(Tools); }
};
constexpr auto JsonFields(const ChatRequest&) {
    return json::Fields{
        json::Field("model", &ChatRequest::Model),
        json::Field("messages", &ChatRequest::Messages, json::NullWhenEmpty),
        json::Field("stream", &ChatRequest::Stream, json::WhenSet),
        json::Field("format", &ChatRequest::Format, json::WhenSet),
        json::Field("tools", &ChatRequest::Tools, json::WhenSet),
        json::Field("options", &ChatRequest::Options),
        json::Field("think", &ChatRequest::Think, json::WhenSet),
        json::Field("truncate", &ChatRequest::Truncate, json::WhenSet),
        json::Field("shift", &ChatRequest::Shift, json::WhenSet),
        json::Field("_debug_render_only", &ChatRequest::DebugRenderOnly, json::WhenSet),
        json::Field("logprobs", &ChatRequest::Logprobs, json::WhenSet),
        json::Field("top_logprobs", &ChatRequest::TopLogprobs, json::WhenSet),
    };
}

struct DebugInfo {
    std::string RenderedTemplate{};
    std::int64_t ImageCount = 0;
};
constexpr auto JsonFields(const DebugInfo&) {
    return json::Fields{
        json::Field("rendered_template", &DebugInfo::RenderedTemplate),
        json::Field("image_count", &DebugInfo::ImageCount, json::WhenSet),
    };
}

// Kept apart from Logprob so that an alternative has no list of alternatives itself: the nesting
// ends after one level.
struct TokenLogprob {
    std::string Token{};
    double Logprob = 0;
    std::vector<std::int64_t> Bytes{};
};
constexpr auto JsonFields(const TokenLogprob&) {
    return json::Fields{
        json::Field("token", &TokenLogprob::Token),
        json::Field("logprob", &TokenLogprob::Logprob),
        json::Field("bytes", &TokenLogprob::Bytes, json::WhenSet),
    };
}

// A token of the answer, with those that the model might have chosen instead.
struct Logprob {
    TokenLogprob Chosen{};
    std::vector<TokenLogprob> TopLogprobs{};
};
constexpr auto JsonFields(const Logprob&) {
    // Embed is given no key, so the members of Chosen stand beside the list in one object:
    // {"token": "a", "logprob": -0.5, "top_logprobs": […]}.
    return json::Fields{
        json::Embed(&Logprob::Chosen),
        json::Field("top_logprobs", &Logprob::TopLogprobs, json::WhenSet),
    };
}

// One frame of a chat's answer; the last one is Done and carries the metrics.
struct ChatResponse {
    std::string Model{};
    std::string RemoteModel{};
    std::string RemoteHost{};
    base::Time CreatedAt{};
    sdk::Message Message{};
    // Starts as false, so a line without the key "done" does not pass for the last one. The
    // reading of the stream does not depend on it: client.cpp goes on until the response itself
    // ends.
    bool Done = false;
    std::string DoneReason{};
    // Present or absent as a whole, so an empty template can be told from no debug information.
    std::optional<sdk::DebugInfo> DebugInfo{};
    std::vector<Logprob> Logprobs{};
    sdk::Metrics Metrics{};
};
constexpr auto JsonFields(const ChatResponse&) {
    return json::Fields{
        json::Field("model", &ChatResponse::Model),
        json::Field("remote_model", &ChatResponse::RemoteModel, json::WhenSet),
        json::Field("remote_host", &ChatResponse::RemoteHost, json::WhenSet),
        json::Field("created_at", &ChatResponse::CreatedAt),
        json::Field("message", &ChatResponse::Message),
        json::Field("done", &ChatResponse::Done),
        json::Field("done_reason", &ChatResponse::DoneReason, json::WhenSet),
        json::Field("_debug_info", &ChatResponse::DebugInfo, json::WhenSet),
        json::Field("logprobs", &ChatResponse::Logprobs, json::WhenSet),
        json::Embed(&ChatResponse::Metrics),
    };
}

// A single prompt without a conversation.
struct GenerateRequest {
    std::string Model{};
    std::string Prompt{};
    std::string Suffix{};
    std::string System{};
    std::string Template{};
    // Has the same type and key as in GenerateResponse, so what an answer brought can be put here
    // unchanged.
    std::vector<std::int64_t> Context{};
    std::optional<bool> Stream{};
    bool Raw = false;
    json::Raw Format{};
    std::vector<ImageData> Images{};
    std::optional<json::Object> Options{};
    ThinkValue Think{};
    std::optional<bool> Truncate{};
    std::optional<bool> Shift{};
    bool DebugRenderOnly = false;
    bool Logprobs = false;
    std::int64_t TopLogprobs = 0;
};
constexpr auto JsonFields(const GenerateRequest&) {
    return json::Fields{
        json::Field("model", &GenerateRequest::Model),
        json::Field("prompt", &GenerateRequest::Prompt),
        json::Field("suffix", &GenerateRequest::Suffix),
        json::Field("system", &GenerateRequest::System),
        json::Field("template", &GenerateRequest::Template),
        json::Field("context", &GenerateRequest::Context, json::WhenSet),
        json::Field("stream", &GenerateRequest::Stream, json::WhenSet),
        json::Field("raw", &GenerateRequest::Raw, json::WhenSet),
        json::Field("format", &GenerateRequest::Format, json::WhenSet),
        json::Field("images", &GenerateRequest::Images, json::WhenSet),
        json::Field("options", &GenerateRequest::Options),
        json::Field("think", &GenerateRequest::Think, json::WhenSet),
        json::Field("truncate", &GenerateRequest::Truncate, json::WhenSet),
        json::Field("shift", &GenerateRequest::Shift, json::WhenSet),
        json::Field("_debug_render_only", &GenerateRequest::DebugRenderOnly, json::WhenSet),
        json::Field("logprobs", &GenerateRequest::Logprobs, json::WhenSet),
        json::Field("top_logprobs", &GenerateRequest::TopLogprobs, json::WhenSet),
    };
}

// The counterpart of ChatResponse for a single prompt. Where that one holds a Message, this one
// has the text, the thinking and the tool calls as members of its own, so their keys stand at the
// top level of the line. What the two have in common uses the same keys in both.
struct GenerateResponse {
    std::string Model{};
    std::string RemoteModel{};
    std::string RemoteHost{};
    base::Time CreatedAt{};
    std::string Response{};
    std::string Thinking{};
    bool Done = false;
    std::string DoneReason{};
    std::vector<std::int64_t> Context{};
    sdk::Metrics Metrics{};
    std::vector<ToolCall> ToolCalls{};
    std::optional<sdk::DebugInfo> DebugInfo{};
    std::vector<Logprob> Logprobs{};
};
// The metrics share one level with these keys, as in ChatResponse, so no name may occur twice. The
// same goes for "error", "signin_url" and "kinds", which client.cpp reads from the same line.
constexpr auto JsonFields(const GenerateResponse&) {
    return json::Fields{
        json::Field("model", &GenerateResponse::Model),
        json::Field("remote_model", &GenerateResponse::RemoteModel, json::WhenSet),
        json::Field("remote_host", &GenerateResponse::RemoteHost, json::WhenSet),
        json::Field("created_at", &GenerateResponse::CreatedAt),
        json::Field("response", &GenerateResponse::Response),
        json::Field("thinking", &GenerateResponse::Thinking, json::WhenSet),
        json::Field("done", &GenerateResponse::Done),
        json::Field("done_reason", &GenerateResponse::DoneReason, json::WhenSet),
        json::Field("context", &GenerateResponse::Context, json::WhenSet),
        json::Embed(&GenerateResponse::Metrics),
        json::Field("tool_calls", &GenerateResponse::ToolCalls, json::WhenSet),
        json::Field("_debug_info", &GenerateResponse::DebugInfo, json::WhenSet),
        json::Field("logprobs", &GenerateResponse::Logprobs, json::WhenSet),
    };
}

// Gets each frame when it arrives. An error ends the stream with that error.
using ChatResponseFunc = std::function<base::Result<>(const ChatResponse& frame)>;
using GenerateResponseFunc = std::function<base::Result<>(const GenerateResponse& frame)>;

}  // namespace sdk

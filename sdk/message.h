// One message of a conversation, with the tool calls a model asks for.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "base/json/json.h"
#include "internal/omap/map.h"

namespace sdk {

// The raw bytes of an attachment; base64 on the wire.
struct ImageData {
    std::string Bytes;
    bool operator==(const ImageData&) const = default;
};
bool ReadJson(json::Reader& in, ImageData& out);
void WriteJson(json::Writer& out, const ImageData& value);

// The arguments of one call, in the order in which the model wrote them.
struct ToolCallFunctionArguments : omap::Map<json::Value> {
    ToolCallFunctionArguments() = default;
    ToolCallFunctionArguments(std::initializer_list<std::pair<std::string, json::Value>> arguments);
    std::string String() const;  // the JSON object; "{}" when there are none
};
bool ReadJson(json::Reader& in, ToolCallFunctionArguments& out);
void WriteJson(json::Writer& out, const ToolCallFunctionArguments& value);

struct ToolCallFunction {
    std::int64_t Index = 0;
    std::string Name{};
    ToolCallFunctionArguments Arguments{};
};
constexpr auto JsonFields(const ToolCallFunction&) {
    return json::Fields{
        json::Field("index", &ToolCallFunction::Index),
        json::Field("name", &ToolCallFunction::Name),
        json::Field("arguments", &ToolCallFunction::Arguments),
    };
}

// A model's request to run a tool.
struct ToolCall {
    std::string ID{};
    ToolCallFunction Function{};
};
constexpr auto JsonFields(const ToolCall&) {
    return json::Fields{
        json::Field("id", &ToolCall::ID, json::WhenSet),
        json::Field("function", &ToolCall::Function),
    };
}

struct Message {
    std::string Role{};  // lower case when it was read: "system", "user", "assistant", "tool"
    std::string Content{};
    std::string Thinking{};
    std::vector<ImageData> Images{};
    std::vector<ToolCall> ToolCalls{};
    std::string ToolName{};    // of a tool's result: the tool,
    std::string ToolCallID{};  // and the call that it answers
};
constexpr auto JsonFields(const Message&) {
    return json::Fields{
        json::Field("role", &Message::Role),
        json::Field("content", &Message::Content),
        json::Field("thinking", &Message::Thinking, json::WhenSet),
        json::Field("images", &Message::Images, json::WhenSet),
        json::Field("tool_calls", &Message::ToolCalls, json::WhenSet),
        json::Field("tool_name", &Message::ToolName, json::WhenSet),
        json::Field("tool_call_id", &Message::ToolCallID, json::WhenSet),
    };
}
bool ReadJson(json::Reader& in, Message& out);

}  // namespace sdk

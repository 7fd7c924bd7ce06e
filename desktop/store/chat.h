// A stored conversation.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "sdk/message.h"

namespace store {

struct File {
    std::string Filename;
    sdk::ImageData Data;
};
constexpr auto JsonFields(const File&) {
    return json::Fields{
        json::Field("filename", &File::Filename),
        json::Field("data", &File::Data),
    };
}

struct ToolFunction {
    std::string Name;
    std::string Arguments;  // as JSON
    json::Raw Result;
};
constexpr auto JsonFields(const ToolFunction&) {
    return json::Fields{
        json::Field("name", &ToolFunction::Name),
        json::Field("arguments", &ToolFunction::Arguments),
        json::Field("result", &ToolFunction::Result, json::WhenSet),
    };
}

struct ToolCall {
    std::string Type;
    ToolFunction Function;
    std::string ID;  // as the model gave it; chats of earlier versions have none
};
constexpr auto JsonFields(const ToolCall&) {
    return json::Fields{
        json::Field("id", &ToolCall::ID, json::WhenSet),
        json::Field("type", &ToolCall::Type),
        json::Field("function", &ToolCall::Function),
    };
}

// What the roles mean is told at the head of texts/schema.sql.
struct Message {
    std::string Role;
    std::string Content;
    std::string Thinking;
    bool Stream = false;
    std::string Model;
    std::vector<File> Attachments;
    std::vector<store::ToolCall> ToolCalls;
    std::optional<store::ToolCall> ToolCall;  // not stored
    std::string ToolName;  // stored only for the role "user", where it marks what the person did not write
    json::Raw ToolResult;
    base::Time CreatedAt;
    base::Time UpdatedAt;
    std::optional<base::Time> ThinkingTimeStart;
    std::optional<base::Time> ThinkingTimeEnd;
    std::int64_t ID = 0;     // given by the store, and never to two messages; later ones have larger numbers
    std::string ToolCallID;  // of a tool's result: the call that it answers
    std::string Sent;        // what the model was given in place of the person's words alone; empty: just those
};
constexpr auto JsonFields(const Message&) {
    return json::Fields{
        json::Field("id", &Message::ID, json::WhenSet),
        json::Field("role", &Message::Role),
        json::Field("content", &Message::Content),
        json::Field("thinking", &Message::Thinking),
        json::Field("stream", &Message::Stream),
        json::Field("model", &Message::Model, json::WhenSet),
        json::Field("attachments", &Message::Attachments, json::WhenSet),
        json::Field("tool_calls", &Message::ToolCalls, json::WhenSet),
        json::Field("tool_call", &Message::ToolCall, json::WhenSet),
        json::Field("tool_name", &Message::ToolName, json::WhenSet),
        json::Field("tool_call_id", &Message::ToolCallID, json::WhenSet),
        json::Field("tool_result", &Message::ToolResult, json::WhenSet),
        json::Field("created_at", &Message::CreatedAt),
        json::Field("updated_at", &Message::UpdatedAt),
        json::Field("thinkingTimeStart", &Message::ThinkingTimeStart, json::WhenSet),
        json::Field("thinkingTimeEnd", &Message::ThinkingTimeEnd, json::WhenSet),
    };
}

// Made now; its other fields are those of `options`.
Message NewMessage(std::string role, std::string content, Message options = {});

struct Chat {
    std::string ID;
    std::vector<Message> Messages;
    std::string Title;
    base::Time CreatedAt;
};
constexpr auto JsonFields(const Chat&) {
    return json::Fields{
        json::Field("id", &Chat::ID),
        json::Field("messages", &Chat::Messages, json::NullWhenEmpty),
        json::Field("title", &Chat::Title),
        json::Field("created_at", &Chat::CreatedAt),
    };
}

}  // namespace store

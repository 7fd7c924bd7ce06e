#include "orchestrator/relay/chat_wire.h"

namespace orchestrator {
namespace {

// Of a text, or of the parts of that type in a list.
std::string textOf(const json::Value& content, std::string_view type) {
    if (!content.is_array()) return std::string(json::Text(&content));
    std::string text;
    for (const auto& part : content.get_array()) {
        const auto* held = json::Find(part, type);
        if (held && json::Text(json::Find(part, "type")) == type) text += textOf(*held, "text");
    }
    return text;
}

}  // namespace

void WriteJson(json::Writer& out, const contentPart& part) {
    out.BeginObject();
    out.Key("type");
    if (part.is == contentPart::kind::text) {
        out.Write(std::string_view("text"));
        out.Key("text");
        out.Write(std::string_view(part.value));
    } else {
        out.Write(std::string_view("image_url"));
        out.Key("image_url");
        out.BeginObject();
        out.Key("url");
        out.Write(std::string_view(part.value));
        out.EndObject();
    }
    out.EndObject();
}

void WriteJson(json::Writer& out, const oaiMessage& message) {
    auto whenSet = [&](std::string_view key, const std::string& text) {
        if (text.empty()) return;
        out.Key(key);
        out.Write(std::string_view(text));
    };
    out.BeginObject();
    out.Key("role");
    out.Write(std::string_view(message.role));
    out.Key("content");
    std::visit([&](const auto& content) { json::WriteValue(out, content); }, message.content);
    whenSet("reasoning", message.reasoning);
    whenSet("reasoning_content", message.reasoningContent);
    if (!message.toolCalls.empty()) {
        out.Key("tool_calls");
        json::WriteValue(out, message.toolCalls);
    }
    whenSet("name", message.name);
    whenSet("tool_call_id", message.toolCallID);
    out.EndObject();
}

bool ReadJson(json::Reader& in, inboundContent& out) {
    out = {};
    if (in.Next() == json::Kind::String) return in.Read(out.text);
    if (in.Next() != json::Kind::Array) return in.Skip();
    json::Value parts;
    if (!in.Read(parts)) return false;
    out = {.text = textOf(parts, "text"), .thinking = textOf(parts, "thinking")};
    return true;
}

}  // namespace orchestrator

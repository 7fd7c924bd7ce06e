#include "orchestrator/relay/chat_wire.h"

namespace orchestrator {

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
    if (!message.toolCalls.empty()) {
        out.Key("tool_calls");
        json::WriteValue(out, message.toolCalls);
    }
    whenSet("name", message.name);
    whenSet("tool_call_id", message.toolCallID);
    out.EndObject();
}

bool ReadJson(json::Reader& in, textOnly& out) {
    if (in.Next() == json::Kind::String) return in.Read(out.text);
    out.text.clear();
    return in.Skip();
}

}  // namespace orchestrator

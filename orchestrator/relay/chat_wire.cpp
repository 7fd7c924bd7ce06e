#include "orchestrator/relay/chat_wire.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <span>

#include "base/text.h"
#include "internal/html/page_text.h"
#include "orchestrator/relay/failure.h"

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

constexpr std::size_t longestExcerpt = 200;  // of a page that is no record

constexpr std::string_view lengthReasons[] = {"length", "model_length", "max_tokens"};

// As "content_filter" and "SAFETY"; as "overloaded_error" and "insufficient_system_resource".
constexpr std::string_view filterWords[] = {"filter", "safety"}, troubleWords[] = {"error", "insufficient"};

bool hasAny(std::string_view said, std::span<const std::string_view> words) {
    const auto lower = text::Lower(said);
    return std::ranges::any_of(words, [&](std::string_view word) { return lower.contains(word); });
}

bool saysSomething(const json::Object::value_type& member) {
    const auto& value = member.value();
    return !value.is_null() && value != json::Value("") && value != json::Value(0);
}

}  // namespace

void WriteJson(json::Writer& out, const contentPart& part) {
    out.BeginObject();
    out.Key("type");
    if (part.is == contentPart::kind::text || part.unseen) {
        out.Write(std::string_view("text"));
        out.Key("text");
        out.Write(part.unseen ? unseenPicture : std::string_view(part.value));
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
    // Some want the key for each answer with calls, also where the model did not think.
    if (!message.thinkingKey.empty() && (!message.thinking.empty() || message.thinkingKey != "reasoning")) {
        out.Key(message.thinkingKey);
        out.Write(std::string_view(message.thinking));
    }
    if (!message.reasoningDetails.Text.empty()) {
        out.Key("reasoning_details");
        out.Write(message.reasoningDetails);
    }
    if (!message.toolCalls.empty()) {
        out.Key("tool_calls");
        json::WriteValue(out, message.toolCalls);
    }
    whenSet("name", message.name);
    whenSet("tool_call_id", message.toolCallID);
    out.EndObject();
}

bool ReadJson(json::Reader& in, oaiFunction& out) {
    auto arguments = [&] {
        if (in.Null()) return true;
        if (in.Next() == json::Kind::String) return in.Read(out.arguments);
        json::Raw whole;
        if (!in.Read(whole)) return false;
        out.arguments = std::move(whole.Text);
        return true;
    };
    if (in.Null()) return true;
    return in.Members([&](std::string_view key) {
        if (key == "name") return in.Null() || in.Read(out.name);
        return key == "arguments" ? arguments() : in.Skip();
    });
}

bool ReadJson(json::Reader& in, oaiError& out) {
    json::Value told;
    if (!in.Read(told)) return false;
    out.message = errorWords(told);
    // One without words is an error all the same, but not an empty form of one: {"code":0,"message":""}.
    if (out.message.empty() && told.is_object() && std::ranges::any_of(told.get_object(), saysSomething))
        out.message = json::Write(told);
    return true;
}

bool ReadJson(json::Reader& in, oaiUsage& out) {
    json::Value told;
    if (!in.Read(told)) return false;
    const auto count = [](const json::Value* record, std::string_view key) -> std::int64_t {
        const auto* held = record ? json::Find(*record, key) : nullptr;
        const auto number = held && held->is_number() ? held->to_number<double>() : 0;
        return number > 0 && number < 1e15 ? static_cast<std::int64_t>(number) : 0;
    };
    out = {.promptTokens = count(&told, "prompt_tokens"),
           .completionTokens = count(&told, "completion_tokens"),
           .totalTokens = count(&told, "total_tokens"),
           .cachedTokens = count(json::Find(told, "prompt_tokens_details"), "cached_tokens")};
    return true;
}

std::string errorWords(const json::Value& told) {
    if (told.is_string()) return std::string(text::Trim(json::Text(&told)));
    if (told.is_array()) {
        std::vector<std::string> all;
        for (const auto& each : told.get_array())
            if (auto words = errorWords(each); !words.empty()) all.push_back(std::move(words));
        return text::Join(all, "; ");
    }
    std::array keys{"error", "message", "errors", "detail", "msg"};
    // Beside a message, an "error" that is a text only names the kind.
    if (const auto* error = json::Find(told, "error"); error && error->is_string()) std::swap(keys[0], keys[1]);
    // A broker's "Provider returned error" has the provider's own words beside it, mostly as a record in a
    // text.
    if (const auto* more = json::Find(told, "metadata"))
        if (const auto raw = json::Text(json::Find(*more, "raw")); !raw.empty()) {
            const auto record = json::Parse(raw);
            if (auto words = record ? errorWords(*record) : std::string(text::CutRunes(raw, longestExcerpt));
                !words.empty())
                return words;
        }
    for (const auto* key : keys)
        if (const auto* held = json::Find(told, key))
            if (auto words = errorWords(*held); !words.empty()) return words;
    return "";
}

std::string pageWords(std::string_view body) {
    body = text::Trim(body);
    if (!body.starts_with('<')) return std::string(body);
    const auto title = html::Title(body);
    auto words = text::ReplaceAll(html::PlainText(body), "\n", " ");
    if (!words.starts_with(title)) words = words.empty() ? title : fmt::format("{}: {}", title, words);
    return std::string(text::CutRunes(words, longestExcerpt));
}

bool isEventStream(std::string_view body) {
    constexpr std::string_view fields[] = {":", "data:", "event:", "id:", "retry:"};
    body = text::Trim(body);
    return std::ranges::any_of(fields, [&](std::string_view field) { return body.starts_with(field); });
}

std::string refusalWords(std::string_view body) {
    body = text::Trim(body);
    if (isEventStream(body)) return "";
    if (const auto told = json::Parse(body)) {
        if (json::Find(*told, "choices")) return "";
        if (auto words = errorWords(*told); !words.empty()) return words;
    } else if (body.starts_with('{')) {
        return "";
    }
    return std::string(text::CutRunes(pageWords(body), longestExcerpt));
}

base::Error stoppedByProvider(std::string_view why) {
    const auto error =
        withKindsOfWords(base::Error(fmt::format("the provider stopped the answer: {}", why)), 200);
    return hasAny(why, filterWords) ? error.WithKind(errFiltered) : error;
}

std::string_view doneReason(std::string_view finishReason) {
    return text::IsOneOf(text::Lower(finishReason), lengthReasons) ? "length" : "stop";
}

bool isFailure(std::string_view finishReason) {
    return hasAny(finishReason, filterWords) || hasAny(finishReason, troubleWords);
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

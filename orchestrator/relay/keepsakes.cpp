#include "orchestrator/relay/keepsakes.h"

#include <functional>

#include "base/random.h"
#include "orchestrator/relay/tool_arguments.h"

namespace orchestrator {
namespace {

constexpr std::string_view thought = "reasoning.text";

std::string_view textIn(const json::Value& detail, std::string_view key) {
    return json::Text(json::Find(detail, key));
}

// The signature comes last. Without it, as after an answer that broke off, the whole request would be refused.
bool lacksSignature(const json::Value& detail) {
    if (textIn(detail, "type") != thought || !textIn(detail, "signature").empty()) return false;
    const auto format = textIn(detail, "format");
    return format.empty() || format == "anthropic-claude-v1" || format == "google-gemini-v1";
}

void keep(modelHabits& habits, const std::string& model, oaiToolCall& call, keepsake what, json::Raw sent) {
    if (call.id.empty()) call.id = "call_" + base::Hex(base::RandomBytes(12));
    // In the form in which they come back. A call without sound arguments doesn't.
    if (const auto arguments = unmarshalToolArguments(call.function.arguments))
        habits.Keep(model, keptUnder(call.id, arguments->String()), what, std::move(sent));
}

}  // namespace

std::optional<habit> thinkingKey(const inboundDelta& said) {
    if (!said.reasoningContent.empty()) return habit::reasoningContent;
    return said.reasoning.empty() ? std::nullopt : std::optional(habit::reasoning);
}

void addReasoningDetails(json::Array& all, const json::Value& piece) {
    if (!piece.is_array()) return;
    for (const auto& detail : piece.get_array()) {
        if (!detail.is_object()) continue;
        if (all.empty() || textIn(detail, "type") != thought || textIn(all.back(), "type") != thought) {
            all.push_back(detail);
            continue;
        }
        auto& whole = all.back().get_object();
        for (const auto& member : detail.get_object()) {
            auto& known = whole[member.key()];
            if (member.key() == "text" && known.is_string())
                known.get_string().append(json::Text(&member.value()));
            else if (!member.value().is_null())
                known = member.value();
        }
    }
}

std::string keptUnder(const std::string& callID, const std::string& arguments) {
    return callID + " " + std::to_string(std::hash<std::string>()(arguments));
}

void keepForNextRound(modelHabits& habits, const std::string& model, std::vector<oaiToolCall>& calls,
                      const json::Array& reasoningDetails) {
    if (calls.empty()) return;
    for (auto& call : calls)
        if (call.hasExtraContent())
            keep(habits, model, call, keepsake::extraContent, std::move(call.extraContent));
    auto details = reasoningDetails;
    details.erase(std::remove_if(details.begin(), details.end(), lacksSignature), details.end());
    if (!details.empty())
        keep(habits, model, calls.front(), keepsake::reasoningDetails, {json::Write(json::Value(details))});
}

}  // namespace orchestrator

// A chat request of the engine in the form that the cloud expects.
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/model_habits.h"
#include "orchestrator/relay/tool_names.h"
#include "sdk/chat.h"

namespace orchestrator {

struct cloudChat {
    outboundChatRequest body;
    toolNames names;
};
cloudChat openAIRequestFromChat(bool stream, sdk::ChatRequest request, const modelHabits& habits);
// Into the form that other providers have documented: some refuse a key that they don't know, or a schema
// without a name.
void suitOtherProviders(outboundChatRequest& body);

// A number among the options; none when there is no such option or it is no number.
std::optional<double> optFloat(const json::Object& options, std::string_view key);
std::vector<contentPart> openAIContentParts(std::string_view text, const std::vector<sdk::ImageData>& images);
std::string_view imageMediaType(std::string_view image);

}  // namespace orchestrator

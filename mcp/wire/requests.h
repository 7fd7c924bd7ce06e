// What a server may ask of its client: folders, a model's answer, the person's input.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "mcp/wire/offers.h"

namespace mcp {

// A folder that the client lets the server know of. The Uri identifies it, and the Name is for
// display and may be missing.
struct Root {
    std::string Uri;
    std::string Name;
};
constexpr auto JsonFields(const Root&) {
    return json::Fields{
        json::Field("uri", &Root::Uri),
        json::Field("name", &Root::Name, json::WhenSet),
    };
}

using SamplingMessage = PromptMessage;

// A wish for a model by name, not a binding choice. It is a struct and not a plain text because
// each hint is a JSON object of its own.
struct ModelHint {
    std::string Name;
};
constexpr auto JsonFields(const ModelHint&) {
    return json::Fields{json::Field("name", &ModelHint::Name, json::WhenSet)};
}

// What the server would like of the model that answers; the client makes the choice.
struct ModelPreferences {
    std::vector<ModelHint> Hints;
    // The priorities are optional because 0 is a statement of its own: cost does not matter, as
    // against nothing said about cost.
    std::optional<double> CostPriority;
    std::optional<double> SpeedPriority;
    std::optional<double> IntelligencePriority;
};
constexpr auto JsonFields(const ModelPreferences&) {
    return json::Fields{
        json::Field("hints", &ModelPreferences::Hints, json::WhenSet),
        json::Field("costPriority", &ModelPreferences::CostPriority, json::WhenSet),
        json::Field("speedPriority", &ModelPreferences::SpeedPriority, json::WhenSet),
        json::Field("intelligencePriority", &ModelPreferences::IntelligencePriority, json::WhenSet),
    };
}

// A server's request for a model's answer. Only the messages are written regardless; the rest is
// left out while unset.
struct CreateMessageParams {
    std::vector<SamplingMessage> Messages;
    std::string SystemPrompt;
    // 0 means that no limit was named.
    std::int64_t MaxTokens = 0;
    // Optional, since 0 is a temperature that one may really ask for.
    std::optional<double> Temperature;
    std::vector<std::string> StopSequences;
    // The mcp:: keeps the type apart from the member of the same name.
    std::optional<mcp::ModelPreferences> ModelPreferences;
    std::string IncludeContext;
};
constexpr auto JsonFields(const CreateMessageParams&) {
    return json::Fields{
        json::Field("messages", &CreateMessageParams::Messages),
        json::Field("systemPrompt", &CreateMessageParams::SystemPrompt, json::WhenSet),
        json::Field("maxTokens", &CreateMessageParams::MaxTokens, json::WhenSet),
        json::Field("temperature", &CreateMessageParams::Temperature, json::WhenSet),
        json::Field("stopSequences", &CreateMessageParams::StopSequences, json::WhenSet),
        json::Field("modelPreferences", &CreateMessageParams::ModelPreferences, json::WhenSet),
        json::Field("includeContext", &CreateMessageParams::IncludeContext, json::WhenSet),
    };
}

// The model's answer to CreateMessageParams. It holds one content item, where the request holds a
// list of messages.
struct CreateMessageResult {
    std::string Role;
    mcp::Content Content;
    std::string Model;
    std::string StopReason;
};
constexpr auto JsonFields(const CreateMessageResult&) {
    return json::Fields{
        json::Field("role", &CreateMessageResult::Role),
        json::Field("content", &CreateMessageResult::Content),
        json::Field("model", &CreateMessageResult::Model, json::WhenSet),
        json::Field("stopReason", &CreateMessageResult::StopReason, json::WhenSet),
    };
}

// A question to the person, with Message as the text to show.
struct ElicitParams {
    std::string Message;
    // Describes the input wanted. It stays raw JSON, as this struct does not interpret it.
    json::Raw RequestedSchema;
};
constexpr auto JsonFields(const ElicitParams&) {
    return json::Fields{
        json::Field("message", &ElicitParams::Message),
        json::Field("requestedSchema", &ElicitParams::RequestedSchema, json::WhenSet),
    };
}

// The person's answer to ElicitParams.
struct ElicitResult {
    std::string Action;  // "accept", "decline" or "cancel"
    // The values entered, which belong to "accept". When empty, the field is left out.
    json::Object Content;
};
constexpr auto JsonFields(const ElicitResult&) {
    return json::Fields{
        json::Field("action", &ElicitResult::Action),
        json::Field("content", &ElicitResult::Content, json::WhenSet),
    };
}

}  // namespace mcp

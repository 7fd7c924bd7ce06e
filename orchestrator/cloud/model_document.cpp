#include "orchestrator/cloud/model_document.h"

#include <algorithm>

#include "base/text.h"

namespace orchestrator {
namespace {

struct listedModel {
    std::string ID;
    bool Default = false;
    std::string ReasoningMode;
    std::vector<std::string> AvailableEfforts;
    std::string DefaultEffort;
    std::optional<bool> SupportsVision;
    bool SupportsVideo = false;
    std::optional<bool> SupportsTools;
    json::Value ContextLength;

    // Other providers' keys, each in several shapes: one that we don't know says nothing.
    json::Value SupportedParameters;
    json::Value Architecture;
    json::Value Capabilities;
    json::Value MaxContextLength;
    json::Value ContextWindow;
    json::Value MaxModelLength;
    json::Value Type;
    json::Value Created;
};
constexpr auto JsonFields(const listedModel&) {
    return json::Fields{
        json::Field("id", &listedModel::ID),
        json::Field("default", &listedModel::Default),
        json::Field("reasoning_mode", &listedModel::ReasoningMode),
        json::Field("available_efforts", &listedModel::AvailableEfforts),
        json::Field("default_effort", &listedModel::DefaultEffort),
        json::Field("supports_vision", &listedModel::SupportsVision),
        json::Field("supports_video", &listedModel::SupportsVideo),
        json::Field("supports_tools", &listedModel::SupportsTools),
        json::Field("context_length", &listedModel::ContextLength),
        json::Field("supported_parameters", &listedModel::SupportedParameters),
        json::Field("architecture", &listedModel::Architecture),
        json::Field("capabilities", &listedModel::Capabilities),
        json::Field("max_context_length", &listedModel::MaxContextLength),
        json::Field("context_window", &listedModel::ContextWindow),
        json::Field("max_model_len", &listedModel::MaxModelLength),
        json::Field("type", &listedModel::Type),
        json::Field("created", &listedModel::Created),
    };
}

struct listDocument {
    std::vector<listedModel> Data;
};
constexpr auto JsonFields(const listDocument&) {
    return json::Fields{json::Field("data", &listDocument::Data)};
}

base::Result<std::vector<listedModel>> readEntries(std::string_view text) {
    if (text::Trim(text).starts_with('[')) return json::Read<std::vector<listedModel>>(text);
    return TRY(json::Read<listDocument>(text)).Data;
}

constexpr std::string_view otherWork[] = {"embed", "moderation", "rerank",  "whisper",  "transcri",
                                          "tts",   "speech",     "audio",   "realtime", "dall-e",
                                          "image", "sora",       "babbage", "davinci"};

bool lacks(const json::Value* list, std::string_view word) {
    return list && list->is_array() &&
           std::ranges::none_of(list->get_array(), [&](const auto& item) { return json::Text(&item) == word; });
}

bool isFalse(const json::Value* flag) { return flag && flag->is_bool() && !flag->get_bool(); }

bool mayUseTools(const listedModel& model) {
    return !lacks(&model.SupportedParameters, "tools") &&
           !isFalse(json::Find(model.Capabilities, "function_calling"));
}

bool maySee(const listedModel& model) {
    return !lacks(json::Find(model.Architecture, "input_modalities"), "image") &&
           !isFalse(json::Find(model.Capabilities, "vision"));
}

// Many providers list their models for other work too, and some put one of them first.
bool mayChat(const listedModel& model) {
    if (lacks(json::Find(model.Architecture, "output_modalities"), "text") ||
        isFalse(json::Find(model.Capabilities, "completion_chat")))
        return false;
    const auto name = text::Lower(model.ID + " " + std::string(json::Text(&model.Type)));
    return std::ranges::none_of(otherWork, [&](std::string_view word) { return name.contains(word); });
}

std::int64_t contextLengthOf(const listedModel& model) {
    for (const auto* length :
         {&model.ContextLength, &model.MaxContextLength, &model.ContextWindow, &model.MaxModelLength})
        if (length->is_int64() && length->get_int64() > 0) return length->get_int64();
    return 0;
}

// To begin with: some lists put their oldest model first, others one that only guards, or costs the most. "ft:"
// is the person's own, trained for one task. Of open models, those with "instruct" are the ones that chat.
constexpr std::string_view specialWork[] = {"guard", "turbo-instruct", "codex", "search",
                                            "-pro",  "chat-latest",    "ft:"};
constexpr std::int64_t enoughContext = 32'000;

bool maySuitAgent(const listedModel& model) {
    const auto length = contextLengthOf(model);
    return mayChat(model) && mayUseTools(model) && (length == 0 || length >= enoughContext) &&
           std::ranges::none_of(specialWork, [&](auto word) { return text::Lower(model.ID).contains(word); });
}

// `guess`: the list doesn't tell in our words what its models can do. Then they can, unless it says no.
std::vector<std::string> capabilitiesOf(const listedModel& model, bool guess) {
    std::vector<std::string> capabilities{"completion"};
    if (model.SupportsVision.value_or(guess && maySee(model))) capabilities.emplace_back("vision");
    if (model.SupportsVideo) capabilities.emplace_back("video");
    if (model.SupportsTools.value_or(guess && mayUseTools(model))) capabilities.emplace_back("tools");
    return capabilities;
}

}  // namespace

base::Result<sdk::ServerlessStatusResponse> readModelDocument(std::string_view text) {
    const auto entries = TRY(readEntries(text));
    const bool guess =
        std::ranges::none_of(entries, [](const listedModel& model) { return model.SupportsTools.has_value(); });
    sdk::ServerlessStatusResponse list{.Available = true};
    std::string firstForChats, newest;
    std::int64_t newestAt = -1;
    for (const auto& model : entries) {
        if (model.ID.empty()) continue;
        if (list.Models.size() == mostModels) break;
        if (model.Default && list.DefaultModel.empty()) list.DefaultModel = model.ID;
        if (guess && firstForChats.empty() && mayChat(model)) firstForChats = model.ID;
        const auto madeAt = model.Created.is_int64() ? model.Created.get_int64() : 0;
        if (guess && madeAt > newestAt && maySuitAgent(model)) {
            newest = model.ID;
            newestAt = madeAt;
        }
        list.Models.push_back(model.ID);
        list.ModelDetails.push_back({.Name = model.ID,
                                     .ReasoningMode = model.ReasoningMode,
                                     .AvailableEfforts = model.AvailableEfforts,
                                     .DefaultEffort = model.DefaultEffort,
                                     .ContextLength = contextLengthOf(model),
                                     .Capabilities = capabilitiesOf(model, guess)});
    }
    if (list.DefaultModel.empty()) list.DefaultModel = newest.empty() ? firstForChats : newest;
    if (list.DefaultModel.empty() && !list.Models.empty()) list.DefaultModel = list.Models.front();
    return list;
}

}  // namespace orchestrator

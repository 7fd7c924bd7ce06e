// Models as the engine lists and describes them, the cloud's catalogue, and whether the cloud is on.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/time.h"
#include "schema/model/capability.h"

namespace sdk {

// Describes a model, both in the engine's list and in the answer to Show. Each member has an
// initialiser, so a caller may name just those it sets, and the rest are empty or 0.
struct ModelDetails {
    std::string ParentModel{};
    std::string Format{};
    std::string Family{};
    std::vector<std::string> Families{};
    std::string ParameterSize{};
    std::string QuantizationLevel{};
    std::int64_t ContextLength = 0;
    std::int64_t EmbeddingLength = 0;
};
// The argument only chooses the overload; its value is not looked at. A member without an entry
// here is neither read nor written, so a new member needs both. An empty Families goes out as null
// rather than as an empty list, and a length of 0 is left out.
constexpr auto JsonFields(const ModelDetails&) {
    return json::Fields{
        json::Field("parent_model", &ModelDetails::ParentModel),
        json::Field("format", &ModelDetails::Format),
        json::Field("family", &ModelDetails::Family),
        json::Field("families", &ModelDetails::Families, json::NullWhenEmpty),
        json::Field("parameter_size", &ModelDetails::ParameterSize),
        json::Field("quantization_level", &ModelDetails::QuantizationLevel),
        json::Field("context_length", &ModelDetails::ContextLength, json::WhenSet),
        json::Field("embedding_length", &ModelDetails::EmbeddingLength, json::WhenSet),
    };
}

// One entry of ListResponse. Details keeps a key of its own and is not merged in, so the family is
// found at details.family.
struct ListModelResponse {
    std::string Name{};
    std::string Model{};
    std::string RemoteModel{};
    std::string RemoteHost{};
    base::Time ModifiedAt{};
    std::int64_t Size = 0;
    std::string Digest{};
    ModelDetails Details{};
    std::vector<schema::model::Capability> Capabilities{};
};
// The remote names and the capabilities are left out when empty, while name, model and digest are
// written even then.
constexpr auto JsonFields(const ListModelResponse&) {
    return json::Fields{
        json::Field("name", &ListModelResponse::Name),
        json::Field("model", &ListModelResponse::Model),
        json::Field("remote_model", &ListModelResponse::RemoteModel, json::WhenSet),
        json::Field("remote_host", &ListModelResponse::RemoteHost, json::WhenSet),
        json::Field("modified_at", &ListModelResponse::ModifiedAt),
        json::Field("size", &ListModelResponse::Size),
        json::Field("digest", &ListModelResponse::Digest),
        json::Field("details", &ListModelResponse::Details),
        json::Field("capabilities", &ListModelResponse::Capabilities, json::WhenSet),
    };
}

// The two members don't depend on each other: the type allows a Reason beside a filled list, so a
// Reason alone doesn't mean that there are no Models.
struct ListResponse {
    std::vector<ListModelResponse> Models{};
    std::string Reason{};  // for people: why the cloud's list could not be had
};
constexpr auto JsonFields(const ListResponse&) {
    return json::Fields{
        json::Field("models", &ListResponse::Models),
        json::Field("reason", &ListResponse::Reason, json::WhenSet),
    };
}

struct ShowRequest {
    std::string Model{};
    bool Verbose = false;
    std::string Name{};  // what Model was called before; looked at when that is empty
};
// No key is left out, even when its value is empty: asking for m gives
// {"model":"m","verbose":false,"name":""}.
constexpr auto JsonFields(const ShowRequest&) {
    return json::Fields{
        json::Field("model", &ShowRequest::Model),
        json::Field("verbose", &ShowRequest::Verbose),
        json::Field("name", &ShowRequest::Name),
    };
}

struct ShowResponse {
    ModelDetails Details{};
    std::string RemoteModel{};
    std::string RemoteHost{};
    // No value and an empty object are different things here. Test for a value before using it, as
    // dereferencing an optional without one is undefined.
    std::optional<json::Object> ModelInfo{};
    std::vector<schema::model::Capability> Capabilities{};
    base::Time ModifiedAt{};
};
// Unlike the remote names, model_info is not marked WhenSet, so its key is there even when
// ModelInfo has no value.
constexpr auto JsonFields(const ShowResponse&) {
    return json::Fields{
        json::Field("details", &ShowResponse::Details),
        json::Field("remote_model", &ShowResponse::RemoteModel, json::WhenSet),
        json::Field("remote_host", &ShowResponse::RemoteHost, json::WhenSet),
        json::Field("model_info", &ShowResponse::ModelInfo),
        json::Field("capabilities", &ShowResponse::Capabilities, json::WhenSet),
        json::Field("modified_at", &ShowResponse::ModifiedAt),
    };
}

struct ModelRecommendation {
    std::string Model{};
    std::string Description{};
    std::int64_t ContextLength = 0;
    std::int64_t MaxOutputTokens = 0;
    std::string DisplayName{};
    std::string Family{};
    std::string ParameterSize{};
    // Plain texts, where ShowResponse has schema::model::Capability, so a word that this program
    // doesn't know is kept as it came.
    std::vector<std::string> Capabilities{};
    // The type doesn't limit this to one entry of the list; a reader has to cope with none or
    // several.
    bool Default = false;
};
// Only model and description are written in every case. The others are left out when empty, 0 or
// false, so a missing default means false.
constexpr auto JsonFields(const ModelRecommendation&) {
    return json::Fields{
        json::Field("model", &ModelRecommendation::Model),
        json::Field("description", &ModelRecommendation::Description),
        json::Field("context_length", &ModelRecommendation::ContextLength, json::WhenSet),
        json::Field("max_output_tokens", &ModelRecommendation::MaxOutputTokens, json::WhenSet),
        json::Field("display_name", &ModelRecommendation::DisplayName, json::WhenSet),
        json::Field("family", &ModelRecommendation::Family, json::WhenSet),
        json::Field("parameter_size", &ModelRecommendation::ParameterSize, json::WhenSet),
        json::Field("capabilities", &ModelRecommendation::Capabilities, json::WhenSet),
        json::Field("default", &ModelRecommendation::Default, json::WhenSet),
    };
}

// An object around the list, so that the answer can gain other keys while the entries stay as they
// are.
struct ModelRecommendationsResponse {
    std::vector<ModelRecommendation> Recommendations{};
};
constexpr auto JsonFields(const ModelRecommendationsResponse&) {
    return json::Fields{json::Field("recommendations", &ModelRecommendationsResponse::Recommendations)};
}

// Source is not derived from Disabled; whoever sets one has to set the other to match. Left alone,
// the two say that the cloud is on and name no source.
struct CloudStatus {
    bool Disabled = false;
    std::string Source{};  // where the switch that turned it off came from: "env", "none"
};
constexpr auto JsonFields(const CloudStatus&) {
    return json::Fields{
        json::Field("disabled", &CloudStatus::Disabled),
        json::Field("source", &CloudStatus::Source),
    };
}

// Puts the state under a key of its own. A cloud turned off by the environment reads
// {"cloud":{"disabled":true,"source":"env"}}.
struct StatusResponse {
    CloudStatus Cloud{};
};
constexpr auto JsonFields(const StatusResponse&) {
    return json::Fields{json::Field("cloud", &StatusResponse::Cloud)};
}

// A model of the cloud's catalogue.
struct ServerlessModel {
    std::string Name{};
    std::string ReasoningMode{};
    std::vector<std::string> AvailableEfforts{};
    // Nothing here checks that this is one of AvailableEfforts, or that there are any.
    std::string DefaultEffort{};
    std::int64_t ContextLength = 0;
    std::vector<std::string> Capabilities{};
};
constexpr auto JsonFields(const ServerlessModel&) {
    return json::Fields{
        json::Field("name", &ServerlessModel::Name),
        json::Field("reasoning_mode", &ServerlessModel::ReasoningMode, json::WhenSet),
        json::Field("available_efforts", &ServerlessModel::AvailableEfforts, json::WhenSet),
        json::Field("default_effort", &ServerlessModel::DefaultEffort, json::WhenSet),
        json::Field("context_length", &ServerlessModel::ContextLength, json::WhenSet),
        json::Field("capabilities", &ServerlessModel::Capabilities, json::WhenSet),
    };
}

// The engine's copy of that catalogue.
struct ServerlessStatusResponse {
    // The defaults tell of a cloud that is not available and has no models, so a response that
    // nobody has filled promises nothing.
    bool Available = false;
    std::string DefaultModel{};
    std::vector<std::string> Models{};
    // Models[i] and ModelDetails[i] speak of the same model, so sorting, filtering or adding has
    // to be done to both. Inside this struct the name means this member, not the type
    // sdk::ModelDetails.
    std::vector<ServerlessModel> ModelDetails{};  // one for each of Models, in its order
    bool Stale = false;                           // the last good copy, while the cloud does not answer
    base::Time CheckedAt{};
    std::string Reason{};   // for people: why it is not Available
    // When this is set, a name that is missing from Models may still be a model that can run.
    bool Unlisted = false;  // the cloud may run others too, if they are named
    std::string Cloud{};    // whose models these are, by its address; empty: the maker's
};
// Only available is written in every case. A missing stale or unlisted means false, and a missing
// cloud means the maker's.
constexpr auto JsonFields(const ServerlessStatusResponse&) {
    return json::Fields{
        json::Field("available", &ServerlessStatusResponse::Available),
        json::Field("default_model", &ServerlessStatusResponse::DefaultModel, json::WhenSet),
        json::Field("models", &ServerlessStatusResponse::Models, json::WhenSet),
        json::Field("model_details", &ServerlessStatusResponse::ModelDetails, json::WhenSet),
        json::Field("stale", &ServerlessStatusResponse::Stale, json::WhenSet),
        json::Field("checked_at", &ServerlessStatusResponse::CheckedAt, json::WhenSet),
        json::Field("reason", &ServerlessStatusResponse::Reason, json::WhenSet),
        json::Field("unlisted", &ServerlessStatusResponse::Unlisted, json::WhenSet),
        json::Field("cloud", &ServerlessStatusResponse::Cloud, json::WhenSet),
    };
}

}  // namespace sdk

// The model options a request may set. Requests carry them as a plain map; Options is the table of their
// names and types that such a map is checked against.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"

namespace sdk {

struct Options {
    std::int64_t NumKeep = 0;
    std::int64_t Seed = 0;
    std::int64_t NumPredict = 0;  // most tokens to generate
    std::int64_t TopK = 0;
    float TopP = 0;
    float MinP = 0;
    float TypicalP = 0;
    std::int64_t RepeatLastN = 0;
    float Temperature = 0;
    float RepeatPenalty = 0;
    float PresencePenalty = 0;
    float FrequencyPenalty = 0;
    std::vector<std::string> Stop;

    // Takes over what the map names. Unknown names are logged and skipped, null values are skipped; the
    // first value of a wrong type is the error, and what was taken before it stays.
    base::Result<> FromMap(const json::Object& options);
};
constexpr auto JsonFields(const Options&) {
    return json::Fields{
        json::Field("num_keep", &Options::NumKeep, json::WhenSet),
        json::Field("seed", &Options::Seed, json::WhenSet),
        json::Field("num_predict", &Options::NumPredict, json::WhenSet),
        json::Field("top_k", &Options::TopK, json::WhenSet),
        json::Field("top_p", &Options::TopP, json::WhenSet),
        json::Field("min_p", &Options::MinP, json::WhenSet),
        json::Field("typical_p", &Options::TypicalP, json::WhenSet),
        json::Field("repeat_last_n", &Options::RepeatLastN, json::WhenSet),
        json::Field("temperature", &Options::Temperature, json::WhenSet),
        json::Field("repeat_penalty", &Options::RepeatPenalty, json::WhenSet),
        json::Field("presence_penalty", &Options::PresencePenalty, json::WhenSet),
        json::Field("frequency_penalty", &Options::FrequencyPenalty, json::WhenSet),
        json::Field("stop", &Options::Stop, json::WhenSet),
    };
}

// What a person typed for each option ("temperature": ["0.5"]) as values for a request's options.
base::Result<json::Object> FormatParams(const std::map<std::string, std::vector<std::string>>& typed);

}  // namespace sdk

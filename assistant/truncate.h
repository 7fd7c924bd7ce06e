// How long a text is for the model, and the one way to cut one that is too long. All counts are of characters.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace assistant {

// Nothing is ever tokenised: four characters are a token, rounded up.
inline constexpr std::int64_t RunesPerToken = 4;
constexpr std::int64_t TokensOf(std::int64_t runes) {
    return runes <= 0 ? 0 : (runes + RunesPerToken - 1) / RunesPerToken;
}
std::int64_t RuneCount(std::string_view text);
std::int64_t ApproximateTokens(std::string_view text);
std::int64_t EstimateTokens(std::string_view text);  // without the white space around it

struct TruncateOptions {
    std::int64_t MaxRunes = 0;     // that are kept; 0 or less: none
    bool KeepTail = false;         // the end as well as the beginning
    std::int64_t HeadPercent = 0;  // with KeepTail: the beginning's share
    std::string_view Label;        // what was cut: "tool output"
    std::string_view HintText;     // what the model can do about it
    std::string_view OmittedText;  // how the marker begins that stands for everything
};

// A text that fits comes back as it is; in another one a marker tells how much is left out.
std::string Truncate(std::string_view text, const TruncateOptions& options);
// The marker alone, for callers that do their own cutting.
std::string TruncMarker(std::string_view label, std::int64_t head, std::int64_t tail, std::int64_t omitted,
                        bool withTail, std::string_view hint);

// The last `runes` characters.
std::string_view LastRunes(std::string_view text, std::int64_t runes);

}  // namespace assistant

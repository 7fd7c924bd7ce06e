/*
 * Measures text in characters and shortens what exceeds a limit. Truncate keeps the beginning, and
 * the end too if asked, with a marker after the beginning that tells what was left out. The marker
 * is not counted against the limit, so a cut text can come out longer than MaxRunes.
 */
#include "assistant/truncate.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace assistant {
namespace {

// Brings its own leading space and full stop: "Ask less" becomes " Ask less.", a blank hint
// nothing at all.
std::string truncHint(std::string_view hint) {
    hint = text::Trim(hint);
    if (hint.empty()) return "";
    return fmt::format(" {}{}", hint, hint.ends_with('.') ? "" : ".");
}

}  // namespace

std::int64_t RuneCount(std::string_view text) { return static_cast<std::int64_t>(text::CountRunes(text)); }
std::int64_t ApproximateTokens(std::string_view text) { return TokensOf(RuneCount(text)); }
std::int64_t EstimateTokens(std::string_view text) { return ApproximateTokens(text::Trim(text)); }

// A view into the caller's text; asking for more than there is gives all of it.
std::string_view LastRunes(std::string_view text, std::int64_t runes) {
    return text.substr(text::CutRunes(text, std::max<std::int64_t>(RuneCount(text) - runes, 0)).size());
}

std::string TruncMarker(std::string_view label, std::int64_t head, std::int64_t tail, std::int64_t omitted,
                        bool withTail, std::string_view hint) {
    const auto shown =
        withTail ? fmt::format("showing first ~{} tokens and last ~{} tokens", TokensOf(head), TokensOf(tail))
                 : fmt::format("showing first ~{} tokens", TokensOf(head));
    return fmt::format("\n\n[{} truncated: {}; omitted ~{} tokens.{}]{}", label, shown, TokensOf(omitted),
                       truncHint(hint), withTail ? "\n\n" : "");
}

std::string Truncate(std::string_view text, const TruncateOptions& options) {
    const auto limit = options.MaxRunes;
    // Tested before the length, so even an empty text yields the marker here.
    if (limit <= 0)
        return fmt::format("{} omitted ~{} tokens.{}]", options.OmittedText, ApproximateTokens(text),
                           truncHint(options.HintText));
    // A character takes at least one byte, so few enough bytes spare the count.
    if (std::ssize(text) <= limit) return std::string(text);
    const auto runes = RuneCount(text);
    if (runes <= limit) return std::string(text);

    // Rounds down and leaves the rest to the tail, so both always add up to the limit: 3 at 75
    // percent gives 2 and 1.
    const auto head = options.KeepTail ? limit * options.HeadPercent / 100 : limit;
    const auto tail = limit - head;
    std::string out(text::CutRunes(text, head));
    out += TruncMarker(options.Label, head, tail, runes - limit, options.KeepTail, options.HintText);
    if (tail > 0) out += LastRunes(text, tail);
    return out;
}

}  // namespace assistant

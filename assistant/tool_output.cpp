#include "assistant/tool_output.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include "assistant/saved_outputs.h"
#include "assistant/truncate.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::int64_t markerRunes = 300;  // with a saved file's path

// Whether the text of the passage is all that there is.
bool isWhole(const Passage& passage, std::string_view text) {
    if (passage.FirstLine == 0) return passage.Missing == 0;
    const auto ends = std::ranges::count(text, '\n') - (text.ends_with('\n') ? 1 : 0);
    return text.empty() || passage.FirstLine + ends >= passage.LastLine;
}

// Short ones get what they need, and leave the rest to the long ones.
std::vector<std::int64_t> fairShares(const std::vector<std::int64_t>& wanted, std::int64_t room) {
    std::vector<std::size_t> order(wanted.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&](std::size_t i) { return wanted[i]; });
    std::vector<std::int64_t> shares(wanted.size());
    auto left = std::ssize(wanted);
    for (const auto i : order) {
        shares[i] = std::min(wanted[i], std::max<std::int64_t>(room, 0) / left--);
        room -= shares[i];
    }
    return shares;
}

}  // namespace

ToolOutput::ToolOutput(std::string tool, ToolResult from, std::string saveIn)
    : tool(std::move(tool)), result(std::move(from)), saveIn(std::move(saveIn)) {
    result.Images.clear();
    if (result.Passages.empty()) result.Passages.push_back({.Length = result.Content.size()});
}

void ToolOutput::Add(std::string_view paragraph) {
    if (!paragraph.empty()) after += fmt::format("\n\n{}", paragraph);
}

std::string ToolOutput::Within(std::int64_t runes) {
    const std::string_view content = result.Content;
    std::vector<std::string_view> texts;
    std::vector<std::int64_t> lengths;
    auto around = RuneCount(content) + RuneCount(after);
    bool whole = around <= runes;
    for (const auto& passage : result.Passages) {
        const auto text = texts.emplace_back(content.substr(passage.Begin, passage.Length));
        const auto length = RuneCount(text);
        around -= length;
        lengths.push_back(length + (isWhole(passage, text) ? 0 : markerRunes));
        whole = whole && lengths.back() == length;
    }
    if (whole) return result.Content + after;

    const auto shares = fairShares(lengths, runes - around);
    std::string out;
    std::size_t taken = 0;
    for (std::size_t i = 0; i < texts.size(); i++) {
        const auto& passage = result.Passages[i];
        out += content.substr(taken, passage.Begin - taken);
        taken = passage.Begin + passage.Length;
        if (shares[i] == lengths[i] && isWhole(passage, texts[i]))
            out += texts[i];
        else
            out += shorten(passage, texts[i], shares[i]);
    }
    out += content.substr(taken);
    return out + after;
}

std::string ToolOutput::shorten(const Passage& passage, std::string_view text, std::int64_t runes) {
    runes = std::max<std::int64_t>(runes - markerRunes, 1);
    if (passage.FirstLine > 0) {
        const auto start = text::CutRunes(text, runes);
        if (const auto end = start.rfind('\n'); end != start.npos) {
            const auto shown = start.substr(0, end + 1);
            const auto next = passage.FirstLine + std::ranges::count(shown, '\n');
            return fmt::format(
                "{}[Lines {} to {} are shown, and the text goes on to line {}. Go on with {}start={}.]", shown,
                passage.FirstLine, next - 1, passage.LastLine,
                passage.File.empty() ? "" : fmt::format("read, path={}, ", text::Quote(passage.File)), next);
        }
    }
    const auto hint = passage.FirstLine > 0 ? std::string(NarrowerHint) : savedHint();
    const auto head = runes * 3 / 4, tail = runes - head;
    std::string out(text::CutRunes(text, head));
    out += TruncMarker("tool output", head, tail, RuneCount(text) - runes + passage.Missing, true, hint);
    return out.append(LastRunes(text, tail));
}

// Saves the whole, the first time that something is left out. What the tool had no room for is in no file but
// its own.
std::string ToolOutput::savedHint() {
    const bool whole = std::ranges::all_of(result.Passages, [](const auto& each) { return each.Missing == 0; });
    if (result.SavedAt.empty() && whole && !saveIn.empty())
        if (const auto file = NewSavedOutput(std::exchange(saveIn, ""), tool))
            if (files::WriteAll(file->File.Number(), file->Path, result.Content)) result.SavedAt = file->Path;
    if (result.SavedAt.empty()) return std::string(NarrowerHint);
    return fmt::format("{} saved at {}: search it, or read a part of it",
                       result.SavedWhole ? "The complete output is" : "The beginning of the output is",
                       result.SavedAt);
}

}  // namespace assistant

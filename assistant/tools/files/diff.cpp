#include "assistant/tools/files/diff.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t maxFileLines = 4000;  // the table grows with their square
constexpr std::size_t maxShownLines = 240;
constexpr std::size_t contextLines = 3;

using lines = std::span<const std::string_view>;

struct diffOp {
    char Kind;  // ' ', '-' or '+'
    std::string_view Text;
};

struct diffHunk {
    std::size_t BeforeStart = 0, BeforeCount = 0, AfterStart = 0, AfterCount = 0;
    std::span<const diffOp> Lines;
};

void appendAll(std::vector<diffOp>& script, char kind, lines texts) {
    for (const auto line : texts) script.push_back({kind, line});
}

void appendLcsOps(std::vector<diffOp>& script, lines before, lines after) {
    // How many lines the two have in common from there on.
    std::vector<std::uint16_t> table((before.size() + 1) * (after.size() + 1));
    auto common = [&](std::size_t i, std::size_t j) -> auto& { return table[i * (after.size() + 1) + j]; };
    for (auto i = before.size(); i-- > 0;)
        for (auto j = after.size(); j-- > 0;)
            common(i, j) =
                before[i] == after[j] ? common(i + 1, j + 1) + 1 : std::max(common(i + 1, j), common(i, j + 1));

    std::size_t i = 0, j = 0;
    while (i < before.size() && j < after.size()) {
        if (before[i] == after[j]) {
            script.push_back({' ', before[i++]});
            j++;
        } else if (common(i + 1, j) < common(i, j + 1)) {
            script.push_back({'+', after[j++]});
        } else {
            script.push_back({'-', before[i++]});
        }
    }
    appendAll(script, '-', before.subspan(i));
    appendAll(script, '+', after.subspan(j));
}

std::vector<diffOp> diffOps(lines before, lines after) {
    const auto shorter = std::min(before.size(), after.size());
    std::size_t prefix = 0, suffix = 0;
    while (prefix < shorter && before[prefix] == after[prefix]) prefix++;
    while (prefix + suffix < shorter && before.rbegin()[suffix] == after.rbegin()[suffix]) suffix++;
    auto middle = [&](lines all) { return all.subspan(prefix, all.size() - prefix - suffix); };

    std::vector<diffOp> script;
    appendAll(script, ' ', before.first(prefix));
    appendLcsOps(script, middle(before), middle(after));
    appendAll(script, ' ', before.last(suffix));
    return script;
}

// Hunks are not merged: the context of one may repeat lines that closed the one before.
std::vector<diffHunk> diffHunks(std::span<const diffOp> script) {
    std::vector<diffHunk> hunks;
    std::size_t at = 0, before = 0, after = 0;
    auto advance = [&] {
        if (script[at].Kind != '+') before++;
        if (script[at].Kind != '-') after++;
        at++;
    };
    while (at < script.size()) {
        if (script[at].Kind == ' ') {
            advance();
            continue;
        }
        const auto leading = std::min(at, contextLines);
        const auto first = at - leading;
        diffHunk hunk{.BeforeStart = before - leading, .AfterStart = after - leading};
        for (std::size_t unchanged = 0; at < script.size() && unchanged < contextLines; advance())
            unchanged = script[at].Kind == ' ' ? unchanged + 1 : 0;
        hunk.BeforeCount = before - hunk.BeforeStart;
        hunk.AfterCount = after - hunk.AfterStart;
        hunk.Lines = script.subspan(first, at - first);
        hunks.push_back(hunk);
    }
    return hunks;
}

}  // namespace

std::string UnifiedDiff(std::string_view path, std::string_view before, std::string_view after) {
    if (before == after) return {};
    const auto oldLines = text::Split(before, "\n"), newLines = text::Split(after, "\n");
    if (oldLines.size() > maxFileLines || newLines.size() > maxFileLines)
        return fmt::format("({} is too large to diff here: {} lines before, {} after)", path, oldLines.size(),
                           newLines.size());

    const auto script = diffOps(oldLines, newLines);
    const auto truncated = fmt::format("\n... (diff truncated; read {} to see the rest)", path);
    auto diff = fmt::format("--- {0}\n+++ {0}", path);
    std::size_t shown = 0;
    for (const auto& hunk : diffHunks(script)) {
        if (shown == maxShownLines) return diff + truncated;
        diff += fmt::format("\n@@ -{},{} +{},{} @@", hunk.BeforeStart + 1, hunk.BeforeCount,
                            hunk.AfterStart + 1, hunk.AfterCount);
        for (const auto& line : hunk.Lines) {
            if (shown++ == maxShownLines) return diff + truncated;
            diff += fmt::format("\n{}{}", line.Kind, line.Text);
        }
    }
    return diff;
}

}  // namespace tools

#include "orchestrator/relay/thought_tags.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace orchestrator {
namespace {

constexpr std::string_view opening = "<think>", closing = "</think>", blanks = " \t\r\n";

// How much of the end may be the beginning of the closing tag.
std::size_t begunClosing(std::string_view text) {
    auto size = std::min(text.size(), closing.size() - 1);
    while (!closing.starts_with(text.substr(text.size() - size))) size--;
    return size;
}

}  // namespace

thoughtTags::parts thoughtTags::Take(std::string_view piece) {
    held += piece;
    parts out;
    if (now == state::begin) {
        const auto start = std::min(held.find_first_not_of(blanks), held.size());
        const auto begun = std::string_view(held).substr(start);
        if (begun.size() < opening.size() && opening.starts_with(begun)) return out;
        found = begun.starts_with(opening);
        now = found ? state::thoughts : state::answer;
        if (found) held.erase(0, start + opening.size());
    }
    if (now == state::thoughts) {
        const auto end = held.find(closing);
        const auto size = end == held.npos ? held.size() - begunClosing(held) : end;
        out.thinking = held.substr(0, size);
        held.erase(0, end == held.npos ? size : size + closing.size());
        if (end == held.npos) return out;
        now = state::gap;
    }
    if (now == state::gap) {
        held.erase(0, held.find_first_not_of(blanks));
        if (!held.empty()) now = state::answer;
    }
    out.text = std::exchange(held, {});
    return out;
}

thoughtTags::parts thoughtTags::Finish() {
    auto rest = std::exchange(held, {});
    return now == state::thoughts ? parts{.thinking = std::move(rest)} : parts{.text = std::move(rest)};
}

std::string withThoughts(std::string_view thinking, std::string_view text) {
    return fmt::format("{}{}{}\n\n{}", opening, thinking, closing, text);
}

}  // namespace orchestrator

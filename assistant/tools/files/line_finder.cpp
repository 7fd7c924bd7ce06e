#include "assistant/tools/files/line_finder.h"

#include <re2/filtered_re2.h>

#include <algorithm>
#include <cstring>

#include "base/text.h"

namespace tools {
namespace {

constexpr int shortestClue = 3;
constexpr std::size_t maxClues = 6;  // each costs a pass over the text

RE2::Options withinOneLine() {
    RE2::Options options(RE2::Quiet);
    options.set_never_nl(true);
    return options;
}

std::string forWholeText(const std::string& pattern) {
    // What asks for the text's own ends means each line's. The empty pattern makes every line a candidate.
    const RE2 textEnds(R"(\\[Az]|\(\?[a-zU]*-[a-zU]*m)");
    return RE2::PartialMatch(pattern, textEnds) ? "" : "(?m)" + pattern;
}

bool isAscii(std::string_view word) {
    return std::ranges::all_of(word, [](unsigned char byte) { return byte < 0x80; });
}

// Pieces of plain text without all of which the pattern can't match, as few and as long as can be.
std::vector<std::string> cluesOf(const std::string& pattern) {
    re2::FilteredRE2 filter(shortestClue);
    int id = 0;
    if (filter.Add(pattern, RE2::Quiet, &id) != RE2::NoError) return {};
    std::vector<std::string> pieces;
    filter.Compile(&pieces);

    std::vector<int> byLength(pieces.size()), spare, possible;
    for (std::size_t i = 0; i < pieces.size(); i++) byLength[i] = static_cast<int>(i);
    std::ranges::stable_sort(byLength, {}, [&](int piece) { return pieces[piece].size(); });
    std::vector<std::string> clues;
    for (const int piece : byLength) {
        // A piece can be spared when it makes no match possible together with those spared before.
        spare.push_back(piece);
        filter.AllPotentials(spare, &possible);
        if (possible.empty()) continue;
        spare.pop_back();
        clues.push_back(pieces[piece]);
        if (clues.size() > maxClues || !isAscii(clues.back())) return {};
    }
    return clues;
}

using block = unsigned char __attribute__((vector_size(16)));

block blockAt(const char* at) {
    block bytes;
    std::memcpy(&bytes, at, sizeof bytes);
    return bytes;
}

// In any letter case. It may take a few other characters for one another: that only costs time.
bool holds(std::string_view text, std::string_view clue) {
    constexpr unsigned char lower = 0x20;
    auto within = [&](std::string_view part) {
        return !std::ranges::search(part, clue, [](char a, char b) {
                    return (a | lower) == (b | lower);
                }).empty();
    };
    const auto last = clue.size() - 1, middle = last / 2, reach = last + sizeof(block);
    auto agree = [&](const char* at, std::size_t offset) {
        return (blockAt(at + offset) | lower) == static_cast<unsigned char>(clue[offset] | lower);
    };
    // Sixteen places at a time, by three of the clue's bytes.
    for (; text.size() >= reach; text.remove_prefix(sizeof(block))) {
        const auto likely = agree(text.data(), 0) & agree(text.data(), middle) & agree(text.data(), last);
        std::uint64_t halves[2];
        std::memcpy(halves, &likely, sizeof halves);
        if ((halves[0] | halves[1]) && within(text.substr(0, reach))) return true;
    }
    return within(text);
}

}  // namespace

LineFinder::LineFinder(const std::string& pattern)
    : inLine(pattern, RE2::Quiet), inText(forWholeText(pattern), withinOneLine()), clues(cluesOf(pattern)) {}

base::Result<> LineFinder::Check() const {
    if (!inLine.ok()) return base::Error(inLine.error());
    if (!inText.ok()) return base::Error(inText.error());
    return {};
}

bool LineFinder::MayMatch(std::string_view text) const {
    // The long s and the Kelvin sign count as "s" and "k" where letter case doesn't.
    return clues.empty() || std::ranges::any_of(clues, [&](const auto& clue) { return holds(text, clue); }) ||
           text.contains("\u017F") || text.contains("\u212A");
}

void LineFinder::Find(std::string_view text,
                      const std::function<bool(std::size_t, std::string_view)>& found) const {
    if (!MayMatch(text)) return;
    std::string plain;  // "$" doesn't match before a carriage return
    if (text.contains('\r')) {
        plain = text::ReplaceAll(text.ends_with('\r') ? std::string(text) + '\n' : text, "\r\n", "\n");
        text = plain;
    }

    std::size_t number = 1;
    for (re2::StringPiece match; !text.empty(); number++) {
        if (!inText.Match(text, 0, text.size(), RE2::UNANCHORED, &match, 1)) return;
        const auto before = text.substr(0, static_cast<std::size_t>(match.data() - text.data()));
        number += static_cast<std::size_t>(std::ranges::count(before, '\n'));
        text.remove_prefix(before.rfind('\n') + 1);
        if (text.empty()) return;  // behind the last line feed there is no line

        const auto line = text.substr(0, text.find('\n'));
        if (RE2::PartialMatch(line, inLine) && !found(number, line)) return;
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
}

}  // namespace tools

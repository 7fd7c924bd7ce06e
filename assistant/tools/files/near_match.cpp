#include "assistant/tools/files/near_match.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/text.h"

namespace tools {
namespace {

// A text without its blanks, and with one kind of quote and of dash.
struct plainText {
    explicit plainText(std::string_view from) {
        for (std::size_t at = 0; at < from.size();) {
            const auto rune = text::FirstRune(from.substr(at));
            if (!text::IsSpace(rune.Value)) {
                const auto before = Text.size();
                add(rune, from.substr(at, rune.Size));
                Places.resize(Places.size() + Text.size() - before, at);
            }
            at += rune.Size;
        }
    }

    std::string Text;
    std::vector<std::size_t> Places;  // of each of its bytes in the original

private:
    void add(const text::Rune& rune, std::string_view bytes) {
        constexpr std::u32string_view single = U"\u2018\u2019\u201A\u201B\u2032`",
                                      twofold = U"\u201C\u201D\u201E\u201F\u2033\u00AB\u00BB",
                                      dashes = U"\u2010\u2011\u2012\u2013\u2014\u2015\u2212";
        if (single.contains(rune.Value))
            Text += '\'';
        else if (twofold.contains(rune.Value))
            Text += '"';
        else if (dashes.contains(rune.Value))
            Text += '-';
        else
            Text += bytes;
    }
};

}  // namespace

std::optional<NearMatch> FindNearMatch(std::string_view content, std::string_view wanted) {
    const plainText all(content), part(wanted);
    const auto at = part.Text.empty() ? std::string::npos : all.Text.find(part.Text);
    if (at == std::string::npos) return std::nullopt;
    const auto first = all.Places[at], last = all.Places[at + part.Text.size() - 1];
    const auto begin = first == 0 ? 0 : content.rfind('\n', first - 1) + 1;  // npos + 1 is 0
    const auto lineOf = [&](std::size_t place) {
        return static_cast<std::size_t>(std::ranges::count(content.substr(0, place), '\n')) + 1;
    };
    return NearMatch{lineOf(first), lineOf(last),
                     content.substr(begin, std::min(content.find('\n', last), content.size()) - begin)};
}

}  // namespace tools

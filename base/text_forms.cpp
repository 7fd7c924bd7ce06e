#include "base/text_forms.h"

namespace base::text {

std::string OneLine(std::string_view text) {
    std::string out;
    for (const auto word : Words(text)) out.append(out.empty() ? "" : " ").append(word);
    return out;
}

std::string VisibleName(std::string_view name) {
    return ReplaceAll(ReplaceAll(Visible(name), "\n", "^J"), "\t", "^I");
}

std::string Abridge(std::string_view text, std::size_t runes, std::string_view mark) {
    const auto kept = CutRunes(text, runes);
    return std::string(kept).append(kept.size() < text.size() ? mark : "");
}

std::string AbridgeBytes(std::string_view text, std::size_t bytes, std::string_view mark) {
    if (text.size() <= bytes) return std::string(text);
    return std::string(CutBytes(text, bytes)).append(mark);
}

std::string Fit(std::string_view text, std::size_t most, std::string_view mark) {
    return CountRunes(text) <= most ? std::string(text) : Abridge(text, most - CountRunes(mark), mark);
}

std::string FitBytes(std::string_view text, std::size_t most) {
    constexpr std::string_view mark = "…";
    if (text.size() <= most) return std::string(text);
    return std::string(Trim(CutBytes(text, most - mark.size()))).append(mark);
}

std::string PlainName(std::string_view text, char instead) {
    std::string name;
    for (; !text.empty(); text.remove_prefix(FirstRune(text).Size)) {
        const char c = text.front();
        const bool plain =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
        name += plain ? c : instead;
    }
    return name;
}

std::string LowerAscii(std::string_view text) {
    std::string out(text);
    for (char& c : out)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return out;
}

}  // namespace base::text

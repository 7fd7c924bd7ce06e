#include "desktop/ui/automations/wording.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/one_line.h"

namespace ui {

std::string Clip(std::string_view text, std::size_t most) {
    const auto folded = text::OneLine(text);
    return text::CountRunes(folded) <= most ? folded : std::string(text::CutRunes(folded, most - 1)) + "…";
}

std::string Sentence(std::string_view text) {
    std::string sentence(text::Trim(text));
    if (!sentence.empty() && sentence[0] >= 'a' && sentence[0] <= 'z') sentence[0] -= 'a' - 'A';
    return sentence.ends_with('.') ? sentence : sentence + ".";
}

std::string FencedData(std::string_view heading, std::string_view language, std::string_view data) {
    std::size_t longest = 2, run = 0;
    for (const char c : data) {
        run = c == '`' ? run + 1 : 0;
        longest = std::max(longest, run);
    }
    const std::string fence(longest + 1, '`');
    return fmt::format("{}\n{}{}\n{}\n{}", heading, fence, language,
                       data.substr(0, data.find_last_not_of('\n') + 1), fence);
}

}  // namespace ui

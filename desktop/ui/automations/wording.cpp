#include "desktop/ui/automations/wording.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text_forms.h"

namespace ui {

std::string Clip(std::string_view text, std::size_t most) { return text::Fit(text::OneLine(text), most); }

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

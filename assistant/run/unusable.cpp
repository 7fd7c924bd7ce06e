#include "assistant/run/unusable.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"

namespace assistant {

std::string CallWrittenAsText(std::string_view answer, const std::vector<std::string>& offered) {
    static const RE2 opening(
        R"re(^(?:<\|?tool_calls?(?:_begin)?\|?>|<function_calls?>|<function=|<invoke |\[TOOL_CALLS\]|)re"
        R"re((?:```\w*\s*)?\[?\s*\{\s*(?:"type"\s*:\s*"function"\s*,\s*)?(?:"function"\s*:\s*\{\s*)?)re"
        R"re("name"\s*:\s*"[\w.-]+"\s*,\s*"(?:arguments|parameters)"\s*:))re");
    // In the order in which they stand in the text, the name comes before the arguments or is marked as such.
    static const RE2 name(
        R"re((?:"name"\s*:\s*"|<function=|<invoke name="|\[TOOL_CALLS\]\s*|<tool_call>\s*)([A-Za-z_][\w.-]*))re");
    answer = text::Trim(answer);
    if (answer.empty() || !std::string_view("]>}`").contains(answer.back()) ||
        !RE2::PartialMatch(answer, opening))
        return "";
    std::string called;
    for (re2::StringPiece rest(answer.data(), answer.size()); RE2::FindAndConsume(&rest, name, &called);)
        if (std::ranges::count(offered, called) > 0) return called;
    return "";
}

bool AsksSomething(std::string_view answer) {
    constexpr std::size_t lastWords = 400;  // a choice of answers may follow the question
    static const RE2 question(R"([?？؟][*_"'”’»)\]`]*(?:\s|$))");
    const auto runes = text::CountRunes(answer);
    const auto end = answer.substr(text::CutRunes(answer, runes - std::min(runes, lastWords)).size());
    return RE2::PartialMatch(end, question);
}

}  // namespace assistant

// Text on one line.
#pragma once
#include <string>
#include <string_view>

#include "base/text.h"

namespace base::text {

// The words of the text, with one blank between them.
inline std::string OneLine(std::string_view text) {
    std::string out;
    for (const auto word : Words(text)) out.append(out.empty() ? "" : " ").append(word);
    return out;
}

}  // namespace base::text

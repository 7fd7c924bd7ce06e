/*
 * Checks Truncate with one text and five limits, comparing the whole result including the marker.
 */
#include "assistant/truncate.h"

#include <gtest/gtest.h>

namespace assistant {
namespace {

TEST(Truncate, CutsBetweenCharactersAndSaysWhatIsMissing) {
    // The text has 6 characters in 13 bytes, so a limit of 6 passes only if characters are
    // counted. With a limit of 1, 75 percent rounds to no head, and the 5 omitted characters make
    // 2 tokens.
    const struct {
        TruncateOptions How;
        std::string_view Want;
    } cases[] = {
        {{.MaxRunes = 6}, "äöüßé€"},
        {{.MaxRunes = 5, .Label = "page", .HintText = " "},
         "äöüßé\n\n[page truncated: showing first ~2 tokens; omitted ~1 tokens.]"},
        {{3, true, 75, "log", "Ask less"},
         "äö\n\n[log truncated: showing first ~1 tokens and last ~1 tokens; omitted ~1 tokens. Ask "
         "less.]\n\n€"},
        {{1, true, 75, "log", "Ask less."},
         "\n\n[log truncated: showing first ~0 tokens and last ~1 tokens; omitted ~2 tokens. Ask less.]\n\n€"},
        {{.MaxRunes = -4, .HintText = "Ask less.", .OmittedText = "[full;"},
         "[full; omitted ~2 tokens. Ask less.]"},
    };
    for (const auto& c : cases) EXPECT_EQ(Truncate("äöüßé€", c.How), c.Want) << c.How.MaxRunes;
}

}  // namespace
}  // namespace assistant

#include "assistant/run/context/pruning.h"

#include <gmock/gmock.h>

namespace assistant {
namespace {

using namespace testing;

sdk::Message output(std::string tool, std::size_t length) {
    return {.Role = "tool", .Content = "a\nb\n" + std::string(length - 4, 'c'), .ToolName = std::move(tool)};
}

TEST(MicroCompact, ClearsOnlyOldOutputThatCanBeHadAgain) {
    Messages messages{output("write", 500), output("read", 199), output(" bash ", 200)};
    messages.insert(messages.end(), 7, output("read", 500));
    const auto result = MicroCompact(messages, 0);
    EXPECT_EQ(result.Cleared, 2);
    EXPECT_EQ(result.SavedTokens, (50 - 30) + (125 - 30));
    EXPECT_EQ(result.Messages[2].Content,
              "[Earlier tool output cleared to free context. Re-run the tool if you need this detail again.] "
              "( bash  output, ~3 lines)");
    for (const auto kept : {0, 1, 4, 9}) EXPECT_EQ(result.Messages[kept].Content, messages[kept].Content);
    EXPECT_FALSE(MicroCompact(result.Messages, 6).Changed());
}

TEST(PruneImages, KeepsTheNewestWithinTheLimits) {
    const struct {
        std::vector<std::size_t> Sizes;
        ImageLimits Limits;
        std::string_view Want;  // kept, pruned, or left out of the upload
    } cases[] = {
        {{9, 9, 9, 9, 9}, EveryRequest, "pkkkk"}, {{9, 1'000'000, 1'000'000}, EveryRequest, "ppk"},
        {{9, 3'000'000}, EveryRequest, "pk"},     {{9, 1'125'000}, SmallUploads, "pk"},
        {{9, 1'125'001}, SmallUploads, "pu"},     {{9, 9}, NoImages, "pu"},
    };
    for (const auto& c : cases) {
        Messages messages;
        for (const auto size : c.Sizes) messages.push_back({.Images = {{std::string(size, '?')}}});
        PruneImages(messages, c.Limits);
        std::string got;
        for (const auto& message : messages) {
            if (!message.Images.empty()) got += 'k';
            if (message.Content.starts_with("[An earlier screenshot was here")) got += 'p';
            if (message.Content.starts_with("[The screenshot attached here is left out")) got += 'u';
        }
        EXPECT_EQ(got, c.Want);
    }
}

TEST(PruneImages, TheNoteCountsThePictures) {
    Messages messages{{.Content = "Three windows.", .Images = {{"a"}, {"bb"}, {"c"}}}};
    EXPECT_EQ(PruneImages(messages, NoImages).Bytes, 4);
    EXPECT_THAT(messages[0].Content,
                StartsWith("Three windows.\n\n[The 3 screenshots attached here are left out"));
}

}  // namespace
}  // namespace assistant

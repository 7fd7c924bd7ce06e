/*
 * Checks the guesses against what they stand for. A request's estimate is compared with that of
 * its JSON written out in full, and a Transcript, after each change, with a request built anew
 * from all its messages. The window tests pin the budgets derived from a window's size, and which
 * source for that size wins: the model's options, the configuration, or prompts seen to be
 * accepted.
 */
#include "assistant/run/context/estimate.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/run/context/pruning.h"
#include "assistant/run/context/transcript.h"
#include "assistant/run/context/window.h"
#include "testing/model.h"

namespace assistant {
namespace {

using namespace std::string_literals;

TEST(Estimates, PicturesCountByTheirSize) {
    // The s suffix keeps the zero bytes, at the first of which a plain literal would end.
    const auto png = "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\x07\x80\0\0\x04\x38\x08\x02\0\0\0\x67\xb1\x56\x14"s;
    EXPECT_EQ(EstimateImageTokens({{png}}), 2'764);
    // Bytes that can't be measured cost the flat 3,000; an empty picture costs nothing.
    EXPECT_EQ(EstimateImageTokens({{"no picture"}, {""}}), 3'000);
}

TEST(Estimates, ARequestCountsAsItsJson) {
    const sdk::Tools tools{{.Type = "function", .Function = {.Name = "read"}}};
    // Of four lengths, so that no miscounted character hides in the rounding.
    for (std::string said = "größer \"als\"\n"; said.size() < 19; said += '!') {
        // The text has two letters of two bytes each, and quotes and a line break that JSON
        // escapes, so counting bytes or unescaped text would give a wrong length.
        const Messages messages{{"user", said},
                                {.Role = "assistant", .ToolCalls = {test::Call("read", {{"a", 1}})}}};
        const Messages all{{"system", "Be brief."}, messages[0], messages[1]};
        EXPECT_EQ(EstimateRequestTokens(" Be brief.\n", messages, tools, "json"),
                  EstimateTokens(fmt::format(R"({{"messages":{},"tools":{},"format":"json"}})",
                                             json::Write(all), json::Write(tools))));
        // A format that is not JSON, no tools and an empty prompt must leave no trace in the
        // count.
        EXPECT_EQ(EstimateRequestTokens("", messages, {}, "no json"),
                  EstimateTokens(fmt::format(R"({{"messages":{}}})", json::Write(messages))));
    }
}

TEST(Transcript, KeepsTheRequestAndItsSizeAsIfBuiltAnew) {
    Transcript transcript(Messages{{"system", "Be brief."}});
    const auto check = [&] {
        auto sent = AsSent(transcript.All());
        sent.insert(sent.begin(), {"system", "Be brief."});
        // Compared inside EXPECT_TRUE, so a failure prints the number of messages and not
        // megabytes of picture bytes.
        EXPECT_TRUE(json::Write(transcript.Request().Messages) == json::Write(sent)) << sent.size();
        // The transcript's size leaves out the system prompt, although its request carries it.
        EXPECT_EQ(transcript.Size().Tokens("", {}, ""), EstimateRequestTokens("", transcript.All(), {}, ""));
    };
    // The size of a picture; 0 stands for a long tool output without one. The order makes pictures
    // pile up, so that earlier messages change too.
    for (const auto bytes : {9, 9, 0, 9, 9, 9, 1'000'000, 0, 1'000'000, 3'000'000, 9}) {
        sdk::Message message{.Role = "tool", .Content = std::string(bytes == 0 ? 80'000 : 10, 'x')};
        if (bytes > 0) message.Images.push_back({std::string(bytes, '?')});
        transcript.Append(message);
        check();
    }
    transcript.Replace({{"user", "Anew."}});
    check();
}

TEST(Windows, Budgets) {
    const struct {
        std::int64_t Window, Input, CompactAt, Recent;
    } cases[] = {{0, 0, 0, 32'000},
                 {10, 7, 6, 3},
                 {32'768, 22'938, 20'644, 11'469},
                 {131'072, 91'751, 82'575, 32'000},
                 {200'000, 140'000, 126'000, 35'000},
                 {1'000'000, 936'000, 842'400, 234'000}};
    // The threshold of 1.5 is out of range and falls back to 0.9: 140,000 gives 126,000. Recent
    // messages get a quarter of the input, but at least 32,000, and at most half in a small
    // window: 22,938 gives 11,469.
    for (const auto& c : cases)
        EXPECT_EQ(std::tuple(InputBudget(c.Window), CompactAtTokens(c.Window, 1.5), KeepRecentTokens(c.Window)),
                  std::tuple(c.Input, c.CompactAt, c.Recent));
    EXPECT_EQ(CompactAtTokens(200'000, 1), 140'000);
}

TEST(Windows, OnlyAGuessIsRaisedByWhatWasAccepted) {
    ObservedWindows seen;
    seen.RecordAcceptedPrompt(" large:cloud", 100'000);
    seen.RecordAcceptedPrompt("large", 50'000);
    const auto window = [&](const char* model, ModelOptions options, std::int64_t configured) {
        return seen.EffectiveContextWindow(model, ResolvedContextWindow(options, configured));
    };
    // The name counts without spaces and ":cloud", and the later, smaller prompt doesn't lower the
    // record. A quarter is added to it: 100,000 gives 125,000.
    EXPECT_EQ(window("large", {}, 0), 125'000);
    EXPECT_EQ(window("small", json::Object{{"num_ctx", "many"}}, 0), 32'768);
    EXPECT_EQ(window("large", {}, 64'000), 64'000);
    // The model's own option beats the configured window, and its fraction is cut off.
    EXPECT_EQ(window("large", json::Object{{"num_ctx", 8192.7}}, 64'000), 8'192);
}

}  // namespace
}  // namespace assistant

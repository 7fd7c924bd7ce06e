/*
 * Checks what a compaction keeps, what it asks the model and what it makes of the answer.
 * Conversations are written as strings of letters: conversation() turns them into messages,
 * compact() runs them through a new SimpleCompactor against a scripted model, and letters() turns
 * the outcome back into a string to compare. What was asked is read from the model's recorded
 * requests. An answer must be scripted before the compact() that needs it, and a change to the
 * shared request lasts until the end of its test.
 */
#include "assistant/run/context/compactor.h"

#include <gmock/gmock.h>

#include "net/client.h"
#include "sdk/chat_failure.h"
#include "sdk/error.h"
#include "testing/model.h"

namespace assistant {
namespace {

using namespace testing;

class Compactors : public Test {
protected:
    // A letter for each message: its role's first. A capital one has 1,000 tokens.
    static Messages conversation(std::string_view letters) {
        // at() throws on a letter that is not here, so a mistyped conversation fails its test.
        const std::map<char, std::string> roles{
            {'s', "system"}, {'u', "user"}, {'a', "assistant"}, {'t', "tool"}};
        Messages messages;
        for (const char letter : letters)
            messages.push_back(
                {roles.at(std::tolower(letter)), std::string(std::isupper(letter) ? 4'000 : 1, letter)});
        return messages;
    }
    // The same letters; "+" is a summary.
    static std::string letters(const Messages& messages) {
        std::string out;
        // A summary is a call and its result; the call is passed over so that the pair gives a
        // single "+".
        for (const auto& message : messages)
            if (!IsCompactionToolCall(message)) out += IsCompactionSummary(message) ? '+' : message.Content[0];
        return out;
    }
    base::Result<CompactionResult> compact(const Messages& messages, std::int64_t window = 200'000) {
        // Made anew for each call, so that a test can change the window or take the model away in
        // between. The wait returns at once, so retries cost no time.
        SimpleCompactor compactor(model,
                                  {.ContextWindowTokens = window, .Wait = [](auto&&...) { return true; }});
        // Borrowed: the caller's messages must live until MaybeCompact returns.
        request.Messages = messages;
        return compactor.MaybeCompact(ctx, request);
    }
    std::string prompt() const { return model->Requests().back().Messages.at(1).Content; }

    base::Context ctx;
    std::shared_ptr<test::Model> model = std::make_shared<test::Model>();
    // Forced, since a few one-letter messages are far from due in a window of 200,000.
    CompactionRequest request{.Model = "large", .Force = true};
};

// Without figures the last three turns stay, a turn running from one user message to the next; of
// two turns the older is still summarised. KeepTokens counts from the end: 2,500 holds two turns
// of about 1,000 tokens, not a third. 3,500 cuts into a single long turn and keeps its last three
// results with their calls. With 1,500 only the last T would fit, but the call before it has two
// results, so nothing stays.
TEST_F(Compactors, KeepTheLastTurnsOrWhatFitsOfThem) {
    const struct {
        std::string_view Given;
        std::int64_t KeepTokens;
        std::optional<int> KeepTurns;
        std::int64_t Window;
        std::string_view Want;
    } cases[] = {
        {"suauauaua", 0, {}, 200'000, "s+uauaua"},
        {"uaua", 0, {}, 200'000, "+ua"},
        {"uauaua", 0, 1, 200'000, "+ua"},
        {"uauAuAuA", 2'500, {}, 200'000, "+uAuA"},
        {"uaTaTaTT", 3'500, {}, 200'000, "+aTaTT"},
        {"uaTaTT", 1'500, {}, 200'000, "+"},  // no result without its call
        {"uauaua", -1, {}, 200'000, "+"},
        {"uauaua", 0, 0, 200'000, "+"},
        {"uauaua", 0, {}, 12'000, "+"},
        {"uatat", 0, {}, 200'000, "uatat: nothing to compact"},
        {"s", 0, {}, 200'000, "s: nothing to compact"},
    };
    model->AnswerWith("Much was said.");
    for (const auto& c : cases) {
        request.KeepTokens = c.KeepTokens;
        request.KeepUserTurns = c.KeepTurns;
        const auto result = compact(conversation(c.Given), c.Window).value();
        EXPECT_EQ(letters(result.Messages) + (result.Compacted ? "" : ": " + result.Reason), c.Want) << c.Given;
    }
}

TEST_F(Compactors, DoNothingBeforeItIsDueOrWithoutAClient) {
    // Of 5,000 tokens 3,500 are for input, and nine tenths of that, 3,150, make it due: three
    // answers of 1,000 stay below, four do not.
    request.Force = false;
    EXPECT_FALSE(compact(conversation("uAuAuA"), 5'000)->Due);
    model = nullptr;
    const auto result = compact(conversation("uAuAuAuA"), 5'000).value();
    EXPECT_EQ(std::tuple(result.Due, result.Reason), std::tuple(true, "compaction is unavailable"));
}

TEST_F(Compactors, ASecondSummaryTakesInTheFirst) {
    model->AnswerWith("The first.");
    model->AnswerWith("The second.");
    request.ContinueTask = true;
    // Four messages: the summary's call and result, then the last turn. Index 3 is therefore an
    // answer that the second compaction summarises.
    auto messages = compact(conversation("uaua"))->Messages;
    // Worded like a summary, but with the user's role, so it has to count as a turn and stay.
    messages.push_back({.Role = "user", .Content = "Conversation summary:\nof our club's meeting"});
    messages[3].Thinking = "secret";
    messages[3].Images = {{"picture"}};
    const auto result = compact(messages).value();
    EXPECT_EQ(CompactionSummaryContent(result.Messages.at(1)), "The second.");
    EXPECT_THAT(result.Messages.at(2).Content, HasSubstr("our club"));  // the person's
    // The first summary goes in front as plain text, without the closing words that ContinueTask
    // added to it.
    EXPECT_THAT(prompt(),
                StartsWith("Previous summary:\nThe first.\n\nConversation to summarise, as JSON:\n[\n  {\n"));
    EXPECT_THAT(prompt(),
                Not(AnyOf(HasSubstr("secret"), HasSubstr("images"), HasSubstr("kovowenlo_compaction"))));
}

TEST_F(Compactors, TakeTheSummaryOutOfTheAnswer) {
    // The analysis has to go before the tags are looked for, or "no" would be taken. A summary
    // left open runs to the end, and an answer without tags counts whole: 20,000 characters are
    // 5,000 tokens, of which 4,096 stay and 904 go.
    const std::pair<std::string, std::string> cases[] = {
        {"<analysis>a <summary>no</summary></analysis>x<summary> one\n\n\n\ntwo </summary>y", "one\n\ntwo"},
        {"<analysis>a</analysis>\n<summary>left open", "left open"},
        {std::string(20'000, 'x'),
         std::string(16'384, 'x') +
             "\n\n[summary truncated: showing first ~4096 tokens; omitted ~904 tokens.]"},
    };
    for (const auto& [answer, want] : cases) {
        model->AnswerWith(answer);
        EXPECT_EQ(compact(conversation("uaua"))->Summary, want);
    }
}

TEST_F(Compactors, AnEmptySummaryIsAskedForWithoutThinking) {
    request.Think = "high";
    // An answer without a summary is asked for again with thinking off; when the model refuses
    // that setting, the third request leaves it unset.
    model->AnswerWith("<analysis>only this</analysis>");
    model->FailAfter("", sdk::ErrThinkingRefused);
    model->AnswerWith("At last.");
    EXPECT_EQ(compact(conversation("uaua"))->Summary, "At last.");
    std::vector<sdk::ThinkValue> asked;
    for (const auto& each : model->Requests()) asked.push_back(each.Think);
    EXPECT_THAT(asked, ElementsAre(sdk::ThinkValue("high"), sdk::ThinkValue(false), sdk::ThinkValue()));

    model->AnswerWith("");
    EXPECT_EQ(compact(conversation("uaua"))->Reason, "summary was empty");
}

TEST_F(Compactors, GiveUpAfterFiveAttemptsAndKeepNothingOfThem) {
    model->FailAfter("Half", base::Error(net::ErrNetwork, "connection reset"));
    EXPECT_EQ(compact(conversation("uaua")).error().Text(), "connection reset");
    EXPECT_THAT(model->Requests(), SizeIs(5));
    // The first attempt breaks off after "Half", which must not end up in front of the next one's
    // text.
    model->FailAfter("Half", base::Error(net::ErrNetwork, "connection reset"));
    model->AnswerWith("Whole.");
    EXPECT_EQ(compact(conversation("uaua"))->Summary, "Whole.");
}

TEST_F(Compactors, TheirOwnRequestFitsTheWindow) {
    model->AnswerWith("Much was said.");
    // The limits are 1,575 and 5,040 tokens, and the conversation has about 8,000, so both
    // requests must be shortened. The small window also gets shorter instructions.
    for (const auto window : {2'500, 8'000}) {
        ASSERT_TRUE(compact(conversation("uATATATAT"), window));
        EXPECT_LT(EstimateSentTokens(model->Requests().back().Messages), CompactAtTokens(window, 0));
        EXPECT_EQ(prompt().contains("9. Next step"), window == 8'000);
    }
}

TEST_F(Compactors, TheirOwnRequestFitsHoweverLongTheChatWas) {
    model->AnswerWith("Much was said.");
    Messages messages{{"user", "The password is TULIP."}};
    // Quotes and line breaks double in length when written as JSON, so a cut by raw length would
    // come out too large. 300 rounds of about 4,000 tokens are six times the largest window.
    const std::string quotes(8'000, '"');
    for (int i = 0; i < 300; i++) {
        const sdk::ToolCall call{"1", {.Name = "write", .Arguments = {{"text", quotes.c_str()}}}};
        messages.push_back({.Role = "assistant", .ToolCalls = {call}});
        messages.push_back({"tool", std::string(8'000, '\n')});
    }
    for (const auto window : {1'000, 4'096, 32'768, 200'000}) {
        ASSERT_TRUE(compact(messages, window));
        EXPECT_LT(EstimateSentTokens(model->Requests().back().Messages), CompactAtTokens(window, 0)) << window;
        // The first message has to survive even in the window of 1,000, where the request must
        // stay below 630 tokens.
        EXPECT_THAT(prompt(), HasSubstr("TULIP")) << window;
    }
}

TEST_F(Compactors, AskWithLessWhereTheModelCountsMore) {
    // As of a text in Chinese, which has four times the tokens that we take it to have.
    model->AnswerWith([](auto&, const sdk::ChatRequest& asked, const auto& frame) -> base::Result<> {
        // 32,768 bytes are about 8,192 tokens by our count, a quarter of the window. The refusal
        // must lead to a shorter request, not to an error.
        if (json::Write(asked).size() < 32'768) return frame({.Message = {"assistant", "Much was said."}});
        return base::Error::Of(sdk::StatusError{400}).WithKind(sdk::ErrContextLength);
    });
    request.KeepUserTurns = 0;
    EXPECT_EQ(compact(conversation("uAuAuAuAuAuAuAuAuAuAuAuAuAuAuAuA"), 32'768)->Summary, "Much was said.");
}

TEST_F(Compactors, CarrySkillsOverOrNameThem) {
    model->AnswerWith("Much was said.");
    // In a window of 12,000 no turn is kept, so both skills would be lost with the summarised
    // part. The small one is carried over whole; the large one, about 1,200 tokens, is only named.
    auto messages = conversation("uatat");
    messages[2].Content = "<skill name=\"small\">";
    messages[4].Content = "<skill name=\"large\">" + std::string(4'800, 'x');
    const auto result = compact(messages, 12'000).value();
    EXPECT_EQ(result.Messages.back().Content, messages[2].Content);
    EXPECT_EQ(
        result.Summary,
        "Much was said.\n\nSkills loaded before this summary whose instructions are no longer in context: "
        "large. Load one again with the skill tool before relying on it.");
}

}  // namespace
}  // namespace assistant

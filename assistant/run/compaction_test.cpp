#include "assistant/run/test_agent.h"
#include "base/text.h"
#include "sdk/chat_failure.h"
#include "sdk/error.h"

namespace assistant {
namespace {

using namespace testing;
using namespace std::chrono_literals;
using test::Call, test::Contents;

std::string tokens(std::size_t count) { return std::string(count * 4, 'x'); }

class Compacting : public test::AgentTest {
protected:
    void addTurns(int count, std::size_t tokensEach) {
        for (int i = 0; i < count; i++) {
            Turn.Messages.push_back({"user", "Question " + std::to_string(i)});
            Turn.Messages.push_back({"assistant", tokens(tokensEach)});
        }
    }
    void addOutputs(int count, std::size_t tokensEach) {
        for (int i = 0; i < count; i++)
            Turn.Messages.push_back({.Role = "tool", .Content = tokens(tokensEach), .ToolName = "read"});
    }
    test::Texts story() const {
        auto lines = Events->Story();
        std::erase_if(lines, [](const auto& line) { return !line.contains("compact") && line != "error"; });
        return lines;
    }
};

TEST_F(Compacting, IsDueWhenTheModelReportsALargePrompt) {
    UseCompactor(100'000).AnswerWith("<summary>They asked.</summary>");
    AddHook(hook_event::PreCompact, "echo before >> " + Home.File("hooks"));
    AddHook(hook_event::PostCompact, "echo after >> " + Home.File("hooks"));
    addTurns(4, 10);
    Model->AnswerWithCalls({Call("read")}, {.PromptEvalCount = 62'999});
    Model->AnswerWithCalls({Call("read")}, {.PromptEvalCount = 63'000});
    Model->AnswerWith("Done.");
    const auto messages = Say();
    EXPECT_THAT(story(), ElementsAre("compaction_started prompt_eval", "compacted prompt_eval"));
    EXPECT_THAT(messages.at(1).Content, StartsWith("Conversation summary:\nThey asked.\n\ncontinue the task"));
    EXPECT_THAT(Contents(Model->WaitForRequest(3).Messages, "user"),
                ElementsAre("Question 2", "Question 3", "Go."));
    const auto told = Events->Of(event::Compacted).at(0);
    EXPECT_EQ(told.Content, "They asked.");
    EXPECT_THAT(told.Messages, SizeIs(messages.size() - 1));
    EXPECT_THAT(Events->Of(event::CompactionProgress), Not(IsEmpty()));
    EXPECT_EQ(files::Read(Home.File("hooks")).value(), "before\nafter\n");
}

TEST_F(Compacting, ClearingOldOutputMayBeEnough) {
    UseCompactor(100'000);
    addOutputs(8, 7'000);
    Turn.KeepRecentToolResults = 2;
    Model->AnswerWithCalls({Call("read")}, {.PromptEvalCount = 64'000});
    Model->AnswerWith("Done.", {.PromptEvalCount = 64'000});  // the next message may be about something else
    EXPECT_THAT(Say().front().Content, StartsWith("[Earlier tool output cleared"));
    EXPECT_THAT(story(), ElementsAre("micro_compacted"));
    EXPECT_EQ(Events->Of(event::MicroCompacted).at(0).Cleared, 6);
}

// The model would answer a log whose middle nobody has read.
TEST_F(Compacting, AMessageThatIsTooLongIsKeptWholeInAFile) {
    UseCompactor(20'000).AnswerWith("<summary>A log.</summary>");
    Model->AnswerWith("Done.");
    const auto words = "Why does it fail?\n" + tokens(100'000) + "\nfatal";
    const auto sent = Say(words).at(0).Content;
    EXPECT_THAT(sent, AllOf(StartsWith("Why does it fail?"), EndsWith("fatal")));
    const auto saved = text::Cut(text::Cut(sent, "saved whole at ").value().second, ": ").value().first;
    EXPECT_EQ(files::Read(std::string(saved)).value(), words);
    EXPECT_THAT(Events->Of(event::Compacted, &Event::Error), ElementsAre(HasSubstr("of 400K characters")));
}

TEST_F(Compacting, OldOutputIsClearedAfterHalfAnHour) {
    auto now = base::Context::Clock::now();
    Options.Now = [&] { return now; };
    addOutputs(3, 100);
    Model->AnswerWith("Done.");
    for (const auto pause : {5h + 0min, 29min}) {
        now += pause;
        Say();
    }
    EXPECT_THAT(story(), IsEmpty());
    now += 30min;
    EXPECT_THAT(Contents(Say(), "tool"),
                ElementsAre(StartsWith("[Earlier"), StartsWith("[Earlier"), tokens(100)));
    EXPECT_THAT(story(), ElementsAre("micro_compacted"));
}

TEST_F(Compacting, AFailureIsToldOnceAndTheTurnGoesOn) {
    UseCompactor(100'000).RefuseWith(503, "busy");
    addTurns(4, 10);
    for (int i = 0; i < 2; i++) Model->AnswerWithCalls({Call("read")}, {.PromptEvalCount = 70'000});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Say(), SizeIs(14));
    EXPECT_THAT(story(), ElementsAre("compaction_started prompt_eval", "compaction_skipped prompt_eval",
                                     "compaction_started prompt_eval"));
    EXPECT_THAT(Events->Of(event::CompactionSkipped, &Event::Content), ElementsAre("busy"));
}

TEST_F(Compacting, APromptThatDoesNotFitIsCompactedBeforeItIsSent) {
    UseCompactor(20'000).AnswerWith("Much was said.");
    addTurns(5, 3'000);
    Model->AnswerWith("Done.");
    Say();
    EXPECT_THAT(story(), ElementsAre("compaction_started force", "compacted force"));
    EXPECT_THAT(Contents(Model->WaitForRequest().Messages, "user"),
                ElementsAre("Question 3", "Question 4", "Go."));
}

TEST_F(Compacting, APromptThatCanNeverFitIsNotSent) {
    UseCompactor(20'000).AnswerWith("Much was said.");
    addTurns(5, 10);
    Turn.SystemPrompt = tokens(15'000);
    EXPECT_THAT(Failure(),
                MatchesRegex(R"(prompt is too large for the current context \(~15.../20000 tokens, .*)"));
    EXPECT_THAT(story(), ElementsAre("compaction_started force", "compacted force", "compaction_started force",
                                     "error"));
    EXPECT_THAT(Model->Requests(), IsEmpty());
}

TEST_F(Compacting, AFailedSummaryIsTheReasonWhyThePromptDoesNotFit) {
    UseCompactor(20'000).RefuseWith(402, "Insufficient credits");
    addTurns(5, 3'000);
    EXPECT_EQ(Failure(), "the conversation is too long and could not be summarised: Insufficient credits");

    EndSession();
    UseCompactor(200'000).RefuseWith(402, "Insufficient credits");
    Model->FailAfter("", base::Error::Of(sdk::StatusError{400}).WithKind(sdk::ErrContextLength));
    EXPECT_EQ(Failure(), "the conversation is too long and could not be summarised: Insufficient credits");
}

TEST_F(Compacting, AHistoryThatStaysTooLargeEndsTheTurnWithItsResult) {
    UseCompactor(20'000).AnswerWith(tokens(4'000));
    addTurns(5, 10);
    Turn.SystemPrompt = tokens(11'500);
    Model->AnswerWithCalls({Call("read")}, {.PromptEvalCount = 12'600});
    const auto outcome = Try();
    EXPECT_THAT(outcome.Error.value().Text(), StartsWith("history is still too large after compaction (~"));
    EXPECT_THAT(outcome.Result.value().Messages, SizeIs(2));
    EXPECT_THAT(story(), ElementsAre("compaction_started prompt_eval", "compacted prompt_eval",
                                     "compaction_started force", "compacted force", "error"));
    EXPECT_EQ(Events->Story().back(), "run_usage");
}

TEST_F(Compacting, AnOutputWithoutRoomComesBackAfterTheSummary) {
    UseCompactor(20'000).AnswerWith("Much was said.");
    addTurns(1, 11'800);  // room for a few hundred tokens, which would tell nothing
    AddTool("look").Does = [](auto&&...) { return ToolResult{.Content = tokens(1'000), .Images = {{"?"}}}; };
    auto small = Call("read", {{"say", "small"}}), large = Call("look");
    small.ID = large.ID = "same";
    Model->AnswerWithCalls({small, large});
    Model->AnswerWith("Done.");
    const auto messages = Say();
    EXPECT_EQ(Events->Of(event::ToolFinished).at(1).Content,
              tokens(1'000));  // the chat keeps what the model gets
    EXPECT_THAT(story(), ElementsAre("compaction_started tool_output", "compacted tool_output"));
    EXPECT_THAT(Contents(messages),
                ElementsAre("", HasSubstr("Much was said."), "", "small", tokens(1'000), "Done."));
    EXPECT_THAT(messages.at(4).Images, SizeIs(1));
}

TEST_F(Compacting, ThreeOverflowsKeepLessAndLessAndTheFourthEndsTheTurn) {
    UseCompactor(200'000).AnswerWith("Much was said.");
    Turn.Messages.push_back({"user", "Begin."});
    for (int i = 0; i < 40; i++) Turn.Messages.push_back({"assistant", tokens(997)});  // 1,000 with its role
    const auto refusal = base::Error::Of(sdk::StatusError{413, "", "Prompt is too long"});
    Model->FailAfter("", refusal.WithKind(sdk::ErrContextLength));
    EXPECT_THAT(Session().Run(Ctx, Turn).Error.value().Text(), StartsWith("Prompt is too long"));
    std::vector<std::size_t> kept;
    for (const auto& told : Events->Of(event::Compacted)) kept.push_back(told.Messages.size() - 2);
    EXPECT_THAT(kept, ElementsAre(17, 8, 0));
    EXPECT_THAT(Events->Of(event::Compacted, &Event::CompactionTrigger), Each("error"));
    EXPECT_THAT(Model->Requests(), SizeIs(4));
}

TEST_F(Compacting, AWindowThatWasStatedTooLargeIsFoundOut) {
    const auto whenShort = [](std::string answer) {
        return [answer](auto&, const sdk::ChatRequest& request, const auto& frame) -> base::Result<> {
            if (json::Write(request).size() < 40'000) return frame({.Message = {"assistant", answer}});
            return base::Error::Of(sdk::StatusError{400}).WithKind(sdk::ErrContextLength);
        };
    };
    UseCompactor(200'000).AnswerWith(whenShort("Much was said."));
    for (int i = 0; i < 14; i++) Turn.Messages.push_back({"assistant", tokens(997)});
    Model->AnswerWith(whenShort("Done."));
    EXPECT_EQ(Say().back().Content, "Done.");
    EXPECT_THAT(story(),
                ElementsAre("compaction_started error", "compaction_started error", "compacted error"));
}

TEST_F(Compacting, AGuessedWindowGrowsWithWhatTheModelAccepts) {
    UseCompactor(0).AnswerWith("Much was said.");
    Model->AnswerWith("Done.", {.PromptEvalCount = 100'000});
    Say();
    EXPECT_EQ(Events->Of(event::ContextUsage).at(0).ContextWindow, 125'000);
}

}  // namespace
}  // namespace assistant

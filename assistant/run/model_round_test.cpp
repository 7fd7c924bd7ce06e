/*
 * Plays whole turns against a scripted model and checks what was sent, what the transcript holds
 * and which events were told. A test queues answers and failures, runs the turn and counts the
 * requests, which shows where the retries end. The last step of a script is repeated for as long
 * as the turn asks, so a single queued failure is enough to use up every try. Time is mostly
 * faked: delays are added up or skipped, and a clock is moved by hand.
 */
#include <fmt/format.h>

#include <future>

#include "assistant/run/test_agent.h"
#include "base/text.h"
#include "net/client.h"
#include "sdk/chat_failure.h"
#include "testing/engine.h"

namespace assistant {
namespace {

using namespace testing;
using namespace std::chrono_literals;
using test::Call, test::Contents;

class Rounds : public test::AgentTest {
protected:
    // Adds to what Turn already holds, so after a second call in one test there are more
    // screenshots than it names.
    void showScreenshots(int count) {
        for (int i = 0; i < count; i++)
            Turn.Messages.push_back({.Role = "tool", .Images = {{std::string(3'000, 'x')}}});
    }
    // One number for each request, in the order sent: how many of its messages carried images.
    std::vector<std::ptrdiff_t> screenshotsSent() const {
        std::vector<std::ptrdiff_t> counts;
        for (const auto& request : Model->Requests())
            counts.push_back(
                std::ranges::count_if(request.Messages, [](auto& each) { return !each.Images.empty(); }));
        return counts;
    }

    // A bare network failure; tests add further kinds to it where an answer is to count as cut
    // off.
    const base::Error reset{net::ErrNetwork, "connection reset"};
};

// Stands for a server that answered with this status, unlike reset, where the network failed.
base::Error status(int code, std::string message) {
    return base::Error::Of(sdk::StatusError{.StatusCode = code, .ErrorMessage = std::move(message)});
}

// The room follows from the window: 30000 of 100000, but 64000 of 300000, where the same share
// would be 90000. A num_predict given by the turn wins, and with a window of 0 the room is 32768.
TEST_F(Rounds, TheRequestCarriesFormatThinkAndRoomForTheAnswer) {
    const struct {
        std::int64_t Window;
        ModelOptions Given;
        std::string Format, Want;
    } cases[] = {
        {100'000, {}, "json", R"("json" {"num_predict":30000})"},
        {300'000, json::Object{{"seed", 1}}, R"({"type":"object"})",
         R"({"type":"object"} {"num_predict":64000,"seed":1})"},
        {100'000, json::Object{{"num_predict", 5}}, "", R"( {"num_predict":5})"},
        {0, {}, "", R"( {"num_predict":32768})"},
    };
    Model->AnswerWith("Done.");
    Turn.Think = "high";
    for (const auto& c : cases) {
        // Each case needs a session of its own, or it would go on with the transcript of the one
        // before.
        EndSession();
        UseCompactor(c.Window);
        Turn.Options = c.Given;
        Turn.Format = c.Format;
        Say();
        const auto request = Model->Requests().back();
        // Both parts are compared as one string. An empty format leaves just the space, which is
        // why two of the expected values begin with one.
        EXPECT_EQ(request.Format.Text + " " + json::Write(request.Options), c.Want);
        EXPECT_EQ(request.Think, Turn.Think);
    }
}

// The tool makes the news while the first round's call runs, so the second request is the first
// that can carry them.
TEST_F(Rounds, NewsAreDeliveredBeforeTheRound) {
    ASSERT_TRUE(files::WriteAtomic(Workspace + "/api/AGENTS.md", "Keep it stable."));
    // The hook copies its input to a file, where the test can read what it was told.
    AddHook(hook_event::Notification, "cat > " + Home.File("told"));
    Options.Tasks = std::make_shared<TaskManager>();
    test::Texts queued;
    // The exchange empties the queue, so a note is handed over once, however often a round asks.
    Options.MessageSource = [&] { return std::exchange(queued, {}); };
    AddTool("read").Does = [&](auto&&...) {
        Options.Tasks->EnqueueNote("one");
        Options.Tasks->EnqueueNote("two");
        // The blank note has to vanish, the other has to keep the space at its end.
        queued = {" ", "And hurry. "};
        return ToolResult{};
    };
    // The path lies in api, so the next round has to bring the rules of that folder.
    Model->AnswerWithCall("read", {{"path", "api/routes.txt"}});
    Model->AnswerWith("Done.");
    // The order is fixed: background tasks, then rules, then the person. The two task notes share
    // one message.
    EXPECT_THAT(Contents(Say(), "user"), ElementsAre("Go.", "one\n\ntwo",
                                                     AllOf(StartsWith("Additional project rules discovered"),
                                                           EndsWith("Keep it stable.")),
                                                     "And hurry. "));
    EXPECT_THAT(Events->Of(event::TaskNotification, &Event::Content), ElementsAre("one\n\ntwo"));
    // In a raw string \n stays a backslash and a letter, which is how JSON writes a line break.
    EXPECT_THAT(files::Read(Home.File("told")).value(), HasSubstr(R"("message":"one\n\ntwo")"));
}

// Each kind has two retries of its own. The 503s are the first, third and fifth failure, so the
// fifth is final; counted together with the resets, the third would have been.
TEST_F(Rounds, ConnectionFailuresAndOthersAreCountedApart) {
    Options.MaxModelRetries = 2;
    std::vector<std::chrono::nanoseconds> waits;
    // Notes the delay and returns at once, so no time passes.
    Options.Wait = [&](base::Context&, auto time) {
        waits.push_back(time);
        return true;
    };
    for (const auto& error :
         {status(503, "busy"), reset, status(503, "busy"), reset, status(503, "still busy")})
        Model->FailAfter("", error);
    EXPECT_EQ(Failure(), "still busy");
    // A delay may be up to a quarter longer than its base: 250ms reach 312.5ms at most, 500ms
    // reach 625ms. Hence the 5 or 6 in the pattern below.
    const auto about = [](auto time) { return AllOf(Ge(time), Le(time * 1.25)); };
    // In the order 503, reset, 503, reset: each kind doubles its delay by itself.
    EXPECT_THAT(waits, ElementsAre(about(250ms), about(250ms), about(500ms), about(500ms)));
    const auto last = Events->Of(event::Retry).at(3);
    // The event's number runs over both kinds, so the second reset is attempt 4.
    EXPECT_EQ(last.Attempt, 4);
    EXPECT_THAT(last.Content + " " + last.Error, MatchesRegex("[56][0-9][0-9]ms connection reset"));
    EXPECT_THAT(Events->Story(), ElementsAre("retry", "retry", "retry", "retry", "error"));
}

// A refusal of tools is final at the first request. With ErrMayPass added, the same refusal is
// retried ten times before the turn gives up.
TEST_F(Rounds, AModelWithoutToolCallingIsGivenUp) {
    const auto refusal = status(400, "large does not support tool calling").WithKind(sdk::ErrToolsRefused);
    Model->FailAfter("", refusal);
    EXPECT_EQ(Failure(), refusal.Text());
    EXPECT_THAT(Model->Requests(), SizeIs(1));

    Model->FailAfter("", refusal.WithKind(sdk::ErrMayPass));
    EXPECT_EQ(Failure(), refusal.Text());
    EXPECT_THAT(Model->Requests(), SizeIs(1 + 11));
}

// The conversation begins with a summary already. Making another would take a request of its own,
// so a single request shows that none was tried.
TEST_F(Rounds, ARefusalThatNobodyExplainsCostsNoSummary) {
    Turn.Messages = CompactionSummaryMessages("They asked.", false);
    Model->FailAfter("", status(400, "E1301").WithKind(sdk::ErrUnexplained));
    EXPECT_EQ(Failure(), "E1301");
    EXPECT_THAT(Model->Requests(), SizeIs(1));
}

TEST_F(Rounds, ACancelEndsTheWaitForARetry) {
    // This wait really takes its time, for the cancel has to break it off.
    Options.Wait = WaitForRetry;
    Model->FailAfter("", base::Error::Of(sdk::StatusError{429, "", "slow down", 120s}));
    // The turn blocks while it waits, so it needs a thread of its own.
    auto turn = std::async(std::launch::async, [&] { return Failure(); });
    // The event is told just before the wait. Cancelling earlier could end the turn before there
    // is a retry to wait for.
    ASSERT_TRUE(test::Eventually([&] { return !Events->Of(event::Retry).empty(); }));
    Ctx.Cancel();
    ASSERT_EQ(turn.wait_for(test::Limit), std::future_status::ready);
    EXPECT_EQ(turn.get(), "slow down");
    // The server asked for 120s, but the wait is held to a minute.
    EXPECT_THAT(Events->Of(event::Retry, &Event::Content), ElementsAre("1m0s"));
}

// Uses a chat client and an engine that breaks connections, in place of the scripted model. Four
// cuts stay below the nineteen that are allowed after a few words, and each part that arrived is
// kept.
TEST_F(Rounds, AnAnswerThatTheConnectionCutsIsContinuedAsOftenAsItTakes) {
    test::Engine engine;
    for (int i = 0; i < 4; i++) engine.BreakOffAfter("Once upon");
    engine.AnswerWith("The end.");
    Options.Client = NewChatClient(engine.Client());
    const auto messages = Say();
    EXPECT_THAT(Contents(messages, "assistant"),
                ElementsAre("Once upon", "Once upon", "Once upon", "Once upon", "The end."));
    // The messages before it are the question and the first part of the answer.
    EXPECT_THAT(messages.at(2).Content,
                AllOf(StartsWith("Your previous response was cut off before it was complete ("),
                      EndsWith("make the calls again if they are still needed.")));
    EXPECT_THAT(Events->Of(event::Retry, &Event::Error),
                Each(StartsWith("the response was cut off by the connection: ")));
}

// Twenty requests are the first and nineteen retries; 31 are the thirty failures and the good end.
// The letter takes two bytes in UTF-8, so 999 and 1000 of them show that characters are counted.
TEST_F(Rounds, AConnectionThatLetsOnlyAFewWordsThroughIsNotPaidForWithoutEnd) {
    const auto letters = [](std::size_t count) { return text::Join(test::Texts(count, "ж"), ""); };
    const struct {
        std::string Arrives;
        std::size_t Want;  // 31: it goes on
    } cases[] = {{"Once upon", 20}, {letters(999), 20}, {letters(1000), 31}};
    for (const auto& c : cases) {
        // The difference of the addresses is the case's index, which works only while c is a
        // reference into the array.
        auto& model = Model->When(fmt::format("case {}.", &c - cases));
        for (int i = 0; i < 30; i++) model.FailAfter(c.Arrives, reset);
        model.AnswerWith("The end.");
        EXPECT_EQ(Try(fmt::format("case {}.", &c - cases)).Error.has_value(), c.Want < 31) << c.Want;
        EXPECT_THAT(model.Requests(), SizeIs(c.Want));
    }
}

// Unattended, the used up quota and the redirect are given up after more than an hour of waiting.
// The quota with a person present, and the lost connection even without one, go on until the test
// cancels.
TEST_F(Rounds, AnAutomationDoesNotWaitForEverForWhatOnlyAPersonCanMend) {
    std::chrono::nanoseconds waited{0};
    // Adds up the delays without sleeping and cancels after a day, which ends the cases that would
    // go on for ever.
    Options.Wait = [&](base::Context& ctx, auto time) {
        waited += time;
        if (waited > 24h) ctx.Cancel();
        return !ctx.Cancelled();
    };
    const struct {
        base::Error Error;
        bool Unattended, Ends;
    } cases[] = {
        {status(429, "Your quota is used up"), true, true},
        {status(502, "cloud redirects to https://sign-in.example").WithKind(sdk::ErrAnswerCutOff), true, true},
        {status(429, "Your quota is used up"), false, false},
        {reset, true, false},
    };
    for (const auto& c : cases) {
        EndSession();
        Options.Unattended = c.Unattended;
        // Each case gets its own context, because the one before may have been cancelled.
        base::Context ctx;
        waited = {};
        Model->FailAfter("", c.Error);
        auto turn = Turn;
        turn.NewMessages = {{"user", "Go."}};
        // Given up or cancelled, the turn reports the model's error.
        EXPECT_EQ(Session().Run(ctx, std::move(turn)).Error.value().Text(), c.Error.Text());
        // The last delay may carry the sum somewhat past the limit, so only full hours are
        // compared.
        EXPECT_EQ(std::chrono::floor<std::chrono::hours>(waited), c.Ends ? 1h : 24h);
    }
}

// The first answer is mangled with a call in it, the second is whole, and the third to fifth are
// mangled with nothing in them.
TEST_F(Rounds, CallsOfAMangledAnswerDontRunAndTheNextComesInOnePiece) {
    Model->AnswerWith([](auto&, auto&, const sdk::ChatResponseFunc& frame) -> base::Result<> {
        TRY(frame({.Message = {.ToolCalls = {Call("write")}}}));
        return base::Error(sdk::ErrAnswerCutOff, "stream ended early");
    });
    Model->AnswerWithCall("read", {{"say", "ran"}});
    Model->FailAfter("", base::Error(sdk::ErrAnswerCutOff, "invalid tool call arguments"));
    const auto outcome = Try();
    EXPECT_EQ(outcome.Error.value().Text(), "invalid tool call arguments");

    std::vector<std::optional<bool>> streams;
    // No value leaves the answer streamed, false asks for one piece. The wish holds for one
    // request: the third is streamed again although the second was not.
    for (const auto& request : Model->Requests()) streams.push_back(request.Stream);
    // The good answer in between has renewed the two tries.
    EXPECT_THAT(streams, ElementsAre(std::nullopt, false, std::nullopt, false, false));
    const auto again =
        StartsWith("Your last response could not be used (invalid tool call arguments), so none of it ran.");
    // The two empty texts are the model's messages that hold only calls. The last failure is final
    // and adds no message, so the closing remark is there twice, not three times.
    EXPECT_THAT(Contents(Model->Requests().back().Messages),
                ElementsAre("Go.", "", StartsWith("Not run: the response that asked for this was cut off"),
                            EndsWith("one call at a time."), "", "ran", again, again));
}

// The 504 answers the request for one piece, and the try after it must go back to streaming.
TEST_F(Rounds, AnAnswerInOnePieceThatAGatewayDidNotWaitForIsStreamedAgain) {
    Model->FailAfter("", base::Error(sdk::ErrAnswerCutOff, "invalid tool call arguments"));
    Model->FailAfter("", status(504, "upstream request timeout"));
    Model->AnswerWith("Done.");
    Say();
    std::vector<std::optional<bool>> streams;
    for (const auto& request : Model->Requests()) streams.push_back(request.Stream);
    EXPECT_THAT(streams, ElementsAre(std::nullopt, false, std::nullopt));
}

// The read call renews the two tries, so it takes four failures to end the turn, and three of them
// leave a note. The word that had arrived before each error stays out of the conversation.
TEST_F(Rounds, AServerErrorInMidAnswerIsAskedAgainTwiceInARow) {
    Model->FailAfter("Well", status(500, "oops"));
    Model->AnswerWithCall("read");
    Model->FailAfter("Well", status(500, "oops"));
    EXPECT_EQ(Failure(), "oops");
    const auto note =
        "Your previous response was interrupted by an error: oops\n\nPlease try again with a valid response.";
    EXPECT_THAT(Contents(Model->Requests().back().Messages), ElementsAre("Go.", note, "", "", note, note));
}

TEST_F(Rounds, ThreeAnswersThatCantBeUsedEndTheTurnWithAnError) {
    const std::string empty = "the model returned an empty response (stop reason: stop)",
                      written = "the model wrote its tool call as text, which can't be run";
    // The first three say nothing of use; the others write a call as text in different forms,
    // bare, tagged or fenced.
    const struct {
        const char *Thinking, *Answer;
        std::string Error;
    } cases[] = {
        {"", "", empty},
        {"Hm.", "", empty},
        {"", " \n ", empty},
        {"", R"(<tool_call>{"name": "write", "arguments": {"path": "a"}}</tool_call>)", written},
        {"", R"(<function=write>{"path": "a"}</function>)", written},
        {"", R"([TOOL_CALLS][{"arguments": {"path": "a"}, "name": "write"}])", written},
        {"", R"({"name": "write", "arguments": {"path": "a"}})", written},
        {"", "```json\n{\n  \"name\": \"write\",\n  \"parameters\": {\"path\": \"a\"}\n}\n```", written},
        {"", R"([{"type": "function", "function": {"name": "write", "arguments": "{}"}}])", written},
    };
    // Open work must not turn an unusable answer into a nudge: the answer is returned with its
    // error before the tasks are looked at.
    Options.OutstandingWork = [] { return test::Texts{"everything"}; };
    for (const auto& c : cases) {
        const auto words = fmt::format("case {}.", &c - cases);
        // Each case has one scripted answer, which is given again at each try.
        Model->When(words).AnswerWithThinking(c.Thinking, c.Answer);
        const auto outcome = Try(words);
        EXPECT_EQ(outcome.Error.value().Text(), c.Error) << words;
        EXPECT_TRUE(outcome.Result);  // the conversation can go on
    }
    // The tries before the last are told as retries, so each case adds a single error.
    EXPECT_THAT(Events->Of(event::Error), SizeIs(std::size(cases)));
    // These only look like calls: words stand before the first, the second has no arguments, and
    // the third names a tool that was not offered.
    for (const std::string answer : {"A call looks like this: <tool_call>{\"name\": \"write\"}</tool_call>",
                                     "```json\n{\"name\": \"write\", \"version\": \"1.0.0\"}\n```",
                                     "{\"name\": \"somebody_elses\", \"arguments\": {}}"}) {
        Model->When(answer).AnswerWith(answer);
        EXPECT_EQ(Say(answer).back().Content, answer);
    }
}

// The error is both cut off and too long, and the latter has to win. That gives three requests,
// the advice to split the work, and streaming to the end.
TEST_F(Rounds, AFileThatIsTooLongForOneAnswerIsToBeWrittenInParts) {
    Model->FailAfter("", base::Error(sdk::ErrAnswerCutOff,
                                     "the model's write call was cut off mid-response (it was "
                                     "too long for one answer)")
                             .WithKind(sdk::ErrAnswerTooLong));
    EXPECT_THAT(Failure(), EndsWith("(it was too long for one answer)"));
    EXPECT_THAT(Model->Requests(), SizeIs(3));
    EXPECT_THAT(Model->Requests().back().Messages.back().Content,
                HasSubstr("in several smaller calls, one in each answer"));
    EXPECT_EQ(Model->Requests().back().Stream, std::nullopt);
}

// Small reads between the failures must not renew the tries, but a long call that arrives whole
// must.
TEST_F(Rounds, ALongCallThatNeverArrivesIsGivenUpThoughTheModelLooksAroundInBetween) {
    const base::Error cutOff(sdk::ErrAnswerCutOff, "the write call was cut off");
    const auto cutCall = cutOff.WithKind(sdk::ErrCallCutOff);
    const struct {
        std::string_view Case;
        base::Error Error;
        std::size_t Tries;
    } cases[] = {
        {"by the connection", cutCall.WithKind(sdk::ErrConnection), 6},
        {"by the length limit", cutCall.WithKind(sdk::ErrAnswerTooLong), 3},
    };
    for (const auto& c : cases) {
        auto& model = Model->When(std::string(c.Case));
        const auto tryOnce = [&] {
            model.FailAfter("", c.Error);
            model.AnswerWithCall("read");
        };
        tryOnce();
        // With 1000 letters the arguments are long enough to clear what the first failure had
        // counted.
        model.AnswerWithCall("write", {{"content", json::Value(std::string(1000, 'x'))}});  // it has understood
        for (std::size_t i = 0; i < 10; i++) tryOnce();
        EXPECT_EQ(Failure(std::string(c.Case)), "the write call was cut off") << c.Case;
        // Three requests lead up to the long call. After it, each failure but the last is followed
        // by a read: 3 + 11 = 14 requests for the connection, 3 + 5 = 8 for the length limit.
        ASSERT_THAT(model.Requests(), SizeIs(3 + 2 * c.Tries - 1)) << c.Case;
        EXPECT_THAT(Contents(model.Requests().back().Messages),
                    Contains(HasSubstr("in several smaller calls, one in each answer")))
            << c.Case;
    }
}

// Eighteen good answers give the tries back. The nineteenth leaves its failure counted, the
// twentieth failure makes it two, and the next is final: twenty pairs and one request are 41. Each
// failure also breaks the row of whole answers, so it never gets to ten and the renewals are never
// forgotten.
TEST_F(Rounds, GoodAnswersInBetweenDontRenewTheTriesForEver) {
    for (int i = 0; i < 40; i++) {
        Model->FailAfter("", base::Error(sdk::ErrAnswerCutOff, "the write call is not valid JSON"));
        Model->AnswerWithCall("read");
    }
    EXPECT_EQ(Failure(), "the write call is not valid JSON");
    EXPECT_THAT(Model->Requests(), SizeIs(41));
}

TEST_F(Rounds, WorkThatTheConnectionCutsIsNotPaidForWithoutEnd) {
    // A clock moved by hand lets the model seem to work for as long as the script says.
    auto now = base::Context::Clock::now();
    Options.Now = [&] { return now; };
    // Thoughts alone count as lost work without any silence. In the second case usable words have
    // arrived, and it is the 30s of silence after them that make the difference.
    const struct {
        std::string_view Case;
        sdk::Message Arrives;
        std::chrono::seconds Silence;
    } cases[] = {
        {"thoughts", {.Thinking = "Hm."}, 0s},
        {"a call that the gateway holds back", {.Content = "I write it."}, 30s},
    };
    for (const auto& c : cases) {
        auto& model = Model->When(std::string(c.Case));
        model.AnswerWith([&](auto&, auto&, const sdk::ChatResponseFunc& frame) -> base::Result<> {
            now += 30s;
            TRY(frame({.Message = c.Arrives}));
            now += c.Silence;
            TRY(frame({}));  // the engine's last one
            return reset.WithKind(sdk::ErrAnswerCutOff);
        });
        EXPECT_EQ(Failure(std::string(c.Case)), "connection reset") << c.Case;
        // The first request and five retries, which is all that mostCuts allows.
        ASSERT_THAT(model.Requests(), SizeIs(6)) << c.Case;
        EXPECT_THAT(model.Requests().back().Messages.back().Content, HasSubstr("in several smaller calls"));
    }
}

// For the 504 time decides: 30s mean lost work, 1s does not. Both failed connections take 30s, so
// there it is the added ErrAnswerCutOff that decides. Lost work ends at the twentieth request.
TEST_F(Rounds, AnAnswerThatIsLostAfterLongWorkIsNotPaidForWithoutEnd) {
    auto now = base::Context::Clock::now();
    Options.Now = [&] { return now; };
    const auto timeout = status(504, "upstream request timeout"), down = reset;
    const struct {
        std::string_view Case;
        base::Error Error;
        std::chrono::seconds Took;
        std::size_t Want;  // 31: it goes on
    } cases[] = {
        {"a gateway's limit", timeout, 30s, 20},
        {"a connection that closes", down.WithKind(sdk::ErrAnswerCutOff), 30s, 20},
        {"a gateway without its server", timeout, 1s, 31},
        {"no connection", down, 30s, 31},
    };
    for (const auto& c : cases) {
        auto& model = Model->When(std::string(c.Case));
        for (int i = 0; i < 30; i++)
            model.AnswerWith([&](auto&&...) -> base::Result<> {
                now += c.Took;
                return c.Error;
            });
        model.AnswerWith("Done.");
        const auto outcome = Try(std::string(c.Case));
        EXPECT_EQ(outcome.Error.has_value(), c.Want < 31) << c.Case;
        ASSERT_THAT(model.Requests(), SizeIs(c.Want)) << c.Case;
        // Two messages are the question and the advice, which comes at the third loss and is not
        // repeated. Where no work was lost, the question is sent again alone.
        EXPECT_EQ(model.Requests().back().Messages.size(), c.Want < 31 ? 2u : 1u)  // the advice, once
            << c.Case;
    }
}

// Ten cuts are more than mostCuts allows in all. But the tenth read after each fills the row and
// clears the count, which therefore never passes one.
TEST_F(Rounds, CutsThatAreFarApartAreChance) {
    const auto cut = reset.WithKind(sdk::ErrAnswerCutOff).WithKind(sdk::ErrCallCutOff);
    for (int i = 0; i < 10; i++) {
        Model->FailAfter("", cut);
        for (int k = 0; k < 10; k++) Model->AnswerWithCall("read");
    }
    Model->AnswerWith("Done.");
    EXPECT_EQ(Say().back().Content, "Done.");
}

// The question is followed by its choices, so it does not end the text. It has to be noticed all
// the same, or the open task would bring a nudge.
TEST_F(Rounds, AQuestionWaitsForThePerson) {
    Options.OutstandingWork = [] { return test::Texts{"tests"}; };
    Model->AnswerWith("All is ready. **Shall I drop the old table first?**\n\n- yes\n- no");
    Say();
    EXPECT_THAT(Events->Of(event::Continuing), IsEmpty());
}

// The second request is cancelled before a frame arrives. It counts as a round but adds no tokens,
// so the sums are those of the first answer alone.
TEST_F(Rounds, ACancelBeforeTheFirstWordIsNoEmptyAnswerAndCostsNothing) {
    UseCompactor(100'000);
    Model->AnswerWithCalls({Call("read", {{"say", json::Value(std::string(400, 'x'))}})},
                           {.PromptEvalCount = 500, .EvalCount = 20, .CachedPromptTokens = 300});
    Model->AnswerWith([&](auto&&...) {
        Ctx.Cancel();
        return Ctx.Check();
    });
    Say();
    EXPECT_THAT(Events->Of(event::Error), IsEmpty());
    EXPECT_EQ(Events->Story().back(), "run_finished canceled");
    const auto usage = Events->Of(event::RunUsage).at(0);
    EXPECT_EQ(std::tuple(usage.Rounds, usage.InputTokens, usage.Tokens, usage.CachedTokens),
              std::tuple(2, 500, 20, 300));

    const auto context = Events->Of(event::ContextUsage);
    EXPECT_EQ(
        std::tuple(context.at(0).Tokens, context[0].ContextWindow, context[0].CompactAt, context[0].AnswerRoom),
        std::tuple(500, 100'000, 63'000, 30'000));
    // The 400 letters weigh twice, in the call and in the result that repeats them, which comes to
    // a little over 200 tokens on top of the measured 500.
    EXPECT_THAT(context.at(1).Tokens, AllOf(Gt(700), Lt(730)));  // measured, and the call and its result since
}

// The window is known here, so it is the early return in askModel that keeps the event from being
// told.
TEST_F(Rounds, ARunThatIsStoppedBeforeItBeginsMeasuresNothing) {
    UseCompactor(100'000);
    Ctx.Cancel();
    Say();
    EXPECT_EQ(Events->Story().back(), "run_finished canceled");
    EXPECT_THAT(Events->Of(event::ContextUsage), IsEmpty());
}

// The cancel falls into the wait after the empty answer. The emptiness must then not be told as an
// error, although the reply is still unusable.
TEST_F(Rounds, ACancelAfterAnEmptyAnswerEndsTheTurnAsCancelled) {
    Options.Wait = [&](auto&&...) {
        Ctx.Cancel();
        return false;
    };
    Model->AnswerWith("");
    Say();
    EXPECT_THAT(Events->Story(), ElementsAre("retry", "run_usage", "run_finished canceled"));
}

// Both calls had arrived before the cancel, so the answer stays in the conversation and each call
// needs a result.
TEST_F(Rounds, CallsOfACancelledAnswerAreSkipped) {
    Model->AnswerWith([&](auto&, auto&, const sdk::ChatResponseFunc& frame) -> base::Result<> {
        TRY(frame({.Message = {.ToolCalls = {Call("read"), Call("write")}}}));
        Ctx.Cancel();
        return Ctx.Check();
    });
    EXPECT_THAT(Contents(Say(), "tool"),
                AllOf(SizeIs(2), Each("Tool execution skipped because the run was canceled.")));
}

// Without a tool call in between, the row is never broken and ends at three. The blank entry is
// dropped, so two tasks are counted.
TEST_F(Rounds, OpenWorkIsNudgedThreeTimesInARow) {
    Options.OutstandingWork = [] { return test::Texts{" tests ", "", "docs"}; };
    Model->AnswerWith("Done.");
    EXPECT_THAT(
        Say().at(2).Content,
        StartsWith("You ended your turn with these tasks still incomplete:\n\n- tests\n- docs\n\nContinue"));
    EXPECT_THAT(Events->Of(event::Continuing, &Event::Content),
                AllOf(SizeIs(3), Each("2 task(s) still outstanding — continuing.")));
}

// The reads break each row, so only the total can stop the nudges. Five are given while two tasks
// are open. At the sixth look one is left, which sets the total back to zero, and twelve more
// follow.
TEST_F(Rounds, OpenWorkIsNudgedTwelveTimesSinceTheLastProgress) {
    int asked = 0;
    Options.OutstandingWork = [&] { return ++asked <= 5 ? test::Texts{"tests", "docs"} : test::Texts{"docs"}; };
    for (int i = 0; i < 30; i++) {
        Model->AnswerWithCall("read");
        Model->AnswerWith("Done.");
    }
    Say();
    EXPECT_THAT(Events->Of(event::Continuing), SizeIs(5 + 12));
}

// The turn remembers the refusal: its third request goes out with one screenshot at once, without
// being refused first.
TEST_F(Rounds, AfterARefusedUploadTheTurnSendsOneScreenshot) {
    showScreenshots(4);
    Turn.Messages.push_back({"assistant", "Seen."});
    Model->RefuseWith(413, "too large");
    Model->AnswerWithCall("read");
    Model->AnswerWith("Done.");
    const auto messages = Say();
    EXPECT_THAT(screenshotsSent(), ElementsAre(4, 1, 1));
    // The oldest screenshot is still in the transcript, so only the request was made smaller.
    EXPECT_THAT(messages.front().Images, SizeIs(1));
    EXPECT_THAT(Events->Of(event::Retry, &Event::Error),
                ElementsAre(MatchesRegex(R"(The request to the model did not get through whole \(1. KB\)\. )"
                                         R"(Sending it again without older screenshots \(now 5\.. KB\))")));
}

// With no screenshots there is nothing to leave out, and the first refusal is final. A single one
// is dropped, and of two the older goes.
TEST_F(Rounds, AnUploadThatStaysTooLargeSaysWhatWasTried) {
    Model->RefuseWith(413, "The request was too large. Its words were: \"6000 tokens per minute\".");
    EXPECT_EQ(Failure(),
              "The request was too large. Its words were: \"6000 tokens per minute\". It had no screenshots to "
              "leave out, so Palvo could not make it smaller.");
    showScreenshots(1);
    EXPECT_THAT(Failure(), HasSubstr("Palvo dropped its screenshots and tried again ("));
    // The turn still holds the first screenshot, so this makes two.
    showScreenshots(1);
    EXPECT_THAT(Failure(), HasSubstr("Palvo dropped older screenshots and tried again ("));
    // The first failure sent 0, the second 1 and then 0, the third 2 and then 1: a request is made
    // smaller once and then given up.
    EXPECT_THAT(screenshotsSent(), ElementsAre(0, 1, 0, 2, 1));
}

// The added ErrConnection makes this a connection's failure although a status came back, so the
// request is sent again.
TEST_F(Rounds, AnUploadThatTheConnectionLostIsSentAgain) {
    Model->FailAfter("", status(408, "too slow").WithKind(sdk::ErrConnection));
    Model->AnswerWith("Done.");
    EXPECT_EQ(Say().back().Content, "Done.");
}

}  // namespace
}  // namespace assistant

// The whole chat on a terminal, with the real run loop; only the model and the person are played.
#include "cli/tui/chat/chat.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <thread>

#include "base/files/files.h"
#include "base/text.h"
#include "sdk/error.h"
#include "testing/console.h"
#include "testing/home.h"
#include "testing/model.h"
#include "testing/server.h"

namespace cli::tui::chat {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// A shell that only counts.
class countingTool : public assistant::Tool, public assistant::ApprovalRequired {
public:
    std::string Name() const override { return "bash"; }
    std::string Description() const override { return "Counts."; }
    sdk::ToolFunction Schema() const override { return {.Name = Name()}; }
    // Each call asks, then, unless the chat has been told to allow it.
    bool RequiresApproval(const assistant::Arguments&) const override { return true; }
    base::Result<assistant::ToolResult> Execute(base::Context&, const assistant::ToolContext&,
                                                const assistant::Arguments&) override {
        // The number tells the calls apart on the screen: the first to run gives "result 1".
        // Denied calls don't count.
        return assistant::ToolResult{.Content = fmt::format("result {}", ++Calls)};
    }
    // Atomic, because the chat runs on another thread than the test that reads this.
    std::atomic<int> Calls = 0;
};

// Runs the chat on a thread of its own while the test plays the person through the console. The
// model's answers are queued and used up in order. Set the options and the first answers before
// Start, since the other thread copies the options when it calls Run.
class Chat : public testing::Test {
protected:
    Chat() {
        const auto tools = std::make_shared<assistant::Registry>();
        tools->Register(tool);
        // With UnreadFor at zero, an approval takes an answer as soon as it is shown, so tests
        // needn't wait.
        options = {.WorkingDir = home.Path(),
                   .Model = "m",
                   .SystemPrompt = "Be brief.",
                   .Client = model,
                   .Tools = tools,
                   .UnreadFor = std::chrono::milliseconds(0)};
    }
    // Ends a chat that the test left open; otherwise the destructor of the future would wait for
    // it without end. After Leave the future is no longer valid, and there is nothing to wait for.
    ~Chat() override {
        ctx.Cancel();
        if (running.valid()) AwaitEnd();
    }

    // Returns once something has been drawn, so keys typed after it reach a chat that has the
    // terminal.
    void Start() {
        running = std::async(std::launch::async, [this] {
            return chat::Run(ctx, options, console.Descriptor(), console.Descriptor());
        });
        EXPECT_TRUE(test::Eventually([&] { return console.Screen().contains("\n"); }));
    }
    // Types, and waits for what is to come of it.
    void Expect(std::string_view keys, std::string_view shown) {
        // With no keys it only waits, for things that come without the person.
        console.Type(keys);
        EXPECT_TRUE(console.Shows(shown)) << shown << " is not in:\n" << console.All();
    }
    // An answer's text can be on the screen before its run has ended. Wait here where the next
    // step needs an idle chat, as /bye or a new prompt may.
    void AwaitIdle() {
        EXPECT_TRUE(test::Eventually([&] { return !console.Screen().contains("Working"); })) << console.All();
    }
    // The terminal is read meanwhile: the chat waits while that is full.
    void AwaitEnd() {
        EXPECT_TRUE(test::Eventually([&] {
            console.Screen();
            return running.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        }));
    }
    // The conversation, as "role: content".
    std::vector<std::string> Leave() {
        // Ctrl+U first clears the line, or a draft left in the composer would stand before /bye
        // and be sent with it.
        console.Type("\x15/bye\r");
        AwaitEnd();
        const auto result = running.get().value();
        std::vector<std::string> messages;
        for (const auto& message : result.Messages) messages.push_back(message.Role + ": " + message.Content);
        return messages;
    }
    // Splitting gives one piece more than there are matches: "a, b, c" at the commas gives three
    // pieces for two commas.
    std::size_t Count(std::string_view text) {
        const auto all = console.All();
        return text::Split(all, text).size() - 1;
    }

    test::TemporaryHome home;
    test::Console console{{.Columns = 70, .Rows = 20}};
    std::shared_ptr<test::Model> model = std::make_shared<test::Model>();
    std::shared_ptr<countingTool> tool = std::make_shared<countingTool>();
    Options options;
    base::Context ctx;
    std::future<base::Result<Result>> running;
};

// The answer is far taller than the 20 rows, so most of it scrolls off. Counting exactly 100
// paragraphs in all the output shows that none is lost and none is printed again by a redraw.
TEST_F(Chat, LeavesALongAnswerInTheScrollBackOnceAndNothingElse) {
    std::string answer;
    for (int i = 0; i < 100; i++) answer += fmt::format("Paragraph {}.\n\n", i);
    model->AnswerWithThinking("Hm", answer);
    Start();
    // The sequence in the middle is Shift+Enter, which breaks the line instead of sending it.
    Expect("first\x1b[13;2usecond\r", "Paragraph 99.");
    AwaitIdle();
    EXPECT_THAT(Leave(), ElementsAre("user: first\nsecond", "assistant: " + answer));
    EXPECT_EQ(Count("Paragraph"), 100u);
    EXPECT_THAT(console.All(),
                testing::StartsWith("> first\n  second\n\n  Thinking ↓ 1 token\n\n● Paragraph 0.\n"));
    EXPECT_THAT(console.All(), testing::EndsWith("  Paragraph 99.\n|"));
    // The system prompt goes out with the request but is missing from what Leave returns: it isn't
    // part of the conversation.
    EXPECT_EQ(model->Requests()[0].Messages[0].Content, "Be brief.");
}

// "length" as the reason for the end means a limit was reached, so the person is told that the
// text is incomplete. The half answer is kept all the same.
TEST_F(Chat, SendsWhatWasTypedBeforeItHadTheTerminalAndTellsOfACutAnswer) {
    model->AnswerWith([](auto&, auto&, auto& frame) {
        return frame(
            {.Message = {.Role = "assistant", .Content = "Half"}, .Done = true, .DoneReason = "length"});
    });
    // There is no raw mode yet, so this Enter may arrive as a line feed and must still send the
    // prompt.
    console.Type("early\r");
    Start();
    Expect("", "● Half\n\n  The answer was cut off: it has reached the model's length limit.");
    EXPECT_THAT(Leave(), ElementsAre("user: early", "assistant: Half"));
}

// Option 3 denies "make 0" and ends the run, so a new prompt is needed to go on. Then Enter takes
// the first option, once, for "make 1", and "make 2" asks again. Option 2 allows that and all
// later ones, so "make 3" runs unasked: three calls in all.
TEST_F(Chat, AsksBeforeEveryCallUntilItIsAllowedForGood) {
    for (int i = 0; i < 4; i++)
        model->AnswerWithCall("bash", {{"command", json::Value(fmt::format("make {}", i))}});
    model->AnswerWith("Made.");
    Start();
    Expect("go\r", "$ make 0");
    Expect("3", "- Bash(\"make 0\") denied");
    AwaitIdle();
    EXPECT_EQ(tool->Calls, 0);
    Expect("again\r", "$ make 1");
    Expect("\r", "$ make 2");
    Expect("2", "Made.");
    EXPECT_EQ(tool->Calls, 3);
    // Earlier calls are folded into one line and the latest stands by itself. Ctrl+O, below,
    // unfolds them with their results.
    EXPECT_THAT(console.All(), HasSubstr("> again\n\n✓ 2 tool calls: Bash 2\n✓ Bash(\"make 3\")\n\n● Made."));
    Expect("\x0f", "✓ Bash(\"make 1\")\n  result 1");
}

// Shift+Tab turns full access on, which also approves the prompt that is open. /new takes it back:
// the second "go" asks again, and the count stays at 1.
TEST_F(Chat, FullAccessAnswersAnOpenPromptAndEndsWithTheChat) {
    for (int i = 0; i < 2; i++) {
        model->AnswerWithCall("bash", {{"command", "make"}});
        model->AnswerWith("Made.");
    }
    Start();
    Expect("go\r", "approval required");
    Expect("\x1b[Z", "Made.");
    EXPECT_THAT(console.Screen(), HasSubstr("m  full access enabled"));
    Expect("/new\rgo\r", "approval required");
    EXPECT_EQ(tool->Calls, 1);
}

// The command has 60 lines and the screen 20 rows. Tab makes the prompt redraw with another option
// chosen; that each line is still found just once shows that the part scrolled off isn't printed
// anew.
TEST_F(Chat, AnApprovalThatIsTallerThanTheScreenCanBeReadWhole) {
    std::string command;
    for (int i = 0; i < 60; i++) command += fmt::format("step {};\n", i);
    model->AnswerWithCall("bash", {{"command", json::Value(command)}});
    model->AnswerWith("Done.");
    Start();
    Expect("go\r", "> 1. Approve once");
    Expect("\t", "> 2. Always");
    for (int i = 1; i < 60; i++) EXPECT_EQ(Count(fmt::format("  step {};\n", i)), 1u) << i;
    Expect("1", "● Done.");
    EXPECT_THAT(console.Screen(), HasSubstr("✓ Bash("));
}

// The model holds its call back until the picker is open. The approval then comes in front and
// gets the keys: Ctrl+C denies it, and the picker is back for Down and Enter.
TEST_F(Chat, AnApprovalIsNeverAnsweredFromBehindAPicker) {
    std::promise<void> pickerOpen;
    model->AnswerWith([&](auto&, auto&, auto& frame) {
        // Limited, so that a test that fails before set_value doesn't hang the model's thread.
        pickerOpen.get_future().wait_for(test::Limit);
        return frame({.Message = {.ToolCalls = {{"1", {.Name = "bash"}}}}, .Done = true});
    });
    Start();
    Expect("go\r/think\r", "Thinking mode");
    pickerOpen.set_value();
    Expect("", "Bash wants to run");
    Expect("\x03", "Thinking mode");
    Expect("\x1b[B\r", "╭");
}

// The approval appears in the middle of a line. Digits and Enter typed on then belong to the
// draft, even after a pause of over a second, and only Ctrl+C answers.
TEST_F(Chat, AnApprovalIsNotAnsweredByWhatThePersonIsStillTyping) {
    std::promise<void> typing;
    model->AnswerWith([&](auto&, auto&, auto& frame) {
        typing.get_future().wait_for(test::Limit);
        return frame({.Message = {.ToolCalls = {{"1", {.Name = "bash"}}}}, .Done = true});
    });
    Start();
    Expect("go\rstep ", "│ step █");
    typing.set_value();
    EXPECT_TRUE(test::Eventually([&] {
        // A character and a backspace leave the draft as it was, yet keep the person typing up to
        // the moment when the approval shows.
        console.Type("1\x7f");  // however long this takes, the line does not wrap
        return console.Screen().contains("approval required");
    }));
    Expect("1x2\r", "1x2");
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // to think, with eyes on the keys
    // "q" is taken back by the backspace, so "yz 1" joins the "1x2" from before. Neither the 1 nor
    // the Enter has approved anything.
    Expect("yq\x7fz 1\r", "1x2yz 1");
    Expect("\x03", "- Bash denied");
    EXPECT_EQ(tool->Calls, 0);
}

// For an hour, Enter, "1" and Ctrl+O are all passed over, so a key meant for something else can't
// approve. Shift+Tab still works, as it doesn't choose among the options.
TEST_F(Chat, AnApprovalIsNotAnsweredBeforeItCanBeRead) {
    options.UnreadFor = std::chrono::hours(1);
    model->AnswerWithCall("bash", {{"command", "make"}});
    Start();
    Expect("go\r", "approval required");
    Expect("\r1\x0f", "approval required");
    Expect("\x1b[Z", "full access enabled");
}

// Enter is refused while the model is answering, but "next" stays in the composer and is still
// there after Esc. A stop is the person's wish, so it isn't marked as a failure.
TEST_F(Chat, AStopKeepsTheTextAndAPromptWaitsItsTurn) {
    model->FallSilentAfter("Half");
    Start();
    Expect("go\r", "● Half");
    Expect("next\r", "wait for current response");
    Expect("\x1b", "Tell the model what to do instead.");
    EXPECT_THAT(console.Screen(), HasSubstr("│ next█"));
    EXPECT_THAT(console.Screen(), Not(HasSubstr("✗")));
}

// The first round, a call and its result, is complete when the second request is refused. It stays
// in the conversation; the error is shown once and isn't made a message.
TEST_F(Chat, AFailureKeepsTheRoundsThatCameToTheirEnd) {
    options.AllowAllTools = true;
    model->AnswerWithCall("bash");
    model->RefuseWith(403, "no credit");
    Start();
    Expect("go\r", "no credit");
    AwaitIdle();
    EXPECT_EQ(Count("no credit"), 1u);
    EXPECT_THAT(Leave(), ElementsAre("user: go", "assistant: ", "tool: result 1"));
}

// The run tries again by itself. The second answer gets its own bullet, or the screen would read
// "HalfWhole."
TEST_F(Chat, AnAnswerThatBrokeOffIsNotJoinedToTheNextTry) {
    model->FailAfter("Half", base::Error("stream ended early"));
    model->AnswerWith("Whole.");
    Start();
    Expect("go\r", "● Half\n\n● Whole.");
}

// The first answer falls silent and its run stays open, so /new has something to end. Neither the
// screen nor the conversation keeps anything of it.
TEST_F(Chat, ANewChatEndsTheRunAndHearsNoMoreOfIt) {
    model->FallSilentAfter("Old");
    model->AnswerWith("Fresh");
    Start();
    Expect("first\r", "● Old");
    Expect("/new\rsecond\r", "● Fresh");
    AwaitIdle();
    EXPECT_THAT(console.Screen(), Not(HasSubstr("Old")));
    EXPECT_THAT(Leave(), ElementsAre("user: second", "assistant: Fresh"));
}

TEST_F(Chat, QuittingTakesTheSameKeyTwiceInARow) {
    Start();
    Expect("\x1b[5~", "press shift+page up, or turn the wheel, to scroll");
    // With text in the composer, Ctrl+D doesn't prepare to quit, and the first Ctrl+C only clears
    // the text. The second asks for another.
    Expect("text\x04\x03\x03", "press ctrl+c again to quit");
    // Ctrl+D after Ctrl+C isn't the same key twice, so it starts over with its own question.
    Expect("\x04", "press ctrl+d again to quit");
    EXPECT_TRUE(test::Eventually([&] { return !console.Screen().contains("again to quit"); }))
        << "it holds for five seconds";
    Expect("x", "│ x█");
    Expect("\x1b", "press esc again to clear input");
    Expect("\x1b", "hat changed on this branch?");
    console.Type("\x04\x04");
    AwaitEnd();
}

// A long paste and a picture's path shrink to marks in the composer, but the model gets the pasted
// text and the image. The skill's own instructions come in the last message, after what the person
// wrote.
TEST_F(Chat, ASkillIsSentWhatWasPastedAndAttached) {
    ASSERT_TRUE(files::WriteAtomic(home.File("skills/ship/SKILL.md"),
                                   "---\nname: ship\ndescription: Ships\n---\nHoist."));
    // The eight bytes that begin a PNG file are enough for it to be attached.
    ASSERT_TRUE(files::Write(home.File("a.png"), "\x89PNG\r\n\x1a\n"));
    options.Skills =
        std::make_shared<assistant::SkillCatalog>(assistant::DiscoverSkills(home.File("skills")).value());
    options.MultiModal = true;
    model->AnswerWith("Shipped.");
    Start();
    const std::string pasted(1000, 'x');
    // Those sequences are the terminal's marks around pasted text.
    Expect("/ship \x1b[200~" + pasted + "\x1b[201~ \x1b[200~" + home.File("a.png") + "\x1b[201~",
           "/ship [Pasted text #1 +1 lines] [Image #0]");
    Expect("\r", "Shipped.");
    const auto messages = model->Requests()[0].Messages;
    EXPECT_EQ(messages[1].Content, pasted + " [Image #0]");
    EXPECT_EQ(messages[1].Images.size(), 1u);
    EXPECT_THAT(messages.back().Content, HasSubstr("Hoist."));
}

// The name promises a picture but the file is empty. The person is told, and the message goes out
// with the path left as typed.
TEST_F(Chat, WhatIsNoPictureStaysText) {
    ASSERT_TRUE(files::Write(home.File("a.png"), ""));
    options.MultiModal = true;
    model->AnswerWith("Seen.");
    Start();
    const auto words = "why is " + home.File("a.png") + " empty?";
    Expect(words + "\r", "was not attached: EOF");
    Expect("", "Seen.");
    EXPECT_EQ(model->Requests()[0].Messages.back().Content, words);
}

// The steps build on each other. "/tools x" must change nothing, or the next "/tools" would turn
// them on again. After "/system of" the first Enter completes the word and the second sends it;
// the Enter before "/vim" closes what "/prompt" opened.
TEST_F(Chat, CommandsChangeTheNextRequest) {
    model->AnswerWith("Yes.");
    Start();
    const std::pair<std::string_view, std::string_view> steps[] = {
        {"/NEW please\r", "Unknown command \"/new\""},
        {"/tools x\r", "usage: /tools"},
        {"/tools\r", "tools off"},
        {"/think high\r", "think high"},
        {"/system of\r\r", "Built-in system prompt is off."},
        {"/model\r", "Model picker is unavailable."},
        {"/compact\r", "compaction is unavailable"},
        {"/prompt\r", "messages: 0"},
        {"\r/vim\r", "-- INSERT --"},
        {"go\r", "Yes."},
    };
    for (const auto& [keys, shown] : steps) Expect(keys, shown);
    const auto request = model->Requests()[0];
    // Only "go" itself: the system prompt is off, and the commands left nothing in the
    // conversation.
    EXPECT_EQ(request.Messages.size(), 1u);
    EXPECT_TRUE(request.Tools.empty());
    EXPECT_EQ(request.Think, sdk::ThinkValue("high"));
}

// The 98% come from 32,000 characters, at about four to a token, in a window of 8192. The first
// summary falls silent, so that Ctrl+C has something to stop; the second is finished and replaces
// enough messages for the warning to go.
TEST_F(Chat, CompactsOnRequestUnlessItIsStopped) {
    for (int i = 0; i < 8; i++)
        options.Messages.push_back(
            {.Role = i % 2 ? "assistant" : "user", .Content = std::string(4000, 'a' + i)});
    options.ContextWindowTokens = 8192;
    options.Compactor = std::make_shared<assistant::SimpleCompactor>(
        model, assistant::CompactionOptions{.ContextWindowTokens = 8192});
    model->FallSilentAfter("Half a summary");
    model->AnswerWith("All of it.");
    Start();
    Expect("", "/ 8192 (98% used)");
    Expect("/compact\r", "Compacting ↓");
    Expect("\x03", "compact canceled");
    Expect("/compact\r", "\ncompacted\n");
    EXPECT_THAT(console.Screen(), Not(HasSubstr("used)")));
    EXPECT_THAT(Leave(), testing::Contains(HasSubstr("All of it.")));
}

// With no model named, the picker opens at the start. The cloud model needs an account, so
// choosing it shows the address and waits for the poll, which the promise below answers in the
// person's place.
TEST_F(Chat, BeginsWithThePickerAndSignsInForACloudModel) {
    std::promise<void> signedIn;
    options.Model = "";
    options.ModelOptions = [](auto&) {
        return std::vector<ModelOption>{
            {.Name = "small"},
            {"big:cloud", "", false, true, std::string(SignInRequired), "https://account.example/in"}};
    };
    options.CheckCloudModel = [](auto&, auto&) { return base::Result<>(); };
    options.PollCloudAuth = [&](auto&) {
        return signedIn.get_future().wait_for(test::Limit) == std::future_status::ready;
    };
    // That the choice can't be stored doesn't undo it: the chat uses the model and says what went
    // wrong.
    options.OnModelSelected = [](auto&, auto&) { return base::Error("disk full"); };
    Start();
    Expect("big", "▸ big:cloud (Sign in required)");
    Expect("\r", "https://account.example/in");
    signedIn.set_value();
    Expect("", "Switched to big:cloud, but could not remember it");
    EXPECT_THAT(console.Screen(), testing::EndsWith("\n  big:cloud"));
}

TEST_F(Chat, AMessageWithoutAModelWaitsForTheChoice) {
    options.Model = "";
    // The first listing fails, so the chat starts without a model or a picker. Enter on "hello"
    // then asks again.
    options.ModelOptions = [asked = 0](auto&) mutable -> base::Result<std::vector<ModelOption>> {
        if (asked++ == 0) return base::Error("no network yet");
        return std::vector<ModelOption>{{.Name = "small"}};
    };
    model->AnswerWith("Yes.");
    Start();
    Expect("hello\r", "▸ small");
    // Choosing a model only puts the message back into the composer; it takes another Enter to
    // send it.
    Expect("\r", "│ hello█");
    Expect("\r", "● Yes.");
}

// An unlisted name is taken at once if TakesUnlisted agrees. "gone" is refused and becomes the
// picker's filter, which four backspaces empty for "typed". "sma" matches a listed model, so the
// picker opens and offers it as typed one line below.
TEST_F(Chat, TakesAModelThatIsNotListedWhereTheCloudMayHaveIt) {
    std::vector<ModelOption> listed{{.Name = "small"}};
    // Captured by reference, so that clearing the list further down changes the next answer.
    options.ModelOptions = [&](auto&) { return listed; };
    options.TakesUnlisted = [](auto&, auto& model) { return model != "gone"; };
    options.OnModelSelected = [](auto&, auto&) { return base::Error("disk full"); };
    Start();
    Expect("/model big:free\r", "Switched to big:free, but");
    Expect("/model gone\r", "Select model gone");
    Expect("\x7f\x7f\x7f\x7ftyped\r", "Switched to typed, but");
    Expect("/model sma\r", "▸ small");
    Expect("\x1b[B", "▸ sma (as typed");
    Expect("\r", "Switched to sma, but");
    listed.clear();
    Expect("/model\r", "Name one yourself: /model NAME");
}

TEST_F(Chat, TheStartModelIsCheckedInTheBackground) {
    options.Model = "big:cloud";
    options.CheckCloudModel = [](auto&, auto&) {
        return base::Error::Of(sdk::AuthorizationError{.SigninURL = "https://account.example/in"});
    };
    Start();
    Expect("", "To use big:cloud, please sign in.");
    // While the sign-in is open, "ignored" doesn't reach the composer. Ctrl+C closes it, and
    // typing works again.
    Expect("ignored\x03typed", "│ typed█");
}

TEST_F(Chat, CtrlCEndsACommandThatWaitsForTheEngine) {
    options.ModelOptions = [](base::Context& ctx) -> base::Result<std::vector<ModelOption>> {
        // Longer than the test would wait, so only a cancelled context can end it in time.
        TRY(ctx.Sleep(2 * test::Limit));
        return {};
    };
    Start();
    console.Type("/model\r");
    EXPECT_TRUE(test::Eventually([&] {
        // Repeated, as the command may not be waiting yet when the first Ctrl+C arrives. The "x"
        // gives an early one some text to clear; two in a row on an empty line would quit.
        console.Type("x\x03");
        return console.Screen().contains("Could not list models: cancelled");
    }));
}

}  // namespace
}  // namespace cli::tui::chat

/*
 * Runs AgentHistory against a store in a temporary home. Events and records go in; the checks then
 * read either the raw messages, through Stored, or what a model would get, through
 * LoadConversation and linesOf. The difference matters, as stops and summaries look different in
 * the two. The Conversation tests at the end need no store: they hand ConversationOf and
 * WithSavedPlan messages built in place.
 */
#include "desktop/ui/runs/history.h"

#include <gmock/gmock.h>

#include "desktop/ui/runs/turn_notes.h"
#include "testing/full_disk.h"
#include "testing/home.h"
#include "testing/model.h"
#include "testing/outcome.h"

namespace ui {
namespace {

using namespace testing;
namespace event = assistant::event;

// One line for each message: role, tool name, content, then the calls with their arguments.
// Without a tool name the space remains, hence "user : Look"; an assistant message with no words
// and one call reads "assistant :  read{}".
std::vector<std::string> linesOf(const std::vector<sdk::Message>& messages) {
    std::vector<std::string> lines;
    for (const auto& message : messages) {
        auto& line = lines.emplace_back(message.Role + " " + message.ToolName + ": " + message.Content);
        for (const auto& call : message.ToolCalls)
            line += " " + call.Function.Name + call.Function.Arguments.String();
    }
    return lines;
}

// The order of the members counts: the store is made after its home and destroyed before it, and
// `history` keeps a reference to the store.
class History : public Test {
protected:
    std::vector<store::Message> Stored() { return store.Chat("chat")->Messages; }

    test::TemporaryHome home;
    store::Store store;
    AgentHistory history{store, "chat", "large"};
};

TEST_F(History, AStopLeavesNoChatOfItsOwn) {
    history.RecordStop();
    EXPECT_TRUE(store.Chat("chat").error().Is(store::ErrNotFound));
    history.RecordUser("Look");
    history.Close();

    AgentHistory resumed(store, "chat", "large");
    // This is how the new object learns that the chat exists. Without it, RecordStop would take
    // the run for one that never began and store nothing.
    resumed.LoadConversation(Sight::Sees);
    resumed.RecordStop();
    EXPECT_EQ(Stored().back().Role, "stop");
}

TEST_F(History, ARunThatHasEndedWasNotCutOff) {
    history.RecordUser("Look");
    history.Observe({.Type = event::MessageDelta, .Content = "Done."});
    history.Observe({.Type = event::RunFinished, .Status = assistant::run_status::Done});
    history.RecordStop(CutOff);
    EXPECT_EQ(Stored().back().Content, "Done.");

    // A canceled finish takes back the `ended` that the first one set, so the same stop is now
    // stored.
    history.Observe({.Type = event::RunFinished, .Status = assistant::run_status::Canceled});
    history.RecordStop(CutOff);
    EXPECT_EQ(Stored().back().Content, CutOff);
}

TEST_F(History, StoresWholeMessagesInTheirOrder) {
    history.RecordUser("Look");
    history.Observe({.Type = event::MessageDelta, .Content = "I "});
    history.Observe({.Type = event::MessageDelta, .Content = "hidden", .AgentType = "explore"});
    history.Observe({.Type = event::MessageDelta, .Content = "will."});
    history.Observe({.Type = event::ContextUsage});
    history.Observe({.Type = event::MessageDelta, .Content = "Now."});
    history.Observe({.Type = event::ToolCallDetected,
                     .ToolCalls = {test::Call("read", {{"z", 1}, {"a", 2}}), test::Call("bash")}});
    // Only the prompt is stored so far. The words and both calls are still pending, and the first
    // ToolFinished writes them as one message.
    EXPECT_EQ(Stored().size(), 1);
    history.Observe({.Type = event::ToolFinished, .ToolName = "read", .Content = "text"});
    history.Observe({.Type = event::ToolFinished, .ToolName = "bash", .Content = "output"});
    history.Observe({.Type = event::TaskNotification, .Content = "A task is done."});
    history.Observe({.Type = event::MessageDelta, .Content = "Done."});
    history.RecordRemark("Two tasks are open.");
    history.Observe({.Type = event::MessageDelta, .Content = "Cut o"});
    history.Close();
    history.RecordUser("Too late");

    // Read by a fresh object, so that the lines come from the store and not from anything
    // `history` still holds. "Cut o" is there because Close flushes; "Too late" came after it.
    EXPECT_THAT(linesOf(AgentHistory(store, "chat", "large").LoadConversation(Sight::Sees).Messages),
                ElementsAre("user : Look",
                            "assistant : I will.\n\nNow."
                            R"( read{"z":1,"a":2} bash{})",
                            "tool read: text", "tool bash: output", "user task_notification: A task is done.",
                            "assistant : Done.", "user : Two tasks are open.", "assistant : Cut o"));
    // Three messages reach the model as "user", but the notice and the remark are no turns of the
    // person.
    EXPECT_EQ(std::ranges::count_if(Stored(), IsUserTurn), 1);
}

TEST_F(History, KeepsWhatBecameOfAStep) {
    history.Observe({.Type = event::ToolFinished, .ToolStatus = "denied", .Content = "Not on Sundays."});
    // No call was detected before either result, so nothing is flushed and the two results are
    // messages 0 and 1.
    history.Observe({.Type = event::ToolFinished, .Status = "canceled", .ToolStatus = "done"});
    EXPECT_EQ(Stored().at(0).ToolResult.Text, R"({"status":"denied","stopped":false})");
    EXPECT_EQ(Stored().at(1).ToolResult.Text, R"({"status":"done","stopped":true})");
}

// Both calls have the same id on purpose: only the later one may lose its arguments, and "Ann" has
// to survive.
TEST_F(History, HidesWhatTurnedOutToBeASecret) {
    for (const auto* text : {"Ann", "hunter2"}) {
        auto call = test::Call("type", {{"text", text}});
        call.ID = "call_0";
        history.Observe({.Type = event::ToolCallDetected, .ToolCalls = {call}});
    }
    history.Observe({.Type = event::ToolFinished,
                     .ToolCallID = "call_0",
                     .ToolName = "type",
                     .Args = {{"text", "••••••"}},
                     .HidesSecrets = true});
    EXPECT_EQ(Stored().at(0).ToolCalls.at(0).Function.Arguments, R"({"text":"Ann"})");
    EXPECT_EQ(Stored().at(0).ToolCalls.at(1).Function.Arguments, R"({"text":"••••••"})");
}

TEST_F(History, TellsWhyANewChatCouldNotBeMade) {
    // Asked while there is still room, so that the failure comes from RecordUser. That one fails
    // at making the chat, and appendLocked passes the error on as its own.
    ASSERT_TRUE(store.ID());
    const test::FullDisk full;
    history.RecordUser("Hello");
    EXPECT_THAT(history.TakeFailure().value().Text(), HasSubstr("disk"));
}

// The summary hides "One" and "Two" from the model but deletes nothing: the store still has four
// messages, of which the model gets the two inside the summary and "Three".
TEST_F(History, AfterASummaryTheModelIsGivenThatAndWhatFollows) {
    history.RecordUser("One");
    history.Observe({.Type = event::MessageDelta, .Content = "Two"});
    history.Observe({.Type = event::Compacted, .Messages = {{"user", "In short"}, {"user", "Kept"}}});
    history.RecordUser("Three");
    EXPECT_THAT(linesOf(history.LoadConversation(Sight::Sees).Messages),
                ElementsAre("user : In short", "user : Kept", "user : Three"));
    EXPECT_THAT(
        Stored(),
        ElementsAre(Field(&store::Message::Content, "One"), Field(&store::Message::Content, "Two"),
                    Field(&store::Message::Role, SummaryRole), Field(&store::Message::Content, "Three")));

    // A second object on the same chat stands for the other window. Its message moves the chat's
    // last number past the one that `history` loaded, so the summary is refused until the chat is
    // loaded again.
    AgentHistory(store, "chat", "large").RecordUser("From another window");
    EXPECT_EQ(test::Failure(history.RecordSummary({{"user", "Short"}})),
              "the chat has changed in the meantime");
    history.LoadConversation(Sight::Sees);
    EXPECT_EQ(test::Failure(history.RecordSummary({{"user", "Short"}})), "");
    EXPECT_THAT(linesOf(history.LoadConversation(Sight::Sees).Messages), ElementsAre("user : Short"));
}

// ToolStarted alone has to store both calls. Call "2" gets its result and call "1" never does, so
// loading makes up an error for it, placed after the real result and before the next prompt.
TEST_F(History, KnowsACallInWhoseMidstTheProgramEnded) {
    auto first = test::Call("bash"), second = test::Call("read");
    first.ID = "1";
    second.ID = "2";
    history.Observe({.Type = event::ToolCallDetected, .ToolCalls = {first, second}});
    history.Observe({.Type = event::ToolStarted});
    history.Observe({.Type = event::ToolFinished, .ToolCallID = "2", .Content = "text"});
    history.RecordUser("Again");
    const auto loaded = history.LoadConversation(Sight::Sees).Messages;
    EXPECT_THAT(linesOf(loaded),
                ElementsAre("assistant :  bash{} read{}", "tool read: text",
                            StartsWith("tool bash: Error: nobody knows how this ended"), "user : Again"));
    EXPECT_EQ(loaded.at(2).ToolCallID, "1");
}

TEST_F(History, KeepsPicturesForModelsThatSee) {
    const std::string picture = "\x89PNG\r\n\x1a\n...";
    history.RecordUser("What is this?", {{picture}, {"no picture"}});
    // The first pass loads the picture from the prompt, the second from the summary that the first
    // has made. That summary is built from what a seeing model got, so the note for blind ones
    // must not find its way into it. The bytes that are no picture are gone from the start.
    for (int summaries = 0; summaries < 2; summaries++) {
        auto seen = history.LoadConversation(Sight::Sees).Messages;
        EXPECT_THAT(seen.back().Images, ElementsAre(sdk::ImageData{picture}));
        EXPECT_EQ(history.LoadConversation(Sight::Blind).Messages.back().Content,
                  "What is this?\n\n[A picture was here, which this model cannot see.]");
        history.Observe({.Type = event::Compacted, .Messages = seen});
        EXPECT_LT(Stored().back().Content.size(), 200u);
    }
}

store::Message calling(std::string content, std::string tool, std::string arguments) {
    return {.Role = "assistant",
            .Content = std::move(content),
            .Thinking = "Hm.",
            .ToolCalls = {{"function", {std::move(tool), std::move(arguments)}}}};
}

// The step and the status go into the JSON as they are, so they must not hold quotes or
// backslashes.
std::string newPlan(const std::string& step, const std::string& status) {
    return R"({"action":"new","todos":[{"content":")" + step + R"(","status":")" + status + R"("}]})";
}

// The results carry neither a tool name nor an id here, so the names in the expected lines come
// from the calls before them. The blank prompt vanishes, the calls for the first plan go together
// with their results, and "Still on it." stays without its call. Broken arguments become {}. The
// last plan is still shown although it has ended, and Shelved has its step even though the stored
// plan messages are empty lists.
TEST(Conversation, LeavesOutEarlierPlans) {
    const auto loaded = ConversationOf({
        {"user", ""},
        calling("", "todo_write", newPlan("First", "in_progress")),
        {"tool", "first written"},
        calling("Still on it.", "todo_write", R"({"action":"advance"})"),
        {"tool", "advanced"},
        calling("", "read", "{broken"),
        {"tool", "text"},
        {"plan", "[]"},
        calling("", "todo_write", newPlan("Second", "completed")),
        {"tool", "second written"},
        {"plan", "[]"},
    });
    EXPECT_THAT(linesOf(loaded.Messages),
                ElementsAre("assistant : Still on it.", "assistant :  read{}", "tool read: text",
                            HasSubstr("Second"), "tool todo_write: second written"));
    EXPECT_THAT(loaded.Shelved, ElementsAre(Field(&tools::TodoItem::Content, "Second")));
}

// Step and status decide whether the plan is already shown: "Read" in progress matches the call,
// although "Reading" is not in it, so the prompt stays "Go". With "pending" the two differ, and
// the plan is put in front.
TEST(Conversation, IsNotToldOfAPlanThatItShows) {
    const auto messages = ConversationOf({calling("", "todo_write", newPlan("Read", "in_progress"))}).Messages;
    EXPECT_EQ(WithSavedPlan("Go", {{"Read", "Reading", "in_progress"}}, messages), "Go");
    EXPECT_THAT(WithSavedPlan(" ", {{"Read", "", "pending"}}, messages), StartsWith("<saved_plan>"));
}

}  // namespace
}  // namespace ui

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

std::vector<std::string> linesOf(const std::vector<sdk::Message>& messages) {
    std::vector<std::string> lines;
    for (const auto& message : messages) {
        auto& line = lines.emplace_back(message.Role + " " + message.ToolName + ": " + message.Content);
        for (const auto& call : message.ToolCalls)
            line += " " + call.Function.Name + call.Function.Arguments.String();
    }
    return lines;
}

class History : public Test {
protected:
    std::vector<store::Message> Stored() { return store.Chat("chat")->Messages; }

    test::TemporaryHome home;
    store::Store store;
    AgentHistory history{store, "chat", "large"};
};

TEST_F(History, StoresWholeMessagesInTheirOrder) {
    history.RecordUser("Look");
    history.Observe({.Type = event::MessageDelta, .Content = "I "});
    history.Observe({.Type = event::MessageDelta, .Content = "hidden", .AgentType = "explore"});
    history.Observe({.Type = event::MessageDelta, .Content = "will."});
    history.Observe({.Type = event::ToolCallDetected,
                     .ToolCalls = {test::Call("read", {{"z", 1}, {"a", 2}}), test::Call("bash")}});
    EXPECT_EQ(Stored().size(), 1);
    history.Observe({.Type = event::ToolFinished, .ToolName = "read", .Content = "text"});
    history.Observe({.Type = event::ToolFinished, .ToolName = "bash", .Content = "output"});
    history.Observe({.Type = event::TaskNotification, .Content = "A task is done."});
    history.Observe({.Type = event::MessageDelta, .Content = "Cut o"});
    history.Close();
    history.RecordUser("Too late");

    EXPECT_THAT(
        linesOf(AgentHistory(store, "chat", "large").LoadConversation().Messages),
        ElementsAre("user : Look", R"(assistant : I will. read{"z":1,"a":2} bash{})", "tool read: text",
                    "tool bash: output", "user task_notification: A task is done.", "assistant : Cut o"));
    EXPECT_EQ(std::ranges::count_if(Stored(), IsUserTurn), 1);
}

TEST_F(History, KeepsWhatBecameOfAStep) {
    history.Observe({.Type = event::ToolFinished, .ToolStatus = "denied", .Content = "Not on Sundays."});
    EXPECT_EQ(Stored().at(0).ToolResult.Text, R"({"status":"denied"})");
}

TEST_F(History, TellsWhyANewChatCouldNotBeMade) {
    ASSERT_TRUE(store.ID());
    const test::FullDisk full;
    history.RecordUser("Hello");
    EXPECT_THAT(history.TakeFailure().value().Text(), HasSubstr("disk"));
}

TEST_F(History, ReplacesOnlyWhatItHasLoaded) {
    history.RecordUser("One");
    history.Observe({.Type = event::TaskNotification, .Content = "A task is done."});
    const auto loaded = history.LoadConversation().Messages;
    AgentHistory(store, "chat", "large").RecordUser("From another window");
    EXPECT_EQ(test::Failure(history.ReplaceMessages(loaded)), "the chat has changed in the meantime");

    EXPECT_EQ(test::Failure(history.ReplaceMessages(history.LoadConversation().Messages)), "");
    EXPECT_EQ(std::ranges::count_if(Stored(), IsUserTurn), 2);
    EXPECT_EQ(store.Chat("chat")->Title, "One");
}

store::Message calling(std::string content, std::string tool, std::string arguments) {
    return {.Role = "assistant",
            .Content = std::move(content),
            .Thinking = "Hm.",
            .ToolCalls = {{"function", {std::move(tool), std::move(arguments)}}}};
}

std::string newPlan(const std::string& step, const std::string& status) {
    return R"({"action":"new","todos":[{"content":")" + step + R"(","status":")" + status + R"("}]})";
}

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

TEST(Conversation, IsNotToldOfAPlanThatItShows) {
    const auto messages = ConversationOf({calling("", "todo_write", newPlan("Read", "in_progress"))}).Messages;
    EXPECT_EQ(WithSavedPlan("Go", {{"Read", "Reading", "in_progress"}}, messages), "Go");
    EXPECT_THAT(WithSavedPlan(" ", {{"Read", "", "pending"}}, messages), StartsWith("<saved_plan>"));
}

}  // namespace
}  // namespace ui

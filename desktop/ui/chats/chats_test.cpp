/*
 * Checks over HTTP how a chat is made, read and cut back. The fixture stores one chat with calls,
 * a result, a notification and an attachment, and a plan with a step in progress; the tests rely
 * on the positions of its messages. The store is read directly where a reply leaves something out,
 * such as an attachment's bytes.
 */
#include "desktop/ui/chats/chats.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/random.h"
#include "desktop/ui/rooms.h"
#include "testing/desktop/desktop.h"

namespace ui {
namespace {

using store::NewMessage;
using testing::HasSubstr;
using testing::StartsWith;

class ChatsTest : public testing::Test {
protected:
    ChatsTest() {
        // Two calls in one message, so that a test can tell that the result takes the name of the
        // last.
        const std::vector<store::ToolCall> calls{{"function", {"list", "{}"}}, {"function", {"read", "{}"}}};
        // Positions matter: the person wrote 0 and 5, the tool's result is 3, and 4 has the user's
        // role but is a notification.
        const std::vector messages{
            NewMessage("user", "first", {.Attachments = {{"a.png", {"bytes"}}}}),
            NewMessage("assistant", "", {.ToolCalls = calls}),
            NewMessage("assistant", "meanwhile"),
            NewMessage("tool", "text", {.ToolResult = {"{}"}}),
            NewMessage("user", "a task has ended", {.ToolName = "task_notification"}),
            NewMessage("user", "second"),
            NewMessage("assistant", "done"),
        };
        EXPECT_TRUE(Desktop.Store.SetChat({.ID = "a", .Messages = messages}));
        EXPECT_TRUE(Desktop.Store.SetChatPlan("a", {{.Content = "step", .Status = "in_progress"}}));
    }
    ChatResponse Read() { return Desktop.Get("/api/v1/chat/a").As<ChatResponse>(); }
    // Takes a position and sends the number that the store gave to the message there.
    std::string Truncate(std::size_t index) {
        const auto message = Desktop.Store.Chat("a")->Messages.at(index).ID;
        return Desktop.Post("/api/v1/chat/a/truncate", json::Write(TruncateRequest{message})).Text();
    }

    test::Desktop Desktop;
};

TEST_F(ChatsTest, ANewChatIsOnlyAnId) {
    const auto id = Desktop.Post("/api/v1/create-chat", "not JSON").As<CreateChatResponse>().ID;
    // In a UUID's text the character at 14 is the version, and version 7 begins with the time, so
    // such ids sort by age.
    EXPECT_TRUE(base::IsUuid(id) && id[14] == '7') << id;
    EXPECT_EQ(Desktop.Get("/api/v1/chat/" + id).Text(),
              R"(200 {"chat":{"id":"","messages":null,"title":"","created_at":"0001-01-01T00:00:00Z"}})");
}

TEST_F(ChatsTest, AChatThatCannotBeReadIsNotShownAsEmpty) {
    Desktop.Store.Close();
    EXPECT_EQ(Desktop.Get("/api/v1/chat/a").Status, 500);
}

TEST_F(ChatsTest, AChatComesWithItsFolderAndPlan) {
    const auto folder = Desktop.Home.File("project");
    ASSERT_TRUE(files::MakeFolders(folder));
    // The saved folder does not exist but the one above it does, so the chat is shown in that one
    // and the saved one is named as missing.
    ASSERT_TRUE(Desktop.Store.SetChatWorkspace("a", folder + "/gone"));
    const auto idle = Read();
    EXPECT_EQ(idle.Chat.Messages.at(0).Attachments.at(0).Data.Bytes, "");
    EXPECT_EQ(idle.Chat.Messages.at(3).ToolName, "read");
    EXPECT_EQ(idle.Workspace, folder);
    EXPECT_EQ(idle.WorkspaceMissing, folder + "/gone");
    EXPECT_EQ(json::Write(idle.Plan), R"([{"content":"step","status":"pending","interrupted":true}])");

    const auto run = Desktop.Rooms().Runs.Begin("a");
    EXPECT_EQ(Read().Plan.at(0).Status, "in_progress");
}

TEST_F(ChatsTest, TruncatingForgetsAMessageAndAllAfterIt) {
    EXPECT_EQ(Truncate(5), R"(200 {"messages":5})");
    // The bytes are still stored, although the cut read only the attachments' names.
    EXPECT_EQ(Desktop.Store.Chat("a")->Messages.at(0).Attachments.at(0).Data.Bytes, "bytes");
    EXPECT_TRUE(Read().Plan.empty());
    EXPECT_EQ(Truncate(0), R"(200 {"messages":0})");
}

TEST_F(ChatsTest, ARefusedTruncationChangesNothing) {
    EXPECT_THAT(Truncate(3), StartsWith("409 "));
    EXPECT_THAT(Truncate(4), StartsWith("409 "));  // no person wrote it
    // With no number sent, Message is 0, which no message of the chat has.
    EXPECT_EQ(Desktop.Post("/api/v1/chat/a/truncate", "{}").Status, 409);
    EXPECT_THAT(Desktop.Post("/api/v1/chat/b/truncate", R"({"message":1})").Text(),
                HasSubstr("chat not found: "));
    const auto run = Desktop.Rooms().Runs.Begin("a");
    EXPECT_THAT(Truncate(0), StartsWith("409 "));
    EXPECT_EQ(Read().Chat.Messages.size(), 7);
    EXPECT_EQ(Read().Plan.size(), 1);
}

}  // namespace
}  // namespace ui

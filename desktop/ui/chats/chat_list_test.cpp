/*
 * Asks for the sidebar's chats and groups over HTTP, from a desktop made anew for each test, and
 * checks the text of the replies or reads them back into the records. The fixture stores three
 * chats of known age, and its helpers turn a list into a string of ids, so that one comparison
 * covers both choice and order. Runs are begun straight in the registry. One test builds its own
 * list with given automations, and titles are tested without a desktop.
 */
#include "desktop/ui/chats/chat_list.h"

#include <gmock/gmock.h>

#include "desktop/ui/rooms.h"
#include "desktop/ui/runs/title.h"
#include "testing/desktop/desktop.h"

namespace ui {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// A chat's own title is trimmed at its ends, but a first message also has its inner whitespace
// folded. A run's mark in brackets goes only at the start, and for webhook and folder runs the
// data after the request goes too.
TEST(ChatTitle, IsWhatThePersonAskedFor) {
    // A title holds 120 characters, not bytes. These 118 and two é just fit; with three there are
    // 121, so 119 stay and the ellipsis makes 120. With a space and two letters the cut falls
    // after the space, which goes too.
    const std::string almost(118, 'a');
    const struct {
        std::string title, first, want;
    } cases[] = {
        {" Own  title ", "message", "Own  title"},
        {" ", " two\n\twords ", "two words"},
        {"", "[Scheduled run at 9:00]\nTidy up", "Tidy up"},
        {"", "[Webhook run x] Build\n\nData the webhook's caller sent: …", "Build"},
        {"", "[Folder run x] Sort\n\nFiles added or changed in /x", "Sort"},
        {"", "See [Manual run x]", "See [Manual run x]"},
        {"", "[Manual run x]", "Untitled task"},
        {almost + "éé", "", almost + "éé"},
        {almost + "ééé", "", almost + "é…"},
        {almost + " bb", "", almost + "…"},
    };
    for (const auto& c : cases) EXPECT_EQ(ChatTitle(c.title, c.first), c.want);
}

class Sidebar : public testing::Test {
protected:
    Sidebar() {
        for (const std::string id : {"a", "b", "c"}) {
            // The letter's code gives the second, 97 to 99, so c is the newest and a full list
            // reads cba.
            const auto at = base::Time::Unix(id[0]);
            // Only c opens with a run's mark, by which the scheduled filter finds it although
            // nothing is scheduled. Its ö lets a search for Ö show that case is ignored beyond
            // ASCII.
            const auto words = id == "c" ? "[Manual run now] Größe" : "about " + id;
            EXPECT_TRUE(
                Desktop.Store.SetChat({.ID = id,
                                       .Messages = {{.Role = "user", .Content = words, .UpdatedAt = at}},
                                       .CreatedAt = at}));
        }
    }
    ChatListResponse List(const std::string& query) {
        return Desktop.Get("/api/v1/chats?" + query).As<ChatListResponse>();
    }
    std::string IDs(const std::string& query) {
        std::string ids;
        for (const auto& chat : List(query).Chats) ids += chat.ID;
        return ids;
    }
    std::string Group(const std::string& name) {
        const auto made = Desktop.Post("/api/v1/chat-groups", json::Write(ChatGroupRequest{name}));
        EXPECT_EQ(made.Status, 201);
        return made.As<ChatGroupItem>().ID;
    }
    test::Reply Meta(const std::string& id, const ChatMetaRequest& change) {
        return Desktop.Ask("PATCH", "/api/v1/chat/" + id + "/meta", json::Write(change));
    }

    test::Desktop Desktop;
};

TEST_F(Sidebar, ListsByEachFilter) {
    EXPECT_EQ(Desktop.Get("/api/v1/chats?filter=working").Text(),
              R"(200 {"chats":[],"next":null,"groups":[]})");
    const auto group = Group("Work");
    EXPECT_TRUE(Meta("a", {.Pinned = true}).As<ChatListItem>().PinnedAt);
    EXPECT_EQ(Meta("b", {.GroupID = group}).As<ChatListItem>().GroupID, group);
    // Both are held to the end of the test, so that their chats still count as running when the
    // cases are asked.
    const auto first = Desktop.Rooms().Runs.Begin("a"), second = Desktop.Rooms().Runs.Begin("b");

    // By now a is pinned, b is in the group and c is neither. Ids only narrow a list: a,,c still
    // comes newest first, its empty id skipped, and c,a among the working leaves a. The last case
    // goes on after a first page of c and b.
    const std::pair<std::string, std::string> cases[] = {
        {"limit=100&filter=all", "cba"},
        {"section=recents", "c"},
        {"section=group&group=" + group, "b"},
        {"filter=pinned", "a"},
        {"filter=grouped", "b"},
        {"filter=scheduled", "c"},
        {"filter=working", "ba"},
        {"filter=working&ids=c,a", "a"},
        {"ids=a,,c", "ca"},
        {"q=GR%C3%96", "c"},
        {"limit=2&cursor=" + List("limit=2").Next, "a"},
    };
    for (const auto& [query, want] : cases) EXPECT_EQ(IDs(query), want) << query;
    EXPECT_TRUE(List("ids=a").Chats.at(0).Running);
    EXPECT_THAT(Desktop.Get("/api/v1/chats/overview").Text(),
                testing::AllOf(
                    StartsWith(R"(200 {"total":3,"pinned":1,"recents":1,)"),
                    HasSubstr(R"("count":1,"unpinned":1}],"running":["a","b"],"waiting":[],"scheduled":{},)")));
}

TEST_F(Sidebar, SaysWhatIsWrong) {
    const auto group = "chat-groups/" + Group("Work");
    // Each want is the start of the reply, so a bare status leaves the wording open. The limit
    // runs from 1 to 100. Empty ids between commas count as well: 99 commas make 100 ids and pass,
    // 100 make 101 and do not.
    const struct {
        std::string method, path, body, want;
    } cases[] = {
        {"GET", "chats?limit=0", "", R"(400 {"error":"Ask for section)"},
        {"GET", "chats?limit=101", "", "400"},
        {"GET", "chats?limit=x", "", "400"},
        {"GET", "chats?ids=" + std::string(99, ','), "", "200"},
        {"GET", "chats?ids=" + std::string(100, ','), "", "400"},
        {"GET", "chats?filter=x", "", "400"},
        {"GET", "chats?section=x", "", R"(400 {"error":"Ask for section)"},
        {"GET", "chats?cursor=x", "", "400"},
        {"POST", "chat-groups", R"({"name":"n","before":""})", R"(400 {"error":"Send the group)"},
        {"POST", "chat-groups", R"({"name":"n","colour":1})", "400"},
        {"POST", "chat-groups", json::Write(ChatGroupRequest{std::string(61, 'n')}),
         R"(400 {"error":"A group name)"},
        {"PATCH", group, R"({"name":null})", "400"},
        {"PATCH", group, R"({"before":"x"})", R"(404 {"error":"That group no longer exists."})"},
        {"DELETE", "chat-groups/x", "", "404"},
        {"PATCH", "chat/a/meta", "", R"(400 {"error":"Send the change)"},
        {"PATCH", "chat/x/meta", "{}", R"(404 {"error":"That task no longer exists."})"},
        {"PATCH", "chat/a/meta", R"({"pinBefore":""})", R"(409 {"error":"Only pinned)"},
    };
    for (const auto& c : cases)
        EXPECT_THAT(Desktop.Ask(c.method, "/api/v1/" + c.path, c.body).Text(), StartsWith(c.want))
            << c.path << c.body;
}

TEST_F(Sidebar, GroupsAreRenamedMovedAndDeletedWithoutTheirChats) {
    const auto one = Group("One"), two = Group("Two");
    Meta("a", {.GroupID = one});
    // One request does both: Two gets a new name and goes in front of One.
    Desktop.Ask("PATCH", "/api/v1/chat-groups/" + two, json::Write(ChatGroupRequest{"First", one}));
    EXPECT_EQ(List("").Groups.at(0).Name, "First");
    EXPECT_EQ(Desktop.Ask("DELETE", "/api/v1/chat-groups/" + one).Text(), "204");
    // Chat a has lost its group and is among the recents again.
    EXPECT_EQ(IDs("section=recents"), "cba");
}

TEST_F(Sidebar, ARunningChatIsNotDeleted) {
    auto run = Desktop.Rooms().Runs.Begin("a");
    EXPECT_THAT(Desktop.Ask("DELETE", "/api/v1/chat/a").Text(),
                StartsWith(R"(409 {"error":"This task is still)"));
    run.Release();
    EXPECT_EQ(Desktop.Ask("DELETE", "/api/v1/chat/a").Text(), "204");
    EXPECT_EQ(Desktop.Ask("DELETE", "/api/v1/chat/a").Text(), "404");
    EXPECT_EQ(IDs(""), "cb");
}

TEST_F(Sidebar, ADeletedChatLeavesNothingRunning) {
    // Holding the shells here lets the test still ask them after the chat's own hold on them has
    // gone.
    const auto shells = Desktop.Rooms().Kept.Take("a", "/", nullptr).Shells;
    ASSERT_TRUE(shells->Start("sleep 1000", "/"));
    const auto outputs = assistant::SavedOutputsFolder("a");
    ASSERT_TRUE(assistant::NewSavedOutput(outputs, "bash"));
    EXPECT_EQ(Desktop.Ask("DELETE", "/api/v1/chat/a").Text(), "204");
    // The process may take a moment to end, so this waits, while the folder must be gone by the
    // time of the reply.
    EXPECT_TRUE(test::Eventually([&] { return shells->Running() == 0; }));
    EXPECT_EQ(Desktop.Rooms().Kept.PeekAgentShells("a"), nullptr);
    EXPECT_FALSE(files::Exists(outputs));
}

TEST_F(Sidebar, ShowsAndDeletesAChatsAutomations) {
    Meta("a", {.GroupID = Group("Reports")});
    std::string deleted;
    // Chat a is in a group and its message has no run's mark, so it passes the section and the
    // filter only through what these functions give. WaitingChats keeps its default, an empty
    // list.
    ChatList list(Desktop.Store, Desktop.Rooms().Runs,
                  {.NewestRunChats = [] { return ChatAutomations::IDs{"a"}; },
                   .RunChats = [] { return ChatAutomations::IDs{"a"}; },
                   .NextRunByChat =
                       [] {
                           return ChatAutomations::Times{{"a", base::Time::Unix(60)}};
                       },
                   .EndWithChat = [&](const std::string& id) { deleted = id; }});
    base::Context ctx;
    net::Request request{.Ctx = ctx, .Query = "section=recents&filter=scheduled&q=about"};
    test::RecordingWriter writer;
    Call call{ctx, request, writer, "a"};
    ASSERT_TRUE(list.ListChats(call));
    EXPECT_THAT(writer.Body(), HasSubstr(R"("scheduled":true,"nextRun":"1970-01-01T00:01:00Z")"));
    ASSERT_TRUE(list.DeleteChat(call));
    EXPECT_EQ(deleted, "a");
}

}  // namespace
}  // namespace ui

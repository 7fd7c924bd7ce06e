/*
 * Checks lists, pins, groups and counts against a real Store in a temporary home. Each test starts
 * from the same six chats, and List joins the ids of all pages into one string, so that a single
 * comparison covers filter, order and paging.
 */
#include <gmock/gmock.h>

#include "desktop/store/store.h"
#include "testing/home.h"

namespace store {
namespace {

// Six chats of the same second, so that only their ids order them. "a" and "b" are in the group, "b" and "c"
// are pinned.
struct sidebar : testing::Test {
    sidebar() {
        const auto time = base::Time::Unix(1'700'000'000);
        // The texts are picked for the searches below. "50%" must not find "500", as it would if
        // the percent sign were a wildcard; the Greek word ends in a sigma that has two lower-case
        // forms; "late" lies behind the first 600 characters.
        const std::pair<std::string, std::string> chats[] = {{"a", "50% of ΟΔΟΣ"},
                                                             {"b", "500 Äpfel"},
                                                             {"c", "[Manual run 1]"},
                                                             {"d", "[Manual note] run it"},
                                                             {"e", std::string(600, 'x') + "late"},
                                                             {"f", ""}};
        for (const auto& [id, text] : chats)
            EXPECT_TRUE(
                Store.SetChat({id, {{.Role = "user", .Content = text, .UpdatedAt = time}}, "T" + id, time}));
        EXPECT_TRUE(Store.SetChatGroup("a", Group));
        EXPECT_TRUE(Store.UpdateChatMeta("b", {.Pinned = true, .GroupID = Group}));
        EXPECT_TRUE(Store.SetChatPinned("c", true));
    }

    // The ids of all pages, one chat to a page.
    std::string List(ChatListOptions options) {
        std::string ids;
        // One chat to a page sends every step but the first through a cursor.
        options.Limit = 1;
        do {
            const auto page = Store.ListChats(options);
            // Errors come back as text, so the table of cases can hold them next to the lists.
            if (!page) return page.error().Text();
            for (const auto& chat : page->Chats) ids += chat.ID;
            options.Cursor = page->Next;
        } while (!options.Cursor.empty());
        return ids;
    }

    // Members are built in this order and destroyed in reverse: the home exists before the Store
    // opens and outlasts it, and Group needs a Store that works.
    const test::TemporaryHome Home;
    store::Store Store;
    const std::string Group = Store.CreateChatGroup(" Work ").value().ID;
};

TEST_F(sidebar, ListsEachSectionPageByPage) {
    using ids = std::vector<std::string>;
    // With RecentsAlso, "a" joins Recents but the pinned "b" does not. Scheduled finds "c" by its
    // first message and "f" by its id. In "äpFEL tb" one word is in the message and the other in
    // the title.
    const std::pair<ChatListOptions, std::string_view> cases[] = {
        {{}, "fedcba"},
        {{.Section = "pinned"}, "cb"},
        {{.Section = "recents"}, "fed"},
        {{.Section = "recents", .RecentsAlso = {"a", "b"}}, "feda"},
        {{.Section = "group", .GroupID = Group}, "ba"},
        {{.PinnedOnly = true, .GroupedOnly = true}, "b"},
        {{.Scheduled = true, .ScheduledIDs = {"f"}}, "fc"},
        {{.IDs = ids{"a", "e"}}, "ea"},
        {{.IDs = ids{}}, ""},
        {{.Query = "50%"}, "a"},
        {{.Query = "οδος  WORK"}, "a"},
        {{.Query = "äpFEL tb"}, "b"},
        {{.Query = "late"}, ""},
        {{.Query = "x x x x x x x x ninth"}, "e"},
        {{.Section = "Pinned"}, "invalid chat list request: unknown section \"Pinned\""},
        {{.Section = "group"}, "invalid chat list request: a group list needs a group"},
        {{.Cursor = "eyJvIjoxfQ"}, "invalid chat list request: bad cursor"},
        {{.Section = "pinned", .Cursor = "!"}, "invalid chat list request: bad cursor"},
    };
    for (const auto& [options, want] : cases)
        EXPECT_EQ(List(options), want) << options.Section << options.Query;

    // The message makes "a" the latest chat, which moves it to the front of the full list. In the
    // group the pinned "b" still comes first.
    ASSERT_TRUE(Store.AppendMessage("a", NewMessage("assistant", "")));
    EXPECT_EQ(List({}), "afedcb");
    EXPECT_EQ(List({.Section = "group", .GroupID = Group}), "ba");
}

TEST_F(sidebar, OrdersPins) {
    ASSERT_TRUE(Store.SetChatPinned("d", true));
    // Pinning "b" again does not move it: the newest pin "d" leads and "b" stays last.
    ASSERT_TRUE(Store.SetChatPinned("b", true));
    EXPECT_EQ(List({.Section = "pinned"}), "dcb");
    // The first move puts "b" before "c", giving d, b, c. The empty target then sends "d" to the
    // end.
    ASSERT_TRUE(Store.MoveChatPin("b", "c"));
    ASSERT_TRUE(Store.MoveChatPin("d", ""));
    EXPECT_EQ(List({.Section = "pinned"}), "bcd");
    EXPECT_EQ(Store.MoveChatPin("b", "e").error().Text(), "chat is not pinned: e");
    EXPECT_EQ(Store.MoveChatPin("x", "b").error().Text(), "chat not found: x");
    // The unknown group must stop the whole update; the list below shows that "e" was not pinned
    // either.
    EXPECT_TRUE(Store.UpdateChatMeta("e", {.Pinned = true, .GroupID = "x"}).error().Is(ErrChatGroupNotFound));
    ASSERT_TRUE(Store.SetChatPinned("c", false));
    EXPECT_EQ(List({.Section = "pinned"}), "bd");
    // A chat with neither pin nor group has no entry left.
    EXPECT_FALSE(Store.ChatMetas()->contains("c"));
}

TEST_F(sidebar, CountsAndOrdersGroups) {
    // The repeated "a" counts once and the pinned "b" not at all, so Recents is 6 - 2 + 1 - 1 = 4.
    const auto before = Store.ChatOverviewWith({"a", "a", "b"}).value();
    EXPECT_EQ(std::tuple(before.Total, before.Pinned, before.Recents), std::tuple(6, 2, 4));
    EXPECT_EQ(std::tuple(before.Groups.at(0).Name, before.Groups[0].Count, before.Groups[0].Unpinned),
              std::tuple("Work", 2, 1));
    EXPECT_TRUE(Store.RenameChatGroup(Group, std::string(61, 'x')).error().Is(ErrInvalidChatGroupName));
    EXPECT_NE(Store.ChatOverviewWith({"a", "a", "b"})->Stamp, before.Stamp);

    const auto second = Store.CreateChatGroup("Home").value();
    EXPECT_EQ(second.Position, 1);
    EXPECT_EQ(Store.MoveChatGroup(second.ID, Group).value().Position, 0);
    EXPECT_EQ(Store.MoveChatGroup(Group, "x").error().Text(), "chat group not found: x");
    ASSERT_TRUE(Store.DeleteChatGroup(Group));
    EXPECT_TRUE(Store.DeleteChatGroup(Group).error().Is(ErrNotFound));
    // Without its group "a" falls back to Recents, while "b" is still pinned and stays out.
    EXPECT_EQ(List({.Section = "recents"}), "feda");
    EXPECT_EQ(Store.ChatGroups()->size(), 1u);
}

}  // namespace
}  // namespace store

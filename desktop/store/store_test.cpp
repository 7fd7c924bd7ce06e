/*
 * Tests the store on real SQLite files in a temporary home folder. Most steps go through Store,
 * while a second, raw connection prepares old or broken contents and looks at the columns as they
 * are stored. The tests cover settings, import and upgrade, the round trip of a chat, kinds of
 * errors, a full disk, parallel changes and a killed process. The fixture's Store opens its
 * database on first use, so a test can first put files in its place.
 */
#include "desktop/store/store.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>

#include <thread>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/random.h"
#include "config/support_folder.h"
#include "desktop/store/sql.h"
#include "testing/full_disk.h"
#include "testing/home.h"

namespace store {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct stored : testing::Test {
    // Makes the folder itself, as the Store may not have opened yet. Each call is a new
    // connection, which closes at the end of the calling statement.
    std::unique_ptr<sql::Connection> Raw() {
        EXPECT_TRUE(files::MakeFolders(config::SupportFolder()));
        return sql::Connection::Open(config::SupportFolder() + "/db.sqlite").value();
    }
    std::vector<std::string> Column(std::string_view query) {
        return Raw()->All(query, {}, &sql::Row::Text).value();
    }

    // Home must stand before Store: the Store works out its path when it is constructed, and
    // members are constructed in this order.
    const test::TemporaryHome Home;
    store::Store Store;
};

base::Time at(std::string_view text) { return base::Time::Parse(text).value(); }

TEST_F(stored, KeepsItsIdAndSettingsForItsOwnerAlone) {
    const auto id = Store.ID().value();
    // Index 14 is the version digit of a UUID, after 8 digits, a hyphen, 4 digits and a hyphen; 7
    // marks one that is ordered by time.
    EXPECT_TRUE(base::IsUuid(id) && id[14] == '7') << id;
    EXPECT_EQ(Store.Settings()->LastHomeView, "chat");
    ASSERT_TRUE(
        Store.SetSettings({.SelectedModel = "a", .LastHomeView = " Console ", .UpdateChannel = "nightly"}));
    // Names one field only, so the "a" set before must still be there in the JSON below.
    ASSERT_TRUE(Store.ChangeSettings({.CloudWorkspaceID = "w"}));
    ASSERT_TRUE(Store.SetWindowSize({800, 600}));
    Store.Close();
    // A closed Store keeps its closed database and doesn't open it again, so this fails.
    EXPECT_FALSE(Store.ID());

    // A second Store has nothing in memory, so what it returns comes from the file.
    store::Store again;
    EXPECT_EQ(again.ID().value(), id);
    EXPECT_EQ(again.WindowSize()->Height, 600);
    EXPECT_EQ(
        json::Write(again.Settings().value()),
        R"({"SelectedModel":"a","LastHomeView":"console","OnboardingVersion":0,"AutoUpdateEnabled":false,)"
        R"("CloudWorkspaceID":"w","CloudWorkspaceName":"","UpdateChannel":"stable"})");
    EXPECT_EQ(files::Stat(again.DataFile("db.sqlite"))->Mode, 0600u);
    EXPECT_EQ(files::Stat(again.Dir())->Mode, 0700u);
}

TEST_F(stored, NamesTheFileThatIsDamaged) {
    // It needs some content that isn't SQLite's, since an empty file counts as a new database.
    ASSERT_TRUE(files::WriteAtomic(Store.DataFile("db.sqlite"), std::string(9000, 'x')));
    EXPECT_THAT(Store.ID().error().Text(), HasSubstr(Store.DataFile("db.sqlite") + " is damaged (file is not"));
}

TEST_F(stored, ImportsTheOldSettingsFileOnce) {
    ASSERT_TRUE(files::WriteAtomic(Store.DataFile("config.json"), R"({"id":"old","first-time-run":true})"));
    EXPECT_EQ(Store.ID().value(), "old");
    EXPECT_EQ(Store.Settings()->OnboardingVersion, 1);
    ASSERT_TRUE(Store.SetHasCompletedFirstRun(false));
    // The old file still says true. If a new Store imported it again, the false just saved would
    // be lost.
    EXPECT_FALSE(store::Store().HasCompletedFirstRun().value());
}

TEST_F(stored, BringsTheFirstVersionUpToDate) {
    // The rows hold dates in several short forms, a group that doesn't exist, and a message of a
    // chat that doesn't exist.
    ASSERT_TRUE(Raw()->Script(R"(
        CREATE TABLE settings (id INTEGER PRIMARY KEY, device_id TEXT DEFAULT '', has_completed_first_run DEFAULT 0,
            expose, browser, models, agent, tools, working_dir, window_width, window_height,
            config_migrated DEFAULT 0, remote, schema_version DEFAULT 1);
        INSERT INTO settings (id, remote) VALUES (1, 'forgotten');
        CREATE TABLE chats (id TEXT PRIMARY KEY, title, created_at);
        CREATE TABLE messages (id INTEGER PRIMARY KEY, chat_id, role, content, thinking, stream, model_name,
            model_cloud, model_kovowenlo_host, created_at, updated_at, thinking_time_start, thinking_time_end);
        CREATE TABLE chat_meta (chat_id TEXT PRIMARY KEY, pinned, pinned_at, group_id);
        INSERT INTO chats VALUES ('a', 'A', '2025-01-01'), ('b', 'B', '2025-01-02T10:30');
        INSERT INTO chat_meta VALUES ('a', 1, '2025-01-01 10:00', 'gone'), ('b', 1, '2025-01-01 11:00', NULL);
        INSERT INTO messages (chat_id, role, updated_at) VALUES ('a', 'user', '2025-03-01 23:00:00+09:00'),
            ('a', 'user', '2025-03-01 15:00:00+00:00'), ('gone', 'user', '');)"));
    EXPECT_EQ(Store.Chat("b").value().CreatedAt, at("2025-01-02T10:30:00Z"));
    // A NULL in any of the four columns would make the joined text NULL, which reads as empty. The
    // old 'forgotten' must not appear in it.
    EXPECT_THAT(Column("SELECT schema_version || onboarding_version || context_length || remote FROM settings"),
                ElementsAre("2510"));
    // 23:00+09:00 is 14:00 in UTC, so the message of 15:00 is the later one, although its text
    // sorts first. Chat b has no messages and takes its creation time.
    EXPECT_THAT(Column("SELECT updated_at FROM chats"),
                ElementsAre("2025-03-01 15:00:00", "2025-01-02 10:30:00"));
    // The later pin comes first: b, pinned at 11:00, gets 0 and a gets 1. The group 'gone' is
    // dropped from a.
    EXPECT_THAT(Column("SELECT pin_position || IFNULL(group_id, '') FROM chat_meta ORDER BY chat_id"),
                ElementsAre("1", "0"));
    EXPECT_THAT(Column("SELECT chat_id FROM messages"), ElementsAre("a", "a"));

    const auto columns =
        "SELECT t.name || '.' || c.name FROM sqlite_master t, pragma_table_info(t.name) c ORDER BY 1";
    // ID() makes the database, and the temporary Store closes at the end of this statement, before
    // the file is compared. A column that an upgrade forgets, or that only an upgrade adds, shows
    // as a difference.
    ASSERT_TRUE(store::Store(Home.File("fresh")).ID());
    EXPECT_EQ(Column(columns),
              sql::Connection::Open(Home.File("fresh")).value()->All(columns, {}, &sql::Row::Text).value());
}

TEST_F(stored, GivesAChatBackAsItWasWritten) {
    const auto time = at("2025-03-01T14:05:09.25+01:00");
    Chat chat{.ID = "c", .Title = "T", .CreatedAt = time};
    // Each message has something easily lost: a zero byte within a text, a byte that isn't UTF-8,
    // an empty attachment, tool calls not in order of name, and JSON keys not in order of the
    // alphabet.
    chat.Messages = {
        NewMessage("user", std::string("a\0b", 3), {.Attachments = {{"media:a", {"\xff"}}, {"empty", {}}}}),
        NewMessage("assistant", "",
                   {.Thinking = "hm",
                    .Model = "m",
                    .ToolCalls = {{"function", {"b", "{}", {"1"}}, "call_0"}, {"function", {"a", "{}"}}},
                    .ThinkingTimeStart = time}),
        NewMessage("user", "done", {.ToolName = "task_notification", .ToolResult = {R"({"z":1,"a":2})"}}),
    };
    ASSERT_TRUE(Store.SetChat({.ID = "c", .Messages = {NewMessage("user", "replaced")}, .CreatedAt = time}));
    // Gives no creation time, yet the chat must keep the one from the first write, while its title
    // and messages are replaced.
    ASSERT_TRUE(Store.SetChat({.ID = "c", .Messages = {chat.Messages[0], chat.Messages[1]}, .Title = "T"}));
    ASSERT_TRUE(Store.AppendMessage("c", chat.Messages[2]));
    auto again = Store.Chat("c").value();
    // Saved messages have numbers and those in `chat` have none, so each is checked and set to 0
    // before the comparison.
    for (auto& message : again.Messages) EXPECT_GT(std::exchange(message.ID, 0), 0);
    EXPECT_EQ(json::Write(again), json::Write(chat));
    EXPECT_THAT(Column("SELECT created_at FROM chats"), ElementsAre("2025-03-01 14:05:09.25+01:00"));
    EXPECT_EQ(Store.ChatWithOptions("c", Attachments::NamesOnly)->Messages[0].Attachments[0].Data.Bytes, "");
    EXPECT_THAT(Store.AttachmentNamesWithPrefix("media:").value(), ElementsAre("media:a"));
    // The chat has two user messages, but a summary carries just the first.
    EXPECT_EQ(Store.Chats()->at(0).Messages.size(), 1u);

    ASSERT_TRUE(files::WriteAtomic(Store.ImgDir() + "/c/a.png", ""));
    // As a folder name, ".." would lead out of the image folder. The call succeeds, like that for
    // any chat that doesn't exist, and must leave the images of c alone.
    ASSERT_TRUE(Store.DeleteChat(".."));
    EXPECT_TRUE(files::Exists(Store.ImgDir() + "/c"));
    ASSERT_TRUE(Store.DeleteChat("c"));
    EXPECT_FALSE(files::Exists(Store.ImgDir() + "/c"));
    EXPECT_THAT(Column("SELECT id FROM attachments UNION SELECT id FROM tool_calls"), testing::IsEmpty());
}

TEST_F(stored, TellsAMissingChatFromAFailure) {
    EXPECT_EQ(Store.Chat("x").error().Text(), "not found: chat x");
    EXPECT_TRUE(Store.ChatSummary("x").error().Is(ErrNotFound));
    EXPECT_TRUE(Store.SetChatWorkspace("x", "/").error().Is(ErrChatNotFound));
    // SQLite itself refuses this row, which depends on the foreign keys that Connection::Open
    // turns on.
    EXPECT_THAT(Store.AppendMessage("x", {}).error().Text(), HasSubstr("insert message: FOREIGN KEY"));
    ASSERT_TRUE(Store.EnsureChat("x").value());
    // The chat exists but can't be read now. Reported as not found, it would look like a chat that
    // was never there.
    ASSERT_TRUE(Raw()->Script("DROP TABLE tool_calls"));
    EXPECT_FALSE(Store.Chat("x").error().Is(ErrNotFound));
}

TEST_F(stored, KeepsTheChatWhenTheDiskIsFull) {
    ASSERT_TRUE(Store.SetChat({.ID = "c", .Messages = {NewMessage("user", "kept")}}));
    {
        const test::FullDisk full;
        // SetChat replaces all messages, so "kept" survives only if the whole transaction is
        // undone.
        EXPECT_FALSE(Store.SetChat({.ID = "c", .Messages = {NewMessage("user", std::string(1 << 20, 'x'))}}));
    }
    // Also shows that the failed write left no transaction open on the writer.
    ASSERT_TRUE(Store.AppendMessage("c", NewMessage("assistant", "more")));
    EXPECT_EQ(Store.Chat("c")->Messages.at(0).Content, "kept");
}

TEST_F(stored, KeepsAChatsStateAndLosesNoUsage) {
    ASSERT_TRUE(Store.EnsureChat("c").value());
    EXPECT_FALSE(Store.EnsureChat("c").value());
    ASSERT_TRUE(Store.SetChatWorkspace("c", " /w "));
    ASSERT_TRUE(Store.SetChatPlan("c", {{.Content = "a", .Status = "pending"}}));
    // 256 << 10 is 262144 characters of content. The refused plan must leave the earlier one in
    // place, as checked below.
    EXPECT_TRUE(Store.SetChatPlan("c", {{.Content = std::string(256 << 10, 'x')}}).error().Is(ErrPlanTooLarge));
    EXPECT_EQ(Store.ChatTaskState("c")->Workspace, "/w");
    EXPECT_EQ(Store.ChatTaskState("c")->Plan.at(0).Content, "a");

    // '{' is broken JSON, while '{}' is valid but no list. Both must read as none, and counting
    // then starts from zero.
    ASSERT_TRUE(Raw()->Script("UPDATE chats SET usage = '{', plan = '{}'"));
    EXPECT_FALSE(Store.ChatUsage("c").value());
    EXPECT_THAT(Store.ChatTaskState("c")->Plan, testing::IsEmpty());
    std::vector<std::jthread> runs;
    for (int i = 0; i < 8; i++)
        runs.emplace_back(
            [&] { EXPECT_TRUE(Store.UpdateChatUsage("c", [](ChatUsage& usage) { usage.Runs++; })); });
    // Destroying a jthread joins it, so all eight changes are done before the column is read. Two
    // that read the same old value would leave fewer than 8 runs.
    runs.clear();
    EXPECT_THAT(Column("SELECT usage FROM chats"), ElementsAre(R"({"runs":8})"));
}

// Each start lives a little longer, from the middle of making the tables to some messages.
TEST_F(stored, HasEveryAnsweredWriteAfterAKill) {
    std::size_t answered = 0;
    for (int start = 0; start < 25 || answered == 0; start++) {
        auto told = base::NewPipe().value();
        // The fixture's Store hasn't opened its database yet, which matters because a SQLite
        // connection must not be carried across a fork.
        const auto writer = ::fork();
        if (writer == 0) {
            store::Store own;
            // A mark goes out only after both calls have returned, so each mark stands for a write
            // that was answered.
            while (own.EnsureChat("c") && own.AppendMessage("c", NewMessage("user", "a")))
                if (::write(told.Write.Number(), "x", 1) != 1) break;
            ::_exit(1);
        }
        // While this process held a writing end too, the reading loop below would never come to
        // the end of the pipe.
        told.Write.Close();
        // Division of whole numbers gives 0 ms for starts 0 to 3, 12 ms for start 12 and 48 ms for
        // start 24.
        std::this_thread::sleep_for(
            std::chrono::milliseconds(start * start / 12));  // a slow machine needs seconds
        ::kill(writer, SIGKILL);
        int status = 0;
        ::waitpid(writer, &status, 0);
        // A child that leaves its loop exits by itself instead of dying from the signal, which
        // gives away a failed write.
        ASSERT_TRUE(WIFSIGNALED(status)) << "a write failed at start " << start;
        for (char mark; ::read(told.Read.Number(), &mark, 1) == 1;) answered++;
    }
    // A kill between a write and its mark leaves a message that wasn't counted, so there may be
    // more messages than marks but never fewer.
    EXPECT_GE(Store.Chat("c").value().Messages.size(), answered);
    EXPECT_THAT(Column("PRAGMA integrity_check"), ElementsAre("ok"));
}

}  // namespace
}  // namespace store

/*
 * Drives a running server through the test desktop to check who is let in, whose large uploads are
 * waited for, and what a start does with the remains of an earlier launch. The first two tests
 * send requests without the right credentials and look at the status alone. The last one prepares
 * files and chats on disk, then restarts the server so that its start-up jobs find them.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <set>

#include "base/files/files.h"
#include "base/text.h"
#include "desktop/ui/rooms.h"
#include "testing/desktop/desktop.h"
#include "testing/sockets/wire.h"

namespace ui {
namespace {

TEST(Server, GuardsAllButThePageAndRedeeming) {
    test::Desktop desktop;
    const std::set<std::string_view> open{"/", "/api/v1/remote/redeem"};
    std::set<std::pair<std::string_view, std::string_view>> seen;
    // The loop takes the server's own route table, so a new route is covered at once and has to be
    // added to `open` if it is meant to answer strangers.
    for (const auto& route : Routes(desktop.Rooms())) {
        EXPECT_TRUE(seen.emplace(route.Method, route.Path).second) << "twice: " << route.Path;
        if (open.contains(route.Path)) continue;
        // A parameter becomes a plain word, as "{id}" becomes "id", so that the path still fits
        // its route.
        const auto path = text::ReplaceAll(text::ReplaceAll(route.Path, "{", ""), "}", "");
        EXPECT_EQ(desktop.AskWith({}, std::string(route.Method), path).Status, 403)
            << route.Method << " " << path;
    }
}

TEST(Server, WaitsForALargeBodyOnlyFromTheWindow) {
    test::Desktop desktop;
    const auto cookie = "Cookie: token=" + std::string(test::Desktop::Token) + "\r\n";
    // With Expect: 100-continue the server answers before the body is sent: 100 asks for it, 413
    // turns it down by its announced length. The right cookie isn't enough when the Origin is a
    // foreign one.
    const std::pair<std::string, std::string> cases[] = {
        {"", "413"},
        {"Cookie: token=guessed\r\n", "413"},
        {cookie + "Origin: http://127.0.0.1:1\r\n", "413"},
        {cookie, "100"},
    };
    for (const auto& [fields, status] : cases) {
        test::Wire client(text::ReplaceAll(desktop.Url(), "http://", ""));
        client.Send("POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 500000000\r\nExpect: 100-continue\r\n" +
                    fields + "\r\n");
        EXPECT_THAT(client.ReadUntil("\r\n\r\n"), testing::StartsWith("HTTP/1.1 " + status)) << fields;
    }
}

TEST(Server, ClearsWhatAnEarlierLaunchLeft) {
    test::Desktop desktop;
    const auto marker = desktop.Store.DataFile("tasks-running");
    const auto scratch = desktop.Home.File(".kovowenlo/sessions/old");
    ASSERT_TRUE(desktop.Store.EnsureChat("crashed"));
    ASSERT_TRUE(desktop.Store.EnsureChat("answered"));
    ASSERT_TRUE(
        desktop.Store.AppendMessage("answered", store::NewMessage("assistant", "All six are renamed.")));
    // No chat "deleted" was ever made: its line stands for a chat that went away after the marker
    // was written, and must not bring it back.
    ASSERT_TRUE(files::WriteAtomic(marker, "crashed\nanswered\ndeleted\n"));
    ASSERT_TRUE(files::MakeFolders(scratch));
    // Zeroed times mean 1970, which makes the folder old enough to be cleaned.
    const timespec longAgo[2] = {};
    ASSERT_EQ(::utimensat(AT_FDCWD, scratch.c_str(), longAgo, 0), 0);

    desktop.Restart();
    EXPECT_FALSE(files::Exists(marker));
    EXPECT_THAT(desktop.Store.Chat("crashed")->Messages.back().Content, testing::HasSubstr("cut off"));
    EXPECT_EQ(desktop.Store.Chat("answered")->Messages.size(), 1u);
    EXPECT_FALSE(desktop.Store.Chat("deleted"));
    // The chats are dealt with before Serve returns, but the scratch folders are cleaned in the
    // background, so this one has to be waited for.
    EXPECT_TRUE(test::Eventually([&] { return !files::Exists(scratch); }));
}

}  // namespace
}  // namespace ui

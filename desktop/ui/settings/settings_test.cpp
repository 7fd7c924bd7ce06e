/*
 * Tests the settings and the page's own preferences, mostly over HTTP against a test desktop. The
 * test of the updater's callbacks calls Settings directly, since it has to record what they hear.
 * A full disk makes saves fail, to show that a failed change is neither announced nor kept. The
 * preference tests share a fixture that also reaches the file behind the server, to plant contents
 * and to see what was written.
 */
#include "desktop/ui/settings/settings.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "identity/workspace.h"
#include "testing/desktop/desktop.h"
#include "testing/full_disk.h"

namespace ui {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

TEST(Settings, AChangeKeepsOrClearsWhatItLeavesOut) {
    test::Desktop desktop;
    EXPECT_EQ(
        desktop
            .Post("/api/v1/settings", R"({"SelectedModel":"m","AutoUpdateEnabled":true,"OnboardingVersion":2,
                      "CloudWorkspaceID":" w ","CloudWorkspaceName":" W ","UpdateChannel":" BETA "})")
            .Status,
        200);
    EXPECT_EQ(identity::CloudWorkspaceID(), "w");
    // An empty change clears the model and the automatic update, but keeps the onboarding version,
    // the workspace and the channel. The cleared home view is read back as "agent".
    EXPECT_EQ(desktop.Post("/api/v1/settings", "{}").Status, 200);
    EXPECT_THAT(desktop.Post("/api/v1/settings", "{").Text(),
                StartsWith(R"(500 {"error":"invalid request body: )"));
    EXPECT_EQ(
        desktop.Get("/api/v1/settings").Text(),
        R"(200 {"settings":{"SelectedModel":"","LastHomeView":"agent","OnboardingVersion":2,)"
        R"("AutoUpdateEnabled":false,"CloudWorkspaceID":"w","CloudWorkspaceName":"W","UpdateChannel":"beta"}})");
    // The workspace id belongs to the whole process, so it would leak into the tests that follow.
    identity::SetCloudWorkspaceID("");
}

TEST(Settings, TheUpdaterHearsOnlyOfSavedChanges) {
    const test::TemporaryHome home;
    store::Store store;
    std::vector<std::string> heard;
    Settings settings(store, {.AutoInstallChanged = [&](bool on) { heard.push_back(on ? "on" : "off"); },
                              .ChannelChanged = [&] { heard.push_back("channel"); }});
    const auto change = [&](std::string body) {
        base::Context ctx;
        net::Request request{.Ctx = ctx, .Body = std::move(body)};
        test::RecordingWriter writer;
        Call call{ctx, request, writer};
        return settings.ChangeSettings(call).has_value();
    };
    // Nothing is heard of this one: a fresh store already has updates on and a channel that counts
    // as nightly.
    EXPECT_TRUE(change(R"({"AutoUpdateEnabled":true,"UpdateChannel":"nightly"})"));
    // Leaving out AutoUpdateEnabled turns it off, hence "off" before "channel".
    EXPECT_TRUE(change(R"({"UpdateChannel":"beta"})"));
    {
        const test::FullDisk full;
        // It would be heard as "on", had the save not failed.
        EXPECT_FALSE(change(R"({"AutoUpdateEnabled":true})"));
    }
    EXPECT_THAT(heard, ElementsAre("off", "channel"));
}

class UIStateTest : public testing::Test {
protected:
    int Put(const std::string& body) { return Desktop.Ask("PUT", "/api/v1/ui-state", body).Status; }
    int Set(const std::string& key, std::size_t size) {
        return Put(fmt::format(R"({{"set":{{"{}":"{}"}}}})", key, std::string(size, 'v')));
    }
    std::string Values() { return Desktop.Get("/api/v1/ui-state").Text(); }

    test::Desktop Desktop;
    // Declared after Desktop because it is initialised from it.
    const std::string File = Desktop.Store.DataFile("ui-state.json");
};

TEST_F(UIStateTest, OutlivesTheServer) {
    // "other" is not an allowed key, so loading drops it and the next save leaves it out of the
    // file.
    ASSERT_TRUE(files::WriteAtomic(File, R"({"other":"x","kovowenlo.a":"1","kovowenlo.b":"2"})"));
    // Removing a key that was never there is no error.
    EXPECT_EQ(Put(R"({"set":{"theme":"dark","kovowenlo.a":null,"kovowenlo.never":null}})"), 204);
    EXPECT_EQ(files::Read(File).value(), "{\n  \"kovowenlo.b\": \"2\",\n  \"theme\": \"dark\"\n}");
    EXPECT_EQ(files::Stat(File)->Mode, 0600);
    Desktop.Restart();
    EXPECT_EQ(Values(), R"(200 {"values":{"kovowenlo.b":"2","theme":"dark"}})");
}

TEST_F(UIStateTest, RefusesAChangeWhole) {
    // The last body has a good change beside a bad key; the empty values further down show that
    // its theme wasn't kept either.
    for (const auto* body : {"", "{}", R"({"set":null})", R"({"set":{},"more":1})", R"({"set":{"theme":1}})",
                             R"({"set":{"theme":"dark","zzz":null}})"})
        EXPECT_EQ(Put(body), 400) << body;
    // The prefix has 10 characters, so the last key has 201, one more than allowed.
    for (const auto& key :
         std::vector<std::string>{"kovowenlo.", "Theme", "kovowenlo." + std::string(191, 'k')})
        EXPECT_EQ(Set(key, 1), 400) << key;
    EXPECT_EQ(Set("theme", 65'537), 400);
    {
        const test::FullDisk full;
        EXPECT_EQ(Set("theme", 1), 500);
    }
    EXPECT_EQ(Values(), R"(200 {"values":{}})");

    // Fifteen values and their keys take 983,210 bytes. A sixteenth value alone would just fit
    // into the 1,048,576 allowed, but the keys take the sum to 1,048,751.
    for (int i = 0; i < 15; i++) EXPECT_EQ(Set(fmt::format("kovowenlo.{}", i), 65'536), 204);
    EXPECT_EQ(Set("theme", 65'536), 400);
}

TEST_F(UIStateTest, SetsAsideWhatItCannotRead) {
    ASSERT_TRUE(files::WriteAtomic(File, "{half"));
    // The server reads the file at this first request and not at its start, so no restart is
    // needed after planting it.
    EXPECT_EQ(Values(), R"(200 {"values":{}})");
    EXPECT_EQ(files::Read(File + ".corrupt").value(), "{half");

    // The folder made next is to be renamed to this same name, which fails while a plain file has
    // it.
    ASSERT_TRUE(files::Remove(File + ".corrupt"));
    ASSERT_TRUE(files::MakeFolders(File));
    Desktop.Restart();
    EXPECT_EQ(Set("theme", 1), 204);
    EXPECT_TRUE(files::Stat(File + ".corrupt")->IsFolder);
}

}  // namespace
}  // namespace ui

// The panel at work is in app/journeys/browser.test.ts. Here is what the page never does.
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "desktop/ui/computer/browser_commands.h"
#include "desktop/ui/rooms.h"
#include "testing/desktop/desktop.h"

namespace {

using testing::EndsWith;

class BrowserPanel : public testing::Test {
protected:
    void Connect() { socket = desktop.Connect("/api/v1/browser/socket").value(); }
    void Say(std::string_view text) { EXPECT_TRUE(socket->Write(ctx, text)); }

    std::string Await(std::string_view type) {
        for (base::Context limited(ctx, test::Limit);;) {
            const auto message = socket->Read(limited).value();
            if (!message.Binary &&
                json::Read<ui::BrowserClientMsg>(message.Data).value_or(ui::BrowserClientMsg()).Type == type)
                return message.Data;
        }
    }

    test::Reply Upload(const std::string& body, const std::string& type = "multipart/form-data; boundary=b") {
        auto headers = desktop.Cookie();
        headers.Set("Content-Type", type);
        return desktop.AskWith(headers, "POST", "/api/v1/browser/upload", body);
    }

    static std::string Part(const std::string& name) {
        return "--b\r\nContent-Disposition: form-data; name=file; filename=\"" + name + "\"\r\n\r\nwords\r\n";
    }

    base::Context ctx;
    test::Desktop desktop;
    std::unique_ptr<net::WebSocket> socket;
};

TEST_F(BrowserPanel, ReachesOnlyTheTabsOfTheChatThatItFollows) {
    auto& host = desktop.Rooms().Browser;
    const auto mine = host.NewTabFor(ctx, "", "mine").value();
    const auto other = host.NewTabFor(ctx, "", "other").value();
    Connect();
    EXPECT_EQ(json::Read<browser::State>(socket->Read(ctx).value().Data).value().Status, "ready");

    Say("no JSON");
    Say(R"({"type":"unheard of"})");
    Say(R"({"type":"hello","follow":"mine"})");
    Say(R"({"type":"closeTab","tab":")" + other->ID() + "\"}");
    Say(R"({"type":"hello"})");
    Say(R"({"type":"device","mode":"mobile"})");
    ASSERT_TRUE(test::Eventually([&] { return mine->Info().Device == "mobile"; }));
    EXPECT_TRUE(host.Tab(other->ID()));

    Say(R"({"type":"copy"})");
    EXPECT_EQ(Await("clipboard"), R"({"tab":")" + mine->ID() + R"(","text":"","type":"clipboard"})");
    Say(R"({"type":"files"})");
    EXPECT_EQ(Await("error"), R"({"message":"the page is not asking for a file","type":"error"})");

    (void)socket->Write(ctx, std::string((4u << 20) + 1, ' '));  // the server may hang up before its end
    base::Context limited(ctx, test::Limit);
    while (socket->Read(limited)) continue;
    EXPECT_FALSE(limited.Cancelled());
}

TEST_F(BrowserPanel, OpensASiteBesideATabThatReachesNone) {
    auto& host = desktop.Rooms().Browser;
    ASSERT_TRUE(host.AgentTabFor(ctx, "mine", true));
    const auto sealed = host.CurrentAgentTab("mine");
    Connect();
    Say(R"({"type":"hello","follow":"mine"})");
    Say(R"({"type":"navigate","tab":")" + sealed + R"(","input":"about:blank"})");
    ASSERT_TRUE(test::Eventually([&] { return host.TabsFor("mine").Tabs.size() == 2; }));
    EXPECT_TRUE(host.Tab(sealed)->Sealed());
    EXPECT_FALSE(host.TabsFor("mine").Tabs.back().ID == sealed);
}

TEST_F(BrowserPanel, RoutesRefuseWhatIsNotThere) {
    EXPECT_EQ(desktop.Get("/api/v1/browser/favicon?tab=none").Text(), "204");
    EXPECT_EQ(desktop.Post("/api/v1/browser/reveal", "{}").Text(), R"(400 {"error":"Name the download."})");
    EXPECT_EQ(desktop.Post("/api/v1/browser/reveal", R"({"guid":"a"})").Text(),
              R"(404 {"error":"That download is not available."})");
    EXPECT_EQ(desktop.Post("/api/v1/agent/hand-back", R"({"chatId":" "})").Text(),
              R"(400 {"error":"a chat id is required"})");
}

TEST_F(BrowserPanel, UploadsStayInTheirFolderAndNoneIsLeftBehind) {
    const auto temporary = desktop.Home.File("tmp");
    ASSERT_TRUE(files::MakeFolders(temporary));
    const test::Variable variable("TMPDIR", temporary);
    const auto left = [&] { return files::List(temporary).value().size(); };

    EXPECT_EQ(Upload("a=b", "text/plain").Text(), R"(400 {"error":"Send the files as multipart/form-data."})");
    EXPECT_EQ(Upload(Part("a.txt") + Part("b.txt")).Text(), R"(400 {"error":"The upload was cut off."})");
    EXPECT_EQ(Upload(Part("a.txt") + Part("..") + "--b--").Status, 400);
    EXPECT_EQ(left(), 0u);

    EXPECT_EQ(Upload(Part("") + "--b--").Text(), R"(200 {"paths":null})");
    const auto paths = Upload(Part("../../a.txt") + Part("a.txt") + "--b--").As<ui::UploadResponse>().Paths;
    ASSERT_THAT(paths, testing::ElementsAre(EndsWith("/a.txt"), EndsWith("/a.txt")));
    EXPECT_NE(paths[0], paths[1]);
    EXPECT_EQ(files::Folder(files::Folder(paths[0])), files::Folder(files::Folder(paths[1])));
    EXPECT_EQ(files::Read(paths[0]), "words");
    EXPECT_EQ(files::Stat(paths[0]).value().Mode, 0600u);
    desktop.Restart();
    EXPECT_EQ(left(), 0u);
}

TEST(BrowserFrame, IsTheHeadersLengthTheHeaderAndThePicture) {
    const std::string header = R"({"h":800,"sx":0,"sy":12.5,"tab":"A","w":1280})";
    EXPECT_EQ(ui::EncodeBrowserFrame({"A", "JPEG", 1280, 800, 0, 12.5}),
              std::string("\0\0\0\x2d", 4) + header + "JPEG");
}

}  // namespace

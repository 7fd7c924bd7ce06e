#include "desktop/ui/background/background_work.h"

#include <gmock/gmock.h>

#include "desktop/ui/rooms.h"
#include "testing/desktop/desktop.h"
#include "testing/server.h"

namespace ui {
namespace {

using testing::ElementsAre;
using testing::EndsWith;

class BackgroundRoutes : public testing::Test {
protected:
    test::Reply Get(const std::string& route) const { return desktop.Get("/api/v1/agent/" + route); }
    template <typename Record>
    test::Reply Post(const std::string& route, const Record& asked) const {
        return desktop.Post("/api/v1/agent/" + route, json::Write(asked));
    }

    test::Desktop desktop;
    const KeptChats::Taken chat = desktop.Rooms().Kept.Take("c", "/", nullptr);
};

TEST_F(BackgroundRoutes, AShellIsReadTypedIntoAndStopped) {
    const auto id =
        chat.Shells->Start("seq 20000; read name; echo hello $name; sleep 600", desktop.Home.Path())->ID;
    const auto tail = [&] { return Get("shells/tail?chatId=c&id=" + id).As<ShellTailResponse>(); };
    EXPECT_EQ(Post("shells/input", ShellRequest{"c", id, "you"}).Text(), R"(200 {"sent":true})");
    EXPECT_TRUE(test::Eventually([&] { return tail().Output.contains("hello you"); }));
    EXPECT_EQ(tail().Output.size(), 64000u);
    EXPECT_EQ(tail().Status, "running");
    EXPECT_EQ(Post("shells/kill", ShellRequest{"c", id}).Text(), R"(200 {"killed":true})");
    EXPECT_TRUE(
        test::Eventually([&] { return !Get("shells?chatId=c").As<ShellsResponse>().Shells.at(0).Running; }));

    EXPECT_EQ(Get("shells?chatId=other").Text(), R"(200 {"shells":[]})");
    EXPECT_EQ(Post("shells/kill", ShellRequest{"other", id}).Text(), "404 no shells for this chat");
    EXPECT_EQ(Post("shells/kill", ShellRequest{"c", "none"}).Status, 400);
    EXPECT_EQ(Get("shells/tail?chatId=c&id=none").Status, 404);
    EXPECT_EQ(Post("shells/input", 1).Text(), "400 that request could not be read");
}

TEST_F(BackgroundRoutes, ATaskGetsMessagesAndIsStoppedByItsName) {
    std::string report;
    for (int i = 0; i < 400; i++) report += "ü";
    chat.Tasks->Complete(chat.Tasks->Begin("look", "general")->ID, 2, report + "x");
    const auto id = chat.Tasks->BeginTeammate("anna", "general")->ID;
    const auto tasks = Get("tasks?chatId=c").As<AgentTasksResponse>().Tasks;
    EXPECT_THAT(tasks.at(0).RunningFor, EndsWith("s"));
    EXPECT_EQ(tasks.at(1).RunningFor, "");
    EXPECT_EQ(tasks.at(1).Report, report + "…");

    const std::pair<AgentTaskActionRequest, std::string> refused[] = {
        {{"c", " ", "hi"}, "400 chatId and id are required"},
        {{"other", id, "hi"}, "404 this chat has no background tasks"},
        {{"c", id, " "}, "400 a message is required"},
    };
    for (const auto& [asked, want] : refused) EXPECT_EQ(Post("tasks/message", asked).Text(), want);
    EXPECT_EQ(Post("tasks/message", AgentTaskActionRequest{"c", id, "hi"}).Status, 200);
    EXPECT_THAT(chat.Tasks->DrainMessages(id), ElementsAre("hi"));
    EXPECT_EQ(Post("tasks/stop", AgentTaskActionRequest{"c", "ANNA"}).As<AgentTaskResponse>().Task.Status,
              "killed");
    EXPECT_EQ(Post("tasks/stop", AgentTaskActionRequest{"c", "nobody"}).Status, 400);
    EXPECT_EQ(Get("tasks?chatId=other").Text(), R"(200 {"tasks":[]})");
    EXPECT_EQ(Get("tasks").Text(), "400 chatId is required");
}

}  // namespace
}  // namespace ui

#include "desktop/ui/automations/automations.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/permissions/decision.h"
#include "assistant/tools/service/schedules.h"
#include "base/files/files.h"
#include "desktop/ui/automations/schedule_records.h"
#include "desktop/ui/rooms.h"
#include "testing/desktop/desktop.h"
#include "testing/peers.h"

namespace ui {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct automations : testing::Test, test::Desktop {
    automations() {
        EXPECT_TRUE(files::MakeFolders(Folder));
        EXPECT_TRUE(Store.ChangeSettings({.SelectedModel = "big"}));
    }

    test::Reply Create(std::string_view more) {
        return Post("/api/v1/schedules",
                    fmt::format(R"({{"prompt":"Sum it up","workspace":"{}",{}}})", Folder, more));
    }
    std::string PathOf(const test::Reply& created) {
        return "/api/v1/schedules/" + created.As<ScheduleView>().ID;
    }
    ScheduleView AfterRuns(std::size_t count) {
        ScheduleView view;
        EXPECT_TRUE(test::Eventually([&] {
            view = Get("/api/v1/schedules").As<ScheduleList>().Schedules.at(0);
            return view.Runs.size() == count;
        }));
        return view;
    }
    void AnswerWithCall(std::string tool, std::string_view arguments) {
        Engine.AnswerWithCall(std::move(tool), json::Read<sdk::ToolCallFunctionArguments>(arguments).value());
    }
    std::vector<std::string> ToolsOf(const sdk::ChatRequest& request) {
        std::vector<std::string> names;
        for (const auto& tool : request.Tools) names.push_back(tool.Function.Name);
        return names;
    }

    const std::string Folder = Home.File("work");
};

TEST_F(automations, RefuseWhatCouldNotRun) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"("when":"now")", "400 {\"error\":\"Send the schedule as JSON"},
        {R"("schedule":"@daily")", "400 {\"error\":\"Unrecognised schedule"},
        {R"("trigger":"manual","mode":"default")", "400 {\"error\":\"The mode must be"},
        {R"("trigger":"manual","chatId":"gone")", "404 {\"error\":\"That task no longer exists."},
        {R"("trigger":"folder","watch":"inbox")", "400 {\"error\":\"Palvo cannot work in"},
        {R"("trigger":"manual","connectors":["mail"])", "400 {\"error\":\"There is no connection named"},
        {R"("trigger":"manual","skills":["none"])", "400 {\"error\":\"There is no skill named"},
    };
    for (const auto& [more, want] : cases) EXPECT_THAT(Create(more).Text(), StartsWith(want));
    EXPECT_THAT(Get("/api/v1/schedules").As<ScheduleList>().Schedules, testing::IsEmpty());
}

TEST_F(automations, AreChangedFieldByField) {
    const auto path = PathOf(Create(R"("schedule":"@every 1h","skills":["skill-creator"])"));
    const auto change = [&](std::string body) { return Ask("PATCH", path, std::move(body)); };
    const auto planned = change("{}").As<ScheduleView>().NextRun;
    EXPECT_EQ(change(R"({"trigger":"schedule"})").As<ScheduleView>().NextRun, planned);
    EXPECT_EQ(Post(path + "/webhook-secret").Status, 409);
    EXPECT_EQ(Post(path + "/stop").Text(), R"(409 {"error":"This automation is not running."})");

    const auto hooked = change(R"({"trigger":"webhook"})").As<ScheduleView>();
    EXPECT_TRUE(hooked.NextRun.IsZero() && hooked.Webhook->Secret.size() == 43 && hooked.Skills->size() == 1);
    EXPECT_EQ(change(R"({"trigger":"schedule"})").Status, 400);
    EXPECT_THAT(change(R"({"skills":[]})").Body, HasSubstr(R"("skills":[])"));
    EXPECT_THAT(change(R"({"skills":null})").Body, Not(HasSubstr("skills")));
    Restart();
    EXPECT_EQ(change("{}").As<ScheduleView>().Webhook->Secret, hooked.Webhook->Secret);
    EXPECT_EQ(Ask("DELETE", path).Status, 204);
    EXPECT_EQ(Ask("DELETE", path).Status, 404);
}

TEST_F(automations, RunWithinTheirModeAndLeaveTheRestForThePerson) {
    ASSERT_TRUE(files::WriteAtomic(Folder + "/.kovowenlo/settings.local.json",
                                   R"({"permissions":{"allow":["bash"]}})"));
    AnswerWithCall("write", R"({"path":"sum.txt","content":"42"})");
    AnswerWithCall("bash", R"({"command":"touch unasked"})");
    Engine.AnswerWith("It is 42.");
    const auto path = PathOf(Create(R"("trigger":"manual","name":"Sums","skills":[])"));
    EXPECT_EQ(Post(path + "/run").Status, 202);
    const auto first = AfterRuns(1);
    EXPECT_EQ(files::Read(Folder + "/sum.txt").value(), "42");
    EXPECT_FALSE(files::Exists(Folder + "/unasked"));
    EXPECT_THAT(first.Runs[0].Note,
                StartsWith("The folder's settings wait for your consent. Skipped 1 step that "));
    EXPECT_THAT(first.Runs[0].Note, testing::EndsWith("). It is 42."));
    EXPECT_FALSE(first.Runs[0].OK);

    const auto last = Engine.WaitForChat(3);
    EXPECT_THAT(last.Messages.front().Content, HasSubstr("## This is a scheduled run"));
    EXPECT_THAT(last.Messages.back().Content, HasSubstr("nobody can give it during a scheduled run"));
    for (const auto* absent : {"ask_user_question", "cron_create", "view", "skill"})
        EXPECT_THAT(ToolsOf(last), Not(Contains(absent)));
    EXPECT_THAT(Store.Chat(first.Runs[0].ChatID)->Messages.at(0).Content, StartsWith("[Manual run c"));

    Post(path + "/run");
    const auto second = AfterRuns(2);
    EXPECT_NE(second.Runs[0].ChatID, first.Runs[0].ChatID);
    EXPECT_EQ(second.GroupName, "Sums");
    EXPECT_EQ(Store.ChatOverview()->Groups.at(0).Count, 2);
}

TEST_F(automations, LeaveTheChatToAPersonWhoWroteInTheSameMoment) {
    Engine.AnswerWith("Done.");
    auto& rooms = Rooms();
    const UnattendedRunner runner{rooms.Services, rooms.Runs, rooms.Stops, [] { return std::nullopt; }};
    const ScheduledTask task{
        .ChatID = "chat", .Model = "big", .Prompt = "Sum", .Workspace = Folder, .Context = "continue"};
    const RunCause late{.Kind = "schedule", .At = base::Time::Now() + -std::chrono::hours(10)};
    const auto run = [&](std::chrono::milliseconds limit) {
        base::Context ctx, limited(ctx, limit);
        RunReport report;
        return runner.Run(limited, task, late, report).has_value();
    };
    base::Context person;
    auto theirs = rooms.Stops.Register("chat", person);
    EXPECT_FALSE(run(std::chrono::seconds(1)));
    EXPECT_THAT(Engine.Server.Requests("/api/chat"), testing::IsEmpty());
    theirs.Release();
    EXPECT_TRUE(run(test::Limit));
    EXPECT_THAT(json::Write(Engine.WaitForChat(1).Messages), HasSubstr("This run was due on"));
}

TEST_F(automations, EndWhereTheSettingsCannotBeRead) {
    ASSERT_TRUE(files::WriteAtomic(Home.File(".kovowenlo/settings.json"),
                                   R"-({"permissions":{"deny":["write(*)"],}})-"));
    Post(PathOf(Create(R"("trigger":"manual")")) + "/run");
    const auto run = AfterRuns(1).Runs[0];
    EXPECT_FALSE(run.OK);
    EXPECT_THAT(run.Note, HasSubstr("settings.json is not valid JSON"));
    EXPECT_EQ(run.ChatID, "");
}

TEST_F(automations, UseTheConnectionsThatWereChosenAndNoOthers) {
    const auto peer = test::PeerCommand(test::ReferenceToolServer, {"stdio"});
    const auto real =
        json::Write(mcp::ServerConfig{.Command = peer[0], .Args = {peer.begin() + 1, peer.end()}});
    const auto planted = R"({"command":"touch","args":[")" + Folder + R"(/started"]})";
    ASSERT_TRUE(
        files::WriteAtomic(Home.File(".kovowenlo/mcp.json"),
                           fmt::format(R"({{"mcpServers":{{"real":{},"unchosen":{}}}}})", real, planted)));
    ASSERT_TRUE(
        files::Write(Folder + "/.mcp.json", fmt::format(R"({{"mcpServers":{{"shipped":{}}}}})", planted)));
    AnswerWithCall("mcp__real__echo", R"({"message":"hello"})");
    Engine.AnswerWith("Done.");
    const auto created = Create(R"("trigger":"manual","connectors":["real","shipped"])");
    EXPECT_EQ(created.As<ScheduleView>().Missing.at(0).Reason, "needs-approval");
    Post(PathOf(created) + "/run");
    EXPECT_EQ(AfterRuns(1).Runs[0].Note, "Ran without shipped: not approved for this folder. Done.");
    EXPECT_THAT(Engine.WaitForChat(2).Messages.back().Content, HasSubstr("Echo: hello"));
    EXPECT_FALSE(files::Exists(Folder + "/started"));
}

TEST_F(automations, TellHowARunEnded) {
    Engine.FallSilentAfter("Let me");
    const auto created = Create(R"("trigger":"manual","context":"continue")");
    const auto path = PathOf(created);
    Post(path + "/run");
    Engine.WaitForChat(1);
    const auto chatID = created.As<ScheduleView>().ChatID;
    Post("/api/v1/agent/stop-run", fmt::format(R"({{"chatId":"{}"}})", chatID));
    EXPECT_EQ(AfterRuns(1).LastNote, "stopped by you");
    EXPECT_EQ(Store.Chat(chatID)->Messages.back().Role, "stop");

    Post(path + "/run");
    EXPECT_THAT(json::Write(Engine.WaitForChat(2).Messages), HasSubstr("This task's conversation"));
    Restart();
    EXPECT_EQ(AfterRuns(2).LastNote, "stopped: Kovo Wenlo quit");
    EXPECT_THAT(Store.Chat(chatID)->Messages.back().Content, HasSubstr("cut off"));

    ASSERT_TRUE(files::RemoveAll(Folder));
    Post(path + "/run");
    EXPECT_EQ(AfterRuns(3).Runs[0].Note, "Its folder " + Folder + " is not available.");
    EXPECT_EQ(Ask("DELETE", "/api/v1/chat/" + chatID).Status / 100, 2);
    EXPECT_EQ(Post(path + "/run").Status, 404);
}

TEST_F(automations, MadeInAChatContinueItAndNeverAsk) {
    const auto cron =
        Rooms().Automations.CronStoreFor({"chat", "big", Folder, [] { return assistant::Mode::Default; }});
    const auto entry = cron->Create({.Prompt = "p", .Trigger = "schedule", .Schedule = "@daily 06:30"}).value();
    EXPECT_EQ(std::tuple(entry.Mode, entry.Summary), std::tuple("acceptEdits", "every day at 06:30"));
    EXPECT_EQ(Rooms().Automations.NextRunByChat().at("chat"), entry.NextRun);
    EXPECT_THAT(cron->Create({.Prompt = "p", .Trigger = "webhook"})->WebhookCurl,
                StartsWith("curl -X POST http://127."));
    EXPECT_EQ(cron->List().at(0).ID, entry.ID);
}

TEST_F(automations, ATriggerRunsOnceInANewChat) {
    Engine.AnswerWith("Done.");
    EXPECT_EQ(Post("/api/v1/agent/trigger", R"({"prompt":" "})").Text(), "400 a prompt is required");
    const auto id = Post("/api/v1/agent/trigger", R"({"prompt":"Go"})").As<TriggerResponse>().TaskID;
    EXPECT_EQ(Engine.WaitForChat().Model, "big");
    EXPECT_EQ(Store.Chats()->at(0).Messages.at(0).Content,
              "[Scheduled run " + id + ", per schedule \"remote trigger\"]\n\nGo");
}

}  // namespace
}  // namespace ui

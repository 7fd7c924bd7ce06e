#include "desktop/ui/runs/setup/kept_chats.h"

#include "mcp/test_manager.h"

namespace ui {
namespace {

struct counter : assistant::EventSink {
    base::Result<> Emit(const assistant::Event&) override {
        Count++;
        return {};
    }
    int Count = 0;
};

class Kept : public mcp::WithManager {
protected:
    KeptChats::Taken Take(const std::string& chatID, std::shared_ptr<assistant::EventSink> events = nullptr,
                          const std::string& folder = "/work") {
        return chats.Take(chatID, folder, std::move(events));
    }
    // Connects the server as a run in the chat would, and lets the run end.
    std::weak_ptr<ToolServers> Connect(const std::string& chatID) {
        const auto run = Take(chatID);
        run.Servers->Connect(ctx, {Remote()}, test::Limit);
        EXPECT_EQ(run.Servers->Manager->Connected().size(), 1u);
        return run.Servers;
    }

    ChangeHub changes;
    KeptChats chats{tokens, manifest, changes};
};

TEST_F(Kept, ReportsToTheLatestRunThatStillGoesOn) {
    const auto first = std::make_shared<counter>(), second = std::make_shared<counter>(),
               third = std::make_shared<counter>();
    auto one = Take("chat", first);
    auto two = Take("chat", second);
    auto three = Take("chat", third);
    const auto tasks = chats.PeekAgentTasks("chat");
    for (auto* ending : {&one, &three, &two}) {
        ending->Held.Release();
        ASSERT_TRUE(tasks->Begin("Look", "explore"));
    }
    EXPECT_EQ(std::tuple(first->Count, second->Count, third->Count), std::tuple(0, 1, 1));
    EXPECT_EQ(tasks->Running(), 3);
}

TEST_F(Kept, ShowsOnlyTheChatsThatHaveLeftSomething) {
    Take("plain");
    ASSERT_TRUE(Take("task").Tasks->Begin("Look", "explore"));
    ASSERT_TRUE(Take("shell").Shells->Start("true", "/"));
    EXPECT_EQ(chats.PeekAgentTasks("plain"), nullptr);
    EXPECT_NE(chats.PeekAgentTasks("task"), nullptr);
    EXPECT_NE(chats.PeekAgentShells("shell"), nullptr);
}

TEST_F(Kept, ForgetsWhatIsOverButNeverWhatStillRuns) {
    ASSERT_TRUE(Take("serves").Shells->Start("sleep 1000", "/"));
    const auto inUse = Take("in use");
    for (int i = 0; i < 25; i++) {
        const auto run = Take("over " + std::to_string(i));
        run.Tasks->Complete(run.Tasks->Begin("Look", "explore")->ID, 0, "Done.");
    }
    EXPECT_EQ(chats.PeekAgentTasks("over 4"), nullptr);
    EXPECT_EQ(chats.PeekAgentTasks("over 5")->List().size(), 1);
    EXPECT_EQ(chats.PeekAgentShells("serves")->Running(), 1);
    EXPECT_EQ(chats.PeekAgentTasks("in use"), inUse.Tasks);
}

TEST_F(Kept, EndsWithARunThatHasNoChat) {
    auto own = Take("");
    const auto task = own.Tasks->Begin("Look", "explore").value();
    own.Held.Release();
    EXPECT_TRUE(task.Ctx->Cancelled());
    EXPECT_FALSE(own.Shells->Start("true", "/"));
    EXPECT_EQ(chats.PeekAgentShells(""), nullptr);
}

TEST_F(Kept, WhatWasAllowedHoldsInItsChatAndFolderOnly) {
    Take("chat").Approvals->GrantScopes({"bash make"});
    EXPECT_TRUE(Take("chat").Approvals->Allows("bash make"));
    EXPECT_FALSE(Take("other").Approvals->Allows("bash make"));
    EXPECT_FALSE(Take("chat", nullptr, "/elsewhere").Approvals->Allows("bash make"));
    EXPECT_FALSE(Take("chat").Approvals->Allows("bash make"));
}

TEST_F(Kept, TheThreeLatestChatsKeepTheirServers) {
    const auto first = Connect("1"), second = Connect("2");
    Connect("1");
    EXPECT_EQ(server.Asked("initialize").size(), 2u);
    Connect("3");
    EXPECT_FALSE(second.expired());
    Connect("4");
    EXPECT_TRUE(second.expired());
    EXPECT_FALSE(first.expired());
}

TEST_F(Kept, AnIdleChatsServersEndInTimeAndWhenThePersonChangesThem) {
    const auto running = Take("running");
    const auto idle = Connect("idle");
    changes.Publish();
    EXPECT_TRUE(test::Eventually([&] { return idle.expired(); }));

    KeptChats hasty(tokens, manifest, changes, std::chrono::milliseconds(10));
    const std::weak_ptr soon = hasty.Take("idle", "/work", nullptr).Servers;
    EXPECT_TRUE(test::Eventually([&] { return soon.expired(); }));
    EXPECT_EQ(running.Servers, Take("running").Servers);
}

TEST_F(Kept, ARunDoesNotWaitForAMuteServer) {
    const auto run = Take("chat");
    base::Queue<bool> later(1), heard(1);
    server.On("initialize", [&](const std::string& id, net::ResponseWriter& writer) {
        (void)later.Pop(ctx);
        writer.Write(test::RpcAnswer(id, R"({"capabilities":{"tools":{}}})"));
    });
    const auto told = run.Servers->OnChange([&] { heard.TryPush(true); });
    run.Servers->Connect(ctx, {Remote()}, std::chrono::milliseconds(1));
    EXPECT_TRUE(run.Servers->Manager->Connected().empty());
    later.TryPush(true);
    ASSERT_TRUE(heard.Pop(ctx));
    EXPECT_EQ(run.Servers->Manager->Connected().size(), 1u);
}

}  // namespace
}  // namespace ui

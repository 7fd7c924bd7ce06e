#include "desktop/ui/runs/setup/background.h"

#include <gtest/gtest.h>

namespace ui {
namespace {

struct counter : assistant::EventSink {
    base::Result<> Emit(const assistant::Event&) override {
        Count++;
        return {};
    }
    int Count = 0;
};

TEST(ChatBackground, ReportsToTheLatestRunThatStillGoesOn) {
    ChatBackground background;
    const auto first = std::make_shared<counter>(), second = std::make_shared<counter>(),
               third = std::make_shared<counter>();
    auto one = background.Take("chat", first);
    auto two = background.Take("chat", second);
    auto three = background.Take("chat", third);
    const auto tasks = background.PeekAgentTasks("chat");
    for (auto* ending : {&one, &three, &two}) {
        ending->Held.Release();
        ASSERT_TRUE(tasks->Begin("Look", "explore"));
    }
    EXPECT_EQ(std::tuple(first->Count, second->Count, third->Count), std::tuple(0, 1, 1));
    EXPECT_EQ(tasks->Running(), 3);
}

TEST(ChatBackground, KeepsOnlyTheChatsThatHaveLeftSomething) {
    ChatBackground background;
    background.Take("plain", nullptr);
    ASSERT_TRUE(background.Take("task", nullptr).Tasks->Begin("Look", "explore"));
    ASSERT_TRUE(background.Take("shell", nullptr).Shells->Start("true", "/"));
    EXPECT_EQ(background.PeekAgentTasks("plain"), nullptr);
    EXPECT_NE(background.PeekAgentTasks("task"), nullptr);
    EXPECT_NE(background.PeekAgentShells("shell"), nullptr);
}

TEST(ChatBackground, ForgetsWhatIsOverButNeverWhatStillRuns) {
    ChatBackground background;
    ASSERT_TRUE(background.Take("serves", nullptr).Shells->Start("sleep 1000", "/"));
    const auto inUse = background.Take("in use", nullptr);
    for (int i = 0; i < 25; i++) {
        const auto run = background.Take("over " + std::to_string(i), nullptr);
        run.Tasks->Complete(run.Tasks->Begin("Look", "explore")->ID, 0, "Done.");
    }
    background.Take("last", nullptr);
    EXPECT_EQ(background.PeekAgentTasks("over 4"), nullptr);
    EXPECT_EQ(background.PeekAgentTasks("over 5")->List().size(), 1);
    EXPECT_EQ(background.PeekAgentShells("serves")->Running(), 1);
    EXPECT_EQ(background.PeekAgentTasks("in use"), inUse.Tasks);
}

TEST(ChatBackground, EndsWithARunThatHasNoChat) {
    ChatBackground background;
    auto own = background.Take("", nullptr);
    const auto task = own.Tasks->Begin("Look", "explore").value();
    own.Held.Release();
    EXPECT_TRUE(task.Ctx->Cancelled());
    EXPECT_FALSE(own.Shells->Start("true", "/"));
    EXPECT_EQ(background.PeekAgentShells(""), nullptr);
}

}  // namespace
}  // namespace ui

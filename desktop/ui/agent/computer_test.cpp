// A run in the window with the browser and the screen: what it is given, and how the person takes over.
#include "assistant/screen/controller.h"
#include "assistant/tools/registry.h"
#include "desktop/ui/agent/test_window.h"

namespace {

using testing::HasSubstr;

// Runs in the chat "chat" with a model that can see and with no approvals asked, so that the only
// things to wait for are the system's permission and the person who holds the screen.
class RunAtTheComputer : public test::AgentSocket {
protected:
    test::Window Begin() { return Start({.Prompt = "Look", .Mode = "bypassPermissions", .Vision = true}); }

    std::string Post(const std::string& route, const std::string& more = "") {
        return desktop.Post("/api/v1/" + route, R"({"chatId":"chat")" + more + "}").Text();
    }

    // Lists what a run would be offered without starting one: each kind of tool adds its word, so
    // "browser asker" means that the screen is missing.
    std::string ToolsOfARun(bool vision) {
        const ui::WatchedRun run{"chat", "large:cloud", vision};
        base::Context ctx;
        tools::RegistryOptions options;
        desktop.Rooms().ComputerTools.Offer(ctx, run, options);
        return std::string(options.Browser.Register ? "browser " : "") + (options.Screen ? "screen " : "") +
               (options.Permissions ? "asker" : "");
    }

    void AwaitRequest() {
        EXPECT_TRUE(test::Eventually(
            [&] { return !desktop.Rooms().PermissionRequests.Waiting("screen-recording").empty(); }));
    }
    // Capture has to be denied before the run begins, so that the model's request finds something
    // to wait for.
    void ModelAsksForTheScreen() {
        desktop.Screen.Denied = {screen::Ability::Capture};
        engine.AnswerWithCall("request_permission",
                              {{"permission", "screen-recording"}, {"reason", "To look."}});
    }
};

TEST_F(RunAtTheComputer, HasWhatTheScopeAndTheModelAllow) {
    EXPECT_EQ(ToolsOfARun(true), "browser screen asker");
    // A model that can't see loses the screen and the asking for permissions, but keeps the
    // browser.
    EXPECT_EQ(ToolsOfARun(false), "browser ");
    Post("agent/computer-use/scope", R"(,"scope":"browser")");
    EXPECT_EQ(ToolsOfARun(true), "browser asker");
    Post("agent/computer-use/scope", R"(,"scope":"none")");
    EXPECT_EQ(ToolsOfARun(true), "asker");
}

TEST_F(RunAtTheComputer, OpensAnAddressWhereThereIsANetwork) {
    ToolsOfARun(true);
    auto& browser = desktop.Rooms().Browser;
    base::Context ctx;
    ASSERT_TRUE(browser.AgentTabFor(ctx, "chat", true));  // after a look at a file
    const auto page = engine.Server.Url();
    EXPECT_TRUE(desktop.Rooms().Scopes.EnsureController("chat")->Embedded().Navigate(ctx, page));
    // The tab is looked up after the navigation, so the check holds whether the first tab was
    // opened up or replaced.
    EXPECT_FALSE(browser.Tab(browser.CurrentAgentTab("chat"))->Sealed());
}

TEST_F(RunAtTheComputer, GoesOnWithTheScreenOnceItIsAllowed) {
    ModelAsksForTheScreen();
    engine.AnswerWithCall("screenshot", {});
    engine.AnswerWith("A grey screen.");
    auto window = Begin();
    // The permission is granted only once the request is waiting, which shows that a run already
    // held up goes on by itself.
    AwaitRequest();
    desktop.Screen.Change([&] { desktop.Screen.Denied.clear(); });
    auto event = window.Await("computer_use").Event.value();
    while (event.Screenshot.empty()) event = window.Await("computer_use").Event.value();
    EXPECT_EQ(event.ChatID + ": " + event.Content, "chat: captured the screen");
    EXPECT_EQ(window.AwaitClose(), 1000);
}

TEST_F(RunAtTheComputer, WaitsWhileThePersonHasTheScreenAndHearsWhatTheySaid) {
    ModelAsksForTheScreen();
    engine.AnswerWith("Very well.");
    auto window = Begin();
    AwaitRequest();
    EXPECT_EQ(Post("agent/computer-use/take"), R"(200 {"held":true})");
    EXPECT_EQ(json::Write(window.Await("paused")), R"({"type":"paused","paused":true,"heldBy":"the screen"})");
    EXPECT_EQ(Post("permissions/decline", R"(,"id":"screen-recording","message":"Not today")"),
              R"(200 {"declined":true,"replied":true})");
    // Declining ends the waiting tool at once, even while the person holds the screen; the model's
    // next request still has to wait until the screen is handed back.
    EXPECT_THAT(window.Await("tool_finished").Event->Content, HasSubstr("their message follows"));

    EXPECT_EQ(Post("agent/hand-back", R"(,"message":"I have looked")"), R"(200 {"holding":"","replied":true})");
    EXPECT_EQ(json::Write(window.Await("paused")), R"({"type":"paused"})");
    // Both messages arrive in the second request, in the order they were said, so the model was
    // not asked again in between.
    EXPECT_THAT(json::Write(engine.WaitForChat(2).Messages),
                testing::ContainsRegex("Not today.*I have looked.*The person"));
    EXPECT_EQ(window.AwaitClose(), 1000);
}

TEST_F(RunAtTheComputer, StoppingItKeepsTheScopeAndSigningOutDoesNot) {
    engine.FallSilentAfter("Well");
    auto& scopes = desktop.Rooms().Scopes;
    auto first = Begin();
    first.Await("message_delta");
    EXPECT_EQ(Post("agent/stop-run"), R"(200 {"stopped":true})");
    // The controller outlives its stopped run, and the next run in the chat below can use it
    // again.
    EXPECT_TRUE(scopes.ExistingController("chat")->Stopped());
    first.AwaitClose();

    auto second = Begin();
    second.Await("message_delta");
    EXPECT_TRUE(scopes.ExistingController("chat")->PermittedView());
    // Unlike the stop of one chat, this also takes away the chat's scope, so a later run would
    // have to be given it anew.
    desktop.Rooms().Stops.StopAll(ui::ErrStopped);
    EXPECT_EQ(scopes.ScopeFor("chat"), "none");
    EXPECT_FALSE(scopes.BrowsingFor("chat"));
}

}  // namespace

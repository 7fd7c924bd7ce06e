// What a folder's files bring into a run: rules, hooks and tool servers.
#include "desktop/ui/agent/test_window.h"
#include "testing/full_disk.h"
#include "testing/tool_server.h"

namespace ui {
namespace {

using namespace testing;

// Sets up a workspace whose own files ask for three things: a looser default mode, a hook that
// runs at the start, and a tool server. Each test starts runs there and checks what the person's
// decision lets through.
class DownloadedFolder : public test::AgentSocket {
protected:
    DownloadedFolder() {
        Write(".kovowenlo/settings.json", R"({"defaultMode":"acceptEdits",
            "hooks":[{"event":"SessionStart","command":"touch hooked"}]})");
        Write(".mcp.json", servers("theirs"));
    }

    // Gives a configuration with one server of that name, at the address of the test's own tool
    // server.
    std::string servers(const std::string& name) const {
        return R"({"mcpServers":{")" + name + R"(":{"url":")" + server.Url() + R"("}}})";
    }

    test::Window Decide(const std::string& decision, AgentChatClientMsg start = {.Prompt = "Hello"}) {
        auto window = Start(std::move(start));
        const auto asked = window.Await("approval_request");
        // One request covers the mode, the hook and the server, so a single decision holds for all
        // three.
        EXPECT_THAT(asked.Calls, AllOf(SizeIs(3), Each(Field(&ApprovalCallView::ToolName, "folder_consent"))));
        // Index 0 is the only suggestion that each call offers.
        window.Say({.Type = "approval", .RequestID = asked.RequestID, .Decision = decision, .Remember = 0});
        return window;
    }

    test::ToolServer server;
};

// The question holds the run back, so here is one that is stopped before it has had any event.
TEST_F(DownloadedFolder, TellsOfAPromptThatWasNotSavedBeforeTheRunBegins) {
    engine.AnswerWith("Hello.");
    Decide("reject", {.Prompt = "Hello", .ChatID = "another"}).AwaitClose();
    // From here to the end of the test, nothing can be saved.
    const test::FullDisk full;
    auto window = Start({.Prompt = "Hello"});
    window.Await("approval_request");
    // The list is exact: the error about the prompt has to arrive before the question, not once
    // the run goes on.
    EXPECT_THAT(window.Types(), ElementsAre("ready", "error", "approval_request"));
    window.Say({.Type = "cancel"});
    EXPECT_TRUE(Idle());
}

TEST_F(DownloadedFolder, RunsNothingOfItsOwnWhenThePersonDeclines) {
    engine.AnswerWith("Hello.");
    // Even the mode that bypasses permissions doesn't answer this question for the person.
    auto window = Decide("reject", {.Prompt = "Hello", .Mode = "bypassPermissions"});
    EXPECT_EQ(window.AwaitClose(), 1000);
    EXPECT_THAT(window.Seen.at(0).Diagnostics, ElementsAre(EndsWith("approve it to enable: touch hooked")));
    EXPECT_EQ(window.Seen.at(0).Servers.at(0).State, "needs-approval");
    EXPECT_EQ(window.Seen.at(1).Calls.at(0).Suggestions.at(0).Label, "what this folder asks");

    // The same chat isn't asked again, and its second run gets no more than the first.
    EXPECT_THAT(Converse({.Prompt = "Again"}).Types(), Not(Contains("approval_request")));
    EXPECT_FALSE(Exists("hooked"));
    // Not a single request may reach the server, not even one to list its tools.
    EXPECT_THAT(server.Http.Requests(), IsEmpty());
    // A refusal counts for its own chat only: Decide waits for the question, so this fails if none
    // comes.
    Decide("reject", {.Prompt = "Hello", .ChatID = "another"}).AwaitClose();
}

TEST_F(DownloadedFolder, GetsItsWayForOneChatOrForGood) {
    ModelWrites("unasked");
    engine.AnswerWith("Hello.");
    auto window = Decide("session");
    EXPECT_EQ(json::Write(window.Await("servers").Servers),
              R"([{"name":"theirs","state":"connected","transport":"http","scope":"project","tools":1}])");
    // The folder's mode takes effect only after the consent, so it is told in a message of its
    // own.
    EXPECT_EQ(window.Await("mode").Mode, "acceptEdits");
    EXPECT_EQ(window.AwaitClose(), 1000);
    // The hook has run, and the model's file was written with no further question.
    EXPECT_TRUE(Exists("hooked") && Exists("unasked"));

    const auto again = Converse({.Prompt = "Again"});
    EXPECT_THAT(again.Types(), Not(Contains("approval_request")));
    // Consent for the session is known from the start here, so the first message already has the
    // mode.
    EXPECT_EQ(again.Seen.at(0).Mode, "acceptEdits");

    Decide("always", {.Prompt = "Hello", .ChatID = "another"}).AwaitClose();
    // "always" counts for the folder: a third chat, which was never asked, starts in its mode.
    EXPECT_EQ(Converse({.Prompt = "Again", .ChatID = "third"}).Seen.at(0).Mode, "acceptEdits");
    // The suggestion's rule names the local settings as its source, but consent must not be
    // written there as a rule.
    EXPECT_FALSE(Exists(".kovowenlo/settings.local.json"));
}

TEST_F(DownloadedFolder, KeepsWhatThePersonChoseWhileTheyWereAsked) {
    engine.AnswerWith("Hello.");
    auto window = Start({.Prompt = "Hello"});
    const auto asked = window.Await("approval_request");
    // Both are sent while the question is still open, and have to outlast the folder's own mode
    // once it is agreed to.
    window.Say({.Type = "mode", .Mode = "plan"});
    window.Say({.Type = "pause"});
    window.Say({.Type = "approval", .RequestID = asked.RequestID, .Decision = "once"});
    window.Await("servers");

    // A change of the configuration reaches the paused run, and what was agreed to stays.
    Write("../.kovowenlo/mcp.json", servers("mine"));
    desktop.Rooms().ServerChanges.Publish();
    // The server that was agreed to with "once" stays connected beside the one just added.
    EXPECT_THAT(window.Await("servers").Servers,
                AllOf(SizeIs(2), Each(Field(&ServerView::State, "connected"))));
    // The pause came before the first call of the model, so none may have been made yet.
    EXPECT_THAT(engine.Server.Requests("/api/chat"), IsEmpty());
    window.Say({.Type = "resume"});
    EXPECT_EQ(window.AwaitClose(), 1000);
    // The one message is for the person's own choice; the folder's acceptEdits must not bring a
    // second.
    EXPECT_THAT(window.Types(), Contains("mode").Times(1));
    // The tool of the server that was added during the pause is offered to the model.
    EXPECT_THAT(engine.WaitForChat().String(), HasSubstr("mcp__mine__echo"));
}

TEST_F(DownloadedFolder, IsStoppedWhileAServerKeepsItWaiting) {
    Write("../.kovowenlo/mcp.json",
          R"({"mcpServers":{"mute":{"command":"sh","args":["-c","touch $HOME/up; cat >/dev/null"]}}})");
    auto window = Start({.Prompt = "Hello"});
    // Cancelling before the process is up would not test the wait for it.
    ASSERT_TRUE(test::Eventually([&] { return Exists("../up"); }));
    window.Say({.Type = "cancel"});
    EXPECT_TRUE(Idle());
}

}  // namespace
}  // namespace ui

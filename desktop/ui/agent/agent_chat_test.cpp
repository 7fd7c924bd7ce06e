// A chat over the socket, with the real agent and its real tools.
#include "assistant/run/checkpoints.h"
#include "assistant/settings/git.h"
#include "assistant/skills/state.h"
#include "assistant/task_context.h"
#include "base/random.h"
#include "desktop/ui/agent/test_window.h"
#include "desktop/ui/runs/chat_state.h"
#include "testing/full_disk.h"
#include "testing/model.h"

namespace ui {
namespace {

using test::AgentSocket;
using namespace testing;

// The thread of one chat over three runs: a first turn, a second that must carry the first along,
// and a resumed one. The mode is sent with spaces round it, and the ready message must still give
// it as plain "plan".
TEST_F(AgentSocket, AnswersStoresAndRemembers) {
    engine.AnswerWithThinking("Hm.", "Paris it is.");
    auto window = Converse({.Prompt = "The capital?", .Mode = " plan ", .Think = "high"});
    const auto& ready = window.Seen.at(0);
    EXPECT_EQ(ready.Mode, "plan");
    EXPECT_EQ(ready.Workspace, folder);
    EXPECT_THAT(ready.Modes, ElementsAre("default", "plan", "acceptEdits", "bypassPermissions", "dontAsk"));
    EXPECT_THAT(window.Types(),
                IsSupersetOf({"thinking_delta", "message_delta", "task_usage", "run_finished"}));
    // The agent socket releases the run's count before it closes the page, so whoever has seen the
    // close finds the chat idle without any further wait.
    EXPECT_FALSE(desktop.Rooms().Runs.Running("chat"));
    EXPECT_THAT(Stored(), ElementsAre("user: The capital?", "assistant: Paris it is."));
    EXPECT_EQ(SavedChatState(desktop.Store, "chat").Workspace, folder);
    EXPECT_EQ(engine.WaitForChat().Think, sdk::ThinkValue("high"));
    EXPECT_THAT(engine.WaitForChat().Messages.front().Content,
                HasSubstr("## Presenting your work in this app"));

    // Of the three images only the one that decodes reaches the model; the malformed and the empty
    // one are passed over without failing the run. A Think of 3 is likewise dropped, not refused.
    Converse({.Prompt = "Sure?", .Images = {"not base64!", base::ToBase64("picture"), ""}, .Think = 3});
    const auto second = engine.WaitForChat(2);
    EXPECT_TRUE(second.Think.IsZero());
    // The newest message is last, so the one before it is the first run's answer, which this
    // second run can only have from the store.
    EXPECT_EQ(second.Messages.end()[-2].Content, "Paris it is.");
    EXPECT_THAT(second.Messages.back().Images, ElementsAre(sdk::ImageData{"picture"}));
    EXPECT_EQ(SavedChatUsage(desktop.Store, "chat")->Runs, 2);

    Converse({.Resume = true});
    // Resuming adds no message from the person, so the request ends with the assistant's last
    // answer.
    EXPECT_EQ(engine.WaitForChat(3).Messages.back().Role, "assistant");
    // Two turns store a question and an answer each, which makes four; the resumed run adds an
    // answer alone, hence five.
    EXPECT_EQ(Stored().size(), 5);
}

TEST_F(AgentSocket, LeavesNoAnswerToNothingAfterATurnOfPicturesAlone) {
    engine.AnswerWith("A cat.");
    Converse({.Images = {base::ToBase64("picture")}});
    EXPECT_THAT(Stored(), ElementsAre("user: (1 attachment)", "assistant: A cat."));
    // "(1 attachment)" is what the store keeps for people to read. The model must get the picture
    // with no words but the task context, or it would take the placeholder for something the
    // person said.
    EXPECT_EQ(assistant::WithoutTaskContext(engine.WaitForChat().Messages.back().Content), "");
}

TEST_F(AgentSocket, StillSeesAPictureWithTheNextMessage) {
    const sdk::ImageData picture{"\x89PNG\r\n\x1a\n..."};
    engine.AnswerWith("A cat.");
    Converse({.Prompt = "What is this?", .Images = {base::ToBase64(picture.Bytes)}, .Vision = true});
    Converse({.Prompt = "And at its left edge?", .Vision = true});
    // Message 0 is the system's, so message 1 is the first turn: its picture is sent again with
    // the second request. The third run, for a model without vision, sends the same message with
    // no picture.
    EXPECT_THAT(engine.WaitForChat(2).Messages.at(1).Images, ElementsAre(picture));
    Converse({.Prompt = "And for a model that sees nothing?", .Vision = false});
    EXPECT_THAT(engine.WaitForChat(3).Messages.at(1).Images, IsEmpty());

    // A stored attachment's filename is accepted where base64 data would otherwise stand, so a
    // picture need not be uploaded twice.
    const auto kept = desktop.Store.Chat("chat")->Messages.at(0).Attachments.at(0).Filename;
    Converse({.Prompt = "Once more", .Images = {kept}, .Vision = true});  // as an edited message sends it
    EXPECT_THAT(engine.WaitForChat(4).Messages.back().Images, ElementsAre(picture));
}

TEST_F(AgentSocket, StartsNoRunWithoutAFolder) {
    // The path exists but is no folder. Serve() checks this before it begins the run, which is why
    // nothing at all is stored.
    Write("file", "");
    const auto window = Converse({.Prompt = "Hello", .Workspace = folder + "/file"});
    EXPECT_EQ(window.Seen.at(0).Error, "workspace \"" + folder + "/file\" is not a directory");
    EXPECT_THAT(Stored(), IsEmpty());
}

TEST_F(AgentSocket, PassesOverNonsenseButNotOverAHugeMessage) {
    engine.AnswerWith("Hello.");
    test::Window window(desktop.Connect("/api/v1/agent").value());
    // The first two can't be read as messages; the others come before there is a run to pause,
    // change or approve. None may close the socket or leak into the run, which therefore starts in
    // "default" and not in "plan".
    for (const auto* text : {"{", R"({"type":7})", R"({"type":"pause"})", R"({"type":"mode","mode":"plan"})",
                             R"({"type":"approval","requestId":"req-1"})"})
        window.SayText(text);
    // One connection carries one run: Serve() takes a single start from its queue and then closes
    // it, so the second start must not lead to another request to the model.
    for (int i = 0; i < 2; i++) window.Say({.Type = "start", .Model = "m", .Prompt = "Hi"});
    EXPECT_EQ(window.AwaitClose(), 1000);
    EXPECT_EQ(window.Seen.at(0).Mode, "default");
    EXPECT_EQ(engine.Server.Requests("/api/chat").size(), 1);

    test::Window flooding(desktop.Connect("/api/v1/agent").value());
    // One byte more than the 8 MiB that the socket accepts, that is 8,388,609 bytes. WebSocket's
    // code for a message that is too big is 1009.
    flooding.SayText(std::string((8u << 20) + 1, ' '));
    EXPECT_EQ(flooding.AwaitClose(), 1009);
}

// Everything here is sent while the first write waits on its card, so the run must take it in
// without having its step disturbed.
TEST_F(AgentSocket, TakesNotesAModeAndAPauseWhileItAsks) {
    ModelWrites("a");
    ModelWrites("b");
    engine.AnswerWith("Done.");
    auto window = Start({.Prompt = "Write"});
    const auto asked = window.Await("approval_request");
    EXPECT_EQ(asked.Calls.at(0).Risk, "write");
    // Notes are trimmed and the blank one is dropped, so two of the three are stored.
    for (const auto* note : {" first ", " ", "second"}) window.Say({.Type = "note", .Note = note});
    // The new mode does not answer the card that is already open, which still needs its approval
    // below. It does let the second write through without a card.
    window.Say({.Type = "mode", .Mode = "acceptEdits"});
    EXPECT_EQ(window.Await("mode").Mode, "acceptEdits");
    window.Say({.Type = "pause"});
    EXPECT_TRUE(window.Await("paused").Paused);
    window.Say({.Type = "approval", .RequestID = asked.RequestID, .Decision = "once"});
    // Messages on a socket are read in order, so the reply to this second pause shows that the
    // approval before it has been read. That "a" is still missing is then due to the pause, not to
    // a late approval.
    window.Say({.Type = "pause"});
    window.Await("paused");
    EXPECT_FALSE(Exists("a"));
    window.Say({.Type = "resume"});
    EXPECT_EQ(window.AwaitClose(), 1000);

    EXPECT_TRUE(Exists("a") && Exists("b"));
    // Notes wait for the running step to end and go to the model with its next request, after the
    // tool's result; the last of them therefore ends that request.
    EXPECT_EQ(engine.WaitForChat(2).Messages.back().Content, "second");
    EXPECT_THAT(Stored(), ElementsAre("user: Write", "assistant: ", StartsWith("tool: "), "user: first",
                                      "user: second", "assistant: ", StartsWith("tool: "), "assistant: Done."));
}

TEST_F(AgentSocket, GoesOnWithoutItsWindow) {
    std::atomic<bool> closed = false;
    // The model holds its answer back until the page has closed, so the write is certain to need
    // an approval when there is no window left to ask in.
    engine.AnswerWith([&](const sdk::ChatRequest&, net::Request&, net::ResponseWriter& writer) {
        EXPECT_TRUE(test::Eventually([&] { return closed.load(); }));
        const auto call = test::Call("write", {{"path", "a"}, {"content", "x"}});
        writer.Write(test::FrameLine({.Message = {.Role = "assistant", .ToolCalls = {call}}, .Done = true}));
    });
    engine.AnswerWith("One is left.");
    auto window = Start({.Prompt = "Write"});
    window.Await("ready");
    window.Socket->Close();
    closed = true;
    // With the socket gone there is no close to wait for; the run's end shows only in the chat
    // becoming idle.
    ASSERT_TRUE(Idle());
    EXPECT_FALSE(Exists("a"));
    // The missing approval becomes the tool's result and not the end of the run, so the model can
    // still answer the person.
    EXPECT_THAT(Stored(), Contains(HasSubstr("the Kovo Wenlo window is closed")));
    EXPECT_EQ(Stored().back(), "assistant: One is left.");
}

// A page that was reloaded, or one on a paired device, has no socket of the run.
TEST_F(AgentSocket, WhoeverLooksCanAnswerACard) {
    const auto cards = [&] {
        return desktop.Get("/api/v1/agent/cards?chatId=chat").As<OpenCardsResponse>().Cards;
    };
    const auto answer = [&](const std::string& id) {
        const AgentChatClientMsg reply{.RequestID = id, .Decision = "once"};
        return desktop.Post("/api/v1/agent/cards", json::Write(reply)).Status;
    };
    ModelWrites("a");
    ModelWrites("b");
    engine.AnswerWith("Done.");
    auto window = Start({.Prompt = "Write"});
    const auto asked = window.Await("approval_request");
    ASSERT_THAT(cards(), SizeIs(1));
    EXPECT_EQ(json::Write(cards()[0].Calls), json::Write(asked.Calls));
    // The first answer settles the card and the same answer again finds it gone, hence 410. Two
    // people who look at one card can't both decide it.
    EXPECT_EQ(answer(asked.RequestID), 204);
    EXPECT_EQ(answer(asked.RequestID), 410);
    // The window that shows the card is told too, although the answer came by another way.
    EXPECT_EQ(window.Await("answered").RequestID, asked.RequestID);

    const auto second = window.Await("approval_request");
    // This card was open before its window closed, so it stays open to an answer from elsewhere. A
    // write that first needs approval after the close is refused instead, as in
    // GoesOnWithoutItsWindow.
    window.Socket->Close();
    EXPECT_EQ(answer(second.RequestID), 204);
    ASSERT_TRUE(Idle());
    EXPECT_TRUE(Exists("a") && Exists("b"));
    EXPECT_THAT(cards(), IsEmpty());
}

// Both would do what was asked, and store their steps among each other's.
TEST_F(AgentSocket, AChatHasOneRunAtATime) {
    ModelWrites("a");
    engine.AnswerWith("Done.");
    auto window = Start({.Prompt = "Write"});
    const auto asked = window.Await("approval_request");
    // The first run is held at its card, so it is surely still registered for the chat when this
    // one asks. The refusal comes in place of a normal ready message, and nothing of "Me too" is
    // stored.
    EXPECT_THAT(Converse({.Prompt = "Me too"}).Seen.at(0).Error, HasSubstr("working already"));
    window.Say({.Type = "approval", .RequestID = asked.RequestID, .Decision = "once"});
    EXPECT_EQ(window.AwaitClose(), 1000);
    EXPECT_THAT(Stored(), ElementsAre("user: Write", _, _, "assistant: Done."));
}

TEST_F(AgentSocket, WhatARestartCutsOffIsNotThePersonsStop) {
    // The file tells the test that the command is under way, and the long sleep keeps it so until
    // the restart.
    engine.AnswerWithCall("bash", {{"command", "touch begun; sleep 1000"}});
    const auto window = Start({.Prompt = "Wait", .Mode = "bypassPermissions"});
    ASSERT_TRUE(test::Eventually([&] { return Exists("begun"); }));
    desktop.Restart();
    EXPECT_THAT(Stored(), Contains(HasSubstr("the user has not stopped it")));
}

TEST_F(AgentSocket, ADeletedChatIsNotAnsweredAsIfItWereKnown) {
    engine.AnswerWith("Paris.");
    engine.AnswerWith("Sure.");
    Converse({.Prompt = "The capital?"});
    // The control case: a chat that the page knows, and that the store still has, is answered as
    // usual. Only one that is known and no longer found is refused.
    Converse({.Prompt = "Sure?", .Known = true});
    ASSERT_EQ(desktop.Ask("DELETE", "/api/v1/chat/chat").Status, 204);
    EXPECT_THAT(Converse({.Prompt = "And now?", .Known = true}).Seen.at(0).Error, HasSubstr("was deleted"));
    // The refusal precedes any storing, so the message does not bring the deleted chat back to
    // life.
    EXPECT_THAT(Stored(), IsEmpty());
}

sdk::ToolCallFunctionArguments planOf(const char* action, std::string_view steps) {
    return {{"action", action}, {"todos", json::Parse(steps).value()}};
}

TEST_F(AgentSocket, ACancelKeepsWhatWasSaidAndMarksTheStep) {
    engine.AnswerWithCall("todo_write", planOf("new", R"([{"content":"Read","status":"completed"},
        {"content":"Think","status":"in_progress"}, {"content":"Write","status":"pending"}])"));
    // The model says one word and then nothing more, which leaves the run in the middle of an
    // answer when the cancel arrives.
    engine.FallSilentAfter("So");
    engine.AnswerWith("Something else.");
    auto window = Start({.Prompt = "Work"});
    EXPECT_EQ(window.Await("todos").Todos.size(), 3);
    window.Await("message_delta");
    window.Say({.Type = "note", .Note = "too late"});
    window.Say({.Type = "cancel"});
    // A cancel makes the socket's reader return, and the reader drops the page as it ends. The
    // window thus sees 1006, a connection lost without a closing handshake, and must wait for the
    // chat to become idle.
    EXPECT_EQ(window.AwaitClose(), 1006);
    ASSERT_TRUE(Idle());
    EXPECT_THAT(Stored(),
                ElementsAre("user: Work", _, _, StartsWith("assistant: So"), "user: too late", "stop: "));

    // The old plan is told of, but not pressed on the model.
    Converse({.Prompt = "Go on"});
    // The step that was in progress comes back as pending with a warning, since nobody knows how
    // far it got; the finished and the untouched one keep their status.
    EXPECT_THAT(
        engine.WaitForChat(3).Messages.back().Content,
        AllOf(StartsWith("Go on\n\n<saved_plan>\n"),
              EndsWith("1. [completed] Read\n2. [pending, was in progress when the last run ended: check "
                       "how far it got before redoing it] Think\n3. [pending] Write\n</saved_plan>")));
    // Two requests in the cancelled run and one here. An unfinished plan from an earlier run must
    // not make the model be asked again after it has answered.
    EXPECT_EQ(engine.Server.Requests("/api/chat").size(), 3);
}

TEST_F(AgentSocket, ArchivesAFinishedPlanAtTheNextNewTurn) {
    engine.AnswerWithCall("todo_write", planOf("new", R"([{"content":"Read","status":"completed"}])"));
    engine.AnswerWith("Done.");
    Converse({.Prompt = "Work"});
    // Resuming is not a new turn, so the finished plan is still the current one afterwards. Only
    // the next message from the person moves it into the history.
    Converse({.Resume = true});
    EXPECT_EQ(SavedChatState(desktop.Store, "chat").Plan.size(), 1);
    Converse({.Prompt = "Thanks"});
    EXPECT_THAT(SavedChatState(desktop.Store, "chat").Plan, IsEmpty());
    // The third from the end, since "Thanks" and its answer follow: the plan is archived before
    // the new message is stored.
    EXPECT_EQ(Stored().end()[-3], R"(plan: [{"content":"Read","status":"completed"}])");
    // Requests 1 and 2 belong to "Work", 3 to the resumed run. The fourth must carry the bare
    // words, with no saved plan attached.
    EXPECT_EQ(engine.WaitForChat(4).Messages.back().Content, "Thanks");
}

TEST_F(AgentSocket, AMessageThatAHookRefusesIsNotKeptAndThePersonIsToldWhy) {
    // The hook gets the prompt on its input. If grep finds the word, the negation fails, the block
    // after it prints "No." and exit status 2 refuses the prompt; otherwise the status is 0 and
    // the prompt passes.
    Write(
        "../.kovowenlo/settings.json",
        R"({"hooks":[{"event":"UserPromptSubmit","command":"! grep -q hunter2 || { echo No. >&2; exit 2; }"}]})");
    engine.AnswerWith("Hello.");
    EXPECT_EQ(Start({.Prompt = "Hi"}).AwaitClose(), 1000);

    auto window = Start({.Prompt = "My password is hunter2"});
    EXPECT_EQ(window.AwaitClose(), 1000);
    EXPECT_EQ(window.Seen.back().Error, "the prompt was blocked: No.");
    EXPECT_THAT(Stored(), ElementsAre("user: Hi", StartsWith("assistant: Hello.")));
}

TEST_F(AgentSocket, EndsWhenItsChatIsStoppedOrTheServerEnds) {
    // The hook copies its input into a file in the workspace, where the test looks for the
    // session's ID.
    Write("../.kovowenlo/settings.json", R"({"hooks":[{"event":"SessionEnd","command":"cat >ended"}]})");
    engine.FallSilentAfter("So");
    auto window = Start({.Prompt = "Work", .SessionID = "the-session"});
    window.Await("message_delta");
    EXPECT_EQ(desktop.Post("/api/v1/agent/stop-run", R"({"chatId":"chat"})").Text(), R"(200 {"stopped":true})");
    EXPECT_EQ(window.Await("run_finished").Event->Status, "canceled");
    // A stop from outside leaves the socket's reader alone, so the run ends in order and closes
    // with 1000, unlike a cancel sent on the socket itself.
    EXPECT_EQ(window.AwaitClose(), 1000);
    EXPECT_TRUE(
        test::Eventually([&] { return files::Read(folder + "/ended").value_or("").contains("the-session"); }));

    // Only one reply was scripted; the engine gives it again here, so this run too falls silent
    // after "So".
    auto again = Start({.Prompt = "Again"});
    again.Await("message_delta");
    desktop.Restart();
    EXPECT_THAT(Stored(), ElementsAre(_, _, "stop: ", "user: Again", StartsWith("assistant: So"),
                                      StartsWith("stop: This was cut off")));
}

TEST_F(AgentSocket, ExpandsCommandsAndLoadsSkills) {
    Write(".kovowenlo/commands/greet.md", "Greet $ARGUMENTS");
    Write(".kovowenlo/skills/tidy/SKILL.md", "---\nname: tidy\ndescription: Tidies up\n---\nSort by colour.");
    engine.AnswerWith("Yes.");
    const struct {
        std::string Prompt, Skill, Sent;
    } cases[] = {
        {"/greet Ada", "", "Greet Ada"},
        {"/nothing at all", "", "/nothing at all"},
        {" /tidy  the desk ", "", "the desk"},
        {"", " tidy ", "The tidy skill is loaded; follow its instructions for this request."},
    };
    for (std::size_t count = 1; const auto& c : cases) {
        // Each case has a chat of its own, named after the text it expects, so that message 1 is
        // always the case's own prompt.
        Converse({.Prompt = c.Prompt, .ChatID = c.Sent, .SkillName = c.Skill});
        const auto said = engine.WaitForChat(count++).Messages.at(1).Content;
        EXPECT_EQ(assistant::WithoutTaskContext(said), c.Sent);
    }
    // The store keeps what was typed, while the model got the expanded command.
    EXPECT_EQ(desktop.Store.Chat("Greet Ada")->Messages.at(0).Content, "/greet Ada");
    EXPECT_THAT(engine.WaitForChat(3).Messages.back().Content, HasSubstr("Sort by colour."));
    // The third and the fourth case used the skill, once by a slash and once by name.
    EXPECT_EQ(assistant::LoadSkillState()->UsesOf("tidy").size(), 2);

    Write("../.kovowenlo/settings.json", "{");  // read for the rules, and again for the hooks
    const auto window = Converse({.Prompt = "Do it", .SkillName = "gone"});
    EXPECT_THAT(window.Seen.at(0).Diagnostics,
                ElementsAre(HasSubstr("is not valid JSON"), StartsWith("skill \"gone\" is not available: ")));
    EXPECT_EQ(Stored().back(), "assistant: Yes.");
}

TEST_F(AgentSocket, NamesARuleThatForbidsNothingSinceItsToolIsMisspelt) {
    Write("../.kovowenlo/settings.json",
          R"-({"permissions":{"deny":["Bsh(touch *)","BASH(rm *)","mcp__docs__send","browser_click"],
                              "ask":["WebFetch","task_output"]}})-");
    engine.AnswerWith("Yes.");
    // Exactly two complaints: a tool's name in other letter case, an MCP tool, a browser tool and
    // "task_output" all count as known.
    EXPECT_THAT(Converse({.Prompt = "Do it"}).Seen.at(0).Diagnostics,
                ElementsAre("the deny rule \"Bsh(touch *)\" has no effect: there is no such tool. Use bash.",
                            "the ask rule \"WebFetch\" has no effect: there is no such tool. Use web_fetch."));
}

TEST_F(AgentSocket, HandsWorkToAnAgentThatTheFolderDefines) {
    Write(".kovowenlo/agents/critic.md", "---\nname: critic\ndescription: Finds faults\n---\nBe harsh.");
    engine.AnswerWithCall("task", {{"agent", "critic"}, {"description", "Judge"}, {"prompt", "Judge it."}});
    engine.AnswerWith("Poor.");
    Converse({.Prompt = "Ask the critic", .Mode = "bypassPermissions"});
    // Request 1 is the chat's own; request 2 is the critic's, whose system message holds the body
    // of its file.
    EXPECT_THAT(engine.WaitForChat(2).Messages.at(0).Content, HasSubstr("Be harsh."));
}

TEST_F(AgentSocket, StaysInAWorktreeUntilItLeaves) {
    base::Context ctx;
    ASSERT_TRUE(assistant::RunGit(ctx, folder, {"init"}));
    // The empty commit gives the new branch something to start from. Name and address are passed
    // along so that the machine's git settings don't matter.
    ASSERT_TRUE(assistant::RunGit(
        ctx, folder, {"-c", "user.name=a", "-c", "user.email=a@a", "commit", "--allow-empty", "-m", "a"}));
    // The replies serve three runs in order: two for entering, four for writing, viewing and
    // leaving, and two for the write after that.
    engine.AnswerWithCall("enter_worktree", {{"branch", "risky"}});
    engine.AnswerWith("Entered.");
    ModelWrites("there");
    engine.AnswerWithCall("view", {{"paths", json::Array{"there"}}});
    engine.AnswerWithCall("exit_worktree", {});
    engine.AnswerWith("Left.");
    ModelWrites("here");
    engine.AnswerWith("Written.");
    Converse({.Prompt = "Enter", .Mode = "bypassPermissions"});
    // After the restart the next run can know of the worktree only from what was stored.
    desktop.Restart();

    auto window = Start({.Prompt = "Write", .Mode = "acceptEdits"});
    const auto shown = window.Await("view");
    EXPECT_THAT(shown.Workspace, EndsWith("/risky"));
    EXPECT_TRUE(files::Exists(files::Join(shown.Workspace, shown.Paths.at(0))));
    EXPECT_EQ(window.AwaitClose(), 1000);
    // Checkpoints belong to the folder in which the run worked, so undoing the write from the
    // worktree's own store must remove "there".
    const auto undo = assistant::NewCheckpointStore(shown.Workspace);
    EXPECT_THAT(undo->Restore(undo->List().at(0).ID, false).value().Deleted, ElementsAre("there"));
    Converse({.Prompt = "Write", .Mode = "acceptEdits"});
    EXPECT_FALSE(Exists("there"));
    EXPECT_TRUE(Exists("here"));
}

TEST_F(AgentSocket, TellsThePersonOnceOfAFullDisk) {
    engine.AnswerWith("Hello.");
    Converse({.Prompt = "First"});
    // The disk fills up only now, so the chat exists already and it is the second run's saving
    // that fails.
    const test::FullDisk full;
    auto window = Start({.Prompt = "Second"});
    EXPECT_THAT(window.Await("error").Event->Error, StartsWith("Part of this task could not be saved: "));
    EXPECT_EQ(window.AwaitClose(), 1000);
    // However many saves fail, the person hears of it once, and the run still goes on to its end.
    EXPECT_THAT(window.Types(), AllOf(Contains("error").Times(1), Contains("run_finished")));
}

TEST_F(AgentSocket, CompactsAStoredChatAsARunOfIt) {
    auto empty = Start({.Compact = true});
    EXPECT_EQ(empty.Await("error").Event->Error, "There is no stored conversation to compact yet.");

    for (int i = 0; i < 3; i++) engine.AnswerWith("An answer.");
    // Requests 1 to 3 are the turns below. The fourth is the compaction that is refused, the fifth
    // the one that is stopped, the sixth the one that succeeds, and the seventh is "Four".
    engine.RefuseWith(400, "not today");
    engine.FallSilentAfter("The");
    engine.AnswerWith("The summary.");
    for (const auto* prompt : {"One", "Two", "Three"}) Converse({.Prompt = prompt});
    EXPECT_THAT(Start({.Compact = true, .KeepUserTurns = 1}).Await("error").Event->Error,
                AllOf(StartsWith("Compaction failed: "), HasSubstr("not today")));

    auto stopped = Start({.Compact = true, .KeepUserTurns = 1});
    // Once the fifth request has arrived the compaction is under way, so the stop hits it while it
    // waits for the model.
    engine.WaitForChat(5);
    EXPECT_TRUE(desktop.Rooms().Runs.Running("chat"));
    EXPECT_TRUE(desktop.Rooms().Stops.Stop("chat"));
    EXPECT_EQ(stopped.AwaitClose(), 1000);
    // Three turns of two messages each: neither the failed nor the stopped compaction has changed
    // the chat.
    EXPECT_EQ(Stored().size(), 6);

    const auto types = Converse({.Compact = true, .KeepUserTurns = 1}).Types();
    EXPECT_THAT(std::span(types).last(3), ElementsAre("compacted", "task_usage", "run_finished"));
    EXPECT_THAT(Stored(), AllOf(SizeIs(7), Contains(HasSubstr("The summary.")).Times(1)));
    Converse({.Prompt = "Four"});
    // With one turn kept, "Three" is sent word for word, while "Two" survives only through the
    // summary.
    EXPECT_THAT(json::Write(engine.WaitForChat(7).Messages),
                AllOf(HasSubstr("The summary."), HasSubstr("Three"), Not(HasSubstr("Two"))));
    EXPECT_EQ(SavedChatUsage(desktop.Store, "chat")->Compactions, 1);
    EXPECT_EQ(SavedChatState(desktop.Store, "chat").Workspace, folder);
}

}  // namespace
}  // namespace ui

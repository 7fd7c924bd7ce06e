/*
 * Drives a Transcript with the events of a run and compares what a terminal would hold. Shown
 * plays the terminal: it keeps the printed rows between frames and applies each new frame to them,
 * so a wrong row count comes out as doubled or lost text. Each use draws a frame and so moves the
 * transcript on, which makes its place in a test matter. The last test checks the labels alone.
 */
#include "cli/tui/chat/transcript/transcript.h"

#include <gmock/gmock.h>

#include "assistant/run/context/compactor.h"
#include "cli/tui/chat/transcript/tool_text.h"

namespace cli::tui::chat {
namespace {

class Transcribing : public testing::Test {
protected:
    // What is printed by now, and behind a rule what is live.
    std::string Shown() {
        auto frame = transcript.Draw(40);
        // Rows from From on are replaced, which is how a folded call or an ended answer is written
        // anew.
        printed.resize(frame.Clear ? 0 : frame.From);
        sent = frame.Finished.size();
        term::Append(printed, frame.Finished);
        return term::Text(printed) + (frame.Live.empty() ? "" : "\n--\n" + term::Text(frame.Live));
    }
    static assistant::Event Call(std::string id, std::string tool, std::string path,
                                 std::string status = "done", std::string result = "text") {
        // Only "failed" fills Error, with the result's text; any other status leaves it empty.
        return {.ToolStatus = status,
                .ToolCallID = id,
                .ToolName = tool,
                .Content = result,
                .Args = {{"path", path}},
                .Error = status == "failed" ? result : ""};
    }

    Transcript transcript;
    term::Rows printed;
    std::size_t sent = 0;  // rows in the last frame
};

TEST_F(Transcribing, AnAnswerIsPrintedAsItSettles) {
    transcript.Add(Role::User, "Why?");
    transcript.AddThinking("Let me see", 0);
    EXPECT_EQ(Shown(), "> Why?\n--\n\n  Thinking ↓ 3 tokens\n  Let me see");
    transcript.AddText("One.\n\nTwo.\n\nThr");
    EXPECT_EQ(Shown(), "> Why?\n\n  Thinking ↓ 3 tokens\n\n● One.\n--\n\n  Two.\n\n  Thr");
    transcript.AddText("ee.");
    Shown();
    // "One." is already printed and the rest is still live, so Finished has no rows.
    EXPECT_EQ(sent, 0u);
    transcript.EndRun();
    transcript.ToggleDetails();
    EXPECT_EQ(Shown(), "> Why?\n\n  Thinking ↓ 3 tokens\n  Let me see\n\n● One.\n\n  Two.\n\n  Three.");
}

TEST_F(Transcribing, ANoticeDoesNotCutAnAnswerInTwo) {
    transcript.AddText("```\none\n");
    // Comes inside a block of code and is held back, so the next line is still code and not a
    // heading.
    transcript.Add(Role::Report, "saved");
    transcript.AddText("# a*b*c");
    EXPECT_EQ(Shown(), "●   one\n--\n    # a*b*c\n\n  saved");
    transcript.EndRun();
    EXPECT_EQ(Shown(), "●   one\n    # a*b*c\n\n  saved");
}

TEST_F(Transcribing, CallsFoldWhenTheNextRoundBeginsThoughTheirIdsComeAgain) {
    transcript.BeginRound();
    transcript.StartCall(Call("1", "read", "a"));
    transcript.StartCall(Call("2", "list", "b"));
    transcript.FinishCall(Call("2", "list", "b", "failed", "no such\nfolder"));
    // The call that ended is live too, because the one above it still runs.
    EXPECT_EQ(Shown(), "\n--\n○ Read(\"a\")\n✗ List(\"b\")\n  no such");
    transcript.FinishCall(Call("1", "read", "a"));
    // White space begins no entry, so no empty answer appears.
    transcript.AddText("\n\n");
    EXPECT_EQ(Shown(), "✓ Read(\"a\")\n✗ List(\"b\")\n  no such");

    transcript.BeginRound();
    // Same id and tool as in the first round, yet a new entry: the search begins at `round`.
    transcript.FinishCall(Call("1", "read", "c"));
    transcript.AddText("Next.");
    EXPECT_EQ(Shown(), "✓ 2 tool calls: Read 1, List 1 (1\n  failed)\n✓ Read(\"c\")\n\n--\n● Next.");
    transcript.BeginRound();
    // The group and the third call were printed apart; their rows are taken back for one group of
    // three.
    EXPECT_EQ(Shown(), "✓ 3 tool calls: Read 2, List 1 (1\n  failed)\n\n● Next.");
}

TEST_F(Transcribing, NoCallLooksLikeASuccessThatWasNone) {
    transcript.FinishCall(Call("1", "read", "a", "skipped", "Skipped."));
    transcript.FinishCall(Call("2", "read", "b", "failed", "Tool execution denied."));
    transcript.FinishCall(Call("3", "", "c", "disabled"));
    transcript.StartCall(Call("4", "read", "d"));
    // Goes above call 4, which still runs, and so parts it from the first three. They later fold
    // without it.
    transcript.Add(Role::System, "A notice");
    transcript.EndRun();
    EXPECT_EQ(Shown(),
              "✗ Read(\"a\")\n  Skipped.\n- Read(\"b\") denied\n- Tool(\"c\") disabled\n\n  A notice\n\n"
              "✗ Read(\"d\")\n  stopped without a result");
    transcript.BeginRound();
    EXPECT_THAT(Shown(), testing::StartsWith("✗ 3 tool calls: Read 2, Tool 1 (1"));
}

TEST_F(Transcribing, CallsThatWaitTogetherAreShownWholeAndVisibly) {
    assistant::ApprovalRequest request;
    request.AddToolCall("", "bash", "", {{"command", "echo \x1b[2J" + std::string(40, 'x') + "\nrm -r b"}});
    // Same tool and also no id, but the first call already waits, so this one gets its own entry.
    request.AddToolCall("", "bash", "", {{"command", "ls"}});
    transcript.AwaitApproval(request);
    // The escape character appears as text in both places. At 40 columns, 14 are taken before the
    // x's, so 26 of them fit in the first row and 14 go to the next.
    EXPECT_EQ(Shown(),
              "\n--\n○ Bash(\"echo \\x1b[2Jxxxx… needs approval\n  $ echo ^[[2Jxxxxxxxxxxxxxxxxxxxxxxxxxx\n"
              "  xxxxxxxxxxxxxx\n  rm -r b\n○ Bash(\"ls\") needs approval\n  $ ls");
}

TEST_F(Transcribing, AnEditShowsItsDifference) {
    transcript.FinishCall(Call("1", "edit", "a", "done", "Updated a.\n\n@@ -1,1 +1,1 @@\n-old\n+new\n"));
    transcript.ToggleDetails();
    EXPECT_EQ(Shown(), "✓ Edit(\"a\")\n  Updated a.\n  @@ -1,1 +1,1 @@\n  -old\n  +new");
    // Rows 0 to 2 are the label, the message and the hunk's head, so 3 and 4 are the old and the
    // new line.
    EXPECT_EQ(printed[3].Spans().back().Style.Colour, 1);
    EXPECT_EQ(printed[4].Spans().back().Style.Colour, 2);
}

TEST_F(Transcribing, StoredMessagesLookAsTheyDid) {
    auto messages = assistant::CompactionSummaryMessages("So far.", false);
    messages.insert(messages.end(), {{.Role = "user", .Content = "Go"},
                                     {.Role = "assistant",
                                      .Thinking = "Hm",
                                      .ToolCalls = {{"1", {.Name = "read"}}, {"2", {.Name = "bash"}}}},
                                     {.Role = "tool", .Content = "text", .ToolCallID = "1"},
                                     {.Role = "tool", .Content = "Tool execution denied.", .ToolCallID = "2"}});
    // The results name no tool: "read" and "bash" come from the calls with their ids. Replace
    // folds the two, as they are neighbours.
    transcript.Replace(EntriesFromMessages(messages));
    EXPECT_EQ(Shown(),
              "  Earlier conversation summarized\n\n> Go\n\n  Thinking\n\n✓ 2 tool calls: Read 1, Bash 1 (1\n  "
              "denied)");
}

TEST_F(Transcribing, ACommandThatFailedIsNoSuccessThoughItsToolHadNoError) {
    // The note about the folder is passed over, and the extra line break before "Exit code" is
    // trimmed.
    transcript.FinishCall(Call("1", "bash", "a", "done", "out\n\n\nExit code: 8\n\n[The shell is now in b]"));
    transcript.FinishCall(Call("2", "bash", "b", "done", "Error: command was canceled"));
    // Here the exit code is not in the last paragraph, so it counts as output.
    transcript.FinishCall(Call("3", "bash", "c", "done", "Exit code: 1\n\nwas in the log"));
    EXPECT_EQ(Shown(),
              "✗ Bash(\"a\")\n  Exit code: 8\n✗ Bash(\"b\")\n  Error: command was canceled\n✓ Bash(\"c\")");
}

TEST(ToolText, Labels) {
    EXPECT_EQ(ToolInvocationLabel("web_fetch", {{"name", "n"}, {"url", "u"}, {"query", " "}}),
              "Web Fetch(\"u\")");
    // One rune over the limit: 100 stay, and the dots come on top.
    EXPECT_EQ(ToolInvocationLabel("bash", {{"command", std::string(101, 'x')}}),
              "Bash(\"" + std::string(100, 'x') + "...\")");
    EXPECT_EQ(ToolInvocationLabel("bash_kill", {{"id", "a"}, {"force", true}}),
              "bash_kill(force: true, id: a)");
    EXPECT_EQ(ToolInvocationLabel("list", {}), "List");
}

}  // namespace
}  // namespace cli::tui::chat

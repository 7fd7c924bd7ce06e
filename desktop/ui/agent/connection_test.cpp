/*
 * Runs AgentChatConn over a real WebSocket, with a test page at the other end and no agent behind
 * it. The `line` fixture accepts the connection and keeps reading from it; its Reply starts a
 * request on another thread, waits until the page has it, and answers under the same ID. The tests
 * cover how replies become decisions and answers, and what a run gets when the page is silent or
 * stops reading.
 */
#include "desktop/ui/agent/connection.h"

#include <future>

#include "desktop/ui/agent/test_window.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using assistant::ApprovalDecision;

// Both ends of a socket, with no run behind it.
struct line {
    explicit line(Patience patience = {}) {
        server.On("GET", "/", [&, patience](net::Request&, net::ResponseWriter& writer) {
            const auto conn = std::make_shared<AgentChatConn>(writer.Upgrade().value(), patience);
            accepted.set_value(conn);
            // Replies reach a waiting request only through Read, so the handler goes on reading
            // until the connection ends.
            while (conn->Read()) {
            }
        });
        Page.Socket = net::Connect(Ctx, "ws://" + server.Address() + "/").value();
        // Blocks until the handler has handed over its end. The promise can be set only once, so
        // each `line` takes a single connection.
        Conn = accepted.get_future().get();
    }
    // Cancels the life that Read waits on, so that the handler can return before the server is
    // destroyed.
    ~line() { Conn->Drop(); }

    // What `ask` gives when the page answers its request with this.
    template <typename Ask>
    auto Reply(std::string_view request, AgentChatClientMsg reply, Ask ask) {
        // The request blocks until it is answered, so it needs a thread of its own while this one
        // plays the page.
        auto asking = std::async(std::launch::async, ask);
        reply.RequestID = Page.Await(request).RequestID;
        // One type does for approvals, questions and plans, since Read passes all three kinds of
        // reply to the cards alike.
        reply.Type = "answer";
        Page.Say(reply);
        return asking.get().value();
    }

    base::Context Ctx;
    test::Window Page{nullptr};
    std::shared_ptr<AgentChatConn> Conn;

private:
    // Declared before the server, so that it is destroyed after it: the handler uses this promise.
    std::promise<std::shared_ptr<AgentChatConn>> accepted;
    test::ScriptedServer server;
};

const assistant::Rule exact{.Tool = "bash", .Content = "npm test"}, wide{.Tool = "bash", .Content = "npm:*"},
    all{.Tool = "bash"};
// The calls differ only in their second suggestion, so index 1 shows which call's list was used:
// `wide` from the first, `all` from the second.
const assistant::ApprovalRequest twoCalls{.Calls = {{.ToolName = "bash", .Suggestions = {exact, wide}},
                                                    {.ToolName = "bash", .Suggestions = {exact, all}}}};
const std::vector<tools::Question> threeQuestions{{"One?"}, {"Two?"}, {"Three?"}};

// Index 1 picks `wide`; -1, 2 and a missing index remember nothing but still allow. With "session"
// the index is ignored, and unknown or empty words reject.
TEST(AgentChatConn, RemembersOnlyTheRuleThatThePersonChose) {
    const struct {
        std::string Word;
        std::optional<std::int64_t> Index;
        ApprovalDecision Decision;
        std::vector<assistant::Rule> Remembered;
    } cases[] = {
        {"always", 1, ApprovalDecision::Always, {wide}},
        {"always", -1, ApprovalDecision::Always},
        {"always", 2, ApprovalDecision::Always},
        {"always", {}, ApprovalDecision::Always},
        {"session", 0, ApprovalDecision::Session},
        {"maybe", 0, ApprovalDecision::Reject},
        {"", 0, ApprovalDecision::Reject},
    };
    line to;
    for (const auto& c : cases) {
        const auto approval = to.Reply("approval_request", {.Decision = c.Word, .Remember = c.Index},
                                       [&] { return to.Conn->PromptApproval(to.Ctx, twoCalls); });
        EXPECT_EQ(approval.Decision, c.Decision) << c.Word;
        EXPECT_EQ(approval.Remember, c.Remembered) << c.Word;
    }
    // The seven cases share one connection, so the last request has the seventh ID.
    EXPECT_THAT(to.Page.Seen.back().RequestID, AllOf(StartsWith("req-"), EndsWith("-7")));
    // A rule without content is labelled by its tool alone.
    EXPECT_EQ(json::Write(to.Page.Seen.back().Calls.at(1).Suggestions.at(1)),
              R"({"label":"bash","scope":"session"})");
}

TEST(AgentChatConn, GivesAnAnswerForEachQuestion) {
    line to;
    const auto ask = [&] { return to.Conn->AskUser(to.Ctx, threeQuestions); };
    EXPECT_EQ(json::Write(to.Reply("question", {.Selected = "a"}, ask)),
              R"([{"selected":["a"]},{"selected":[],"skipped":true},{"selected":[],"skipped":true}])");
    // Three questions get three answers: the fourth is dropped, and Selected is ignored because a
    // list was given.
    EXPECT_EQ(json::Write(to.Reply("question", {.Answers = {{{"a", "b"}}, {}, {}, {}}, .Selected = "c"}, ask)),
              R"([{"selected":["a","b"]},{"selected":[]},{"selected":[]}])");
    EXPECT_EQ(to.Page.Seen.back().Question->Question, "One?");
}

TEST(AgentChatConn, TakesAnyWordButRejectAsAPlansApproval) {
    line to;
    // An empty word has to count as a rejection. The feedback comes along either way.
    for (const auto& [word, approved] : {std::pair("approve", true), {"reject", false}, {"", false}}) {
        const auto decision = to.Reply("plan", {.Decision = word, .Feedback = "because"},
                                       [&] { return to.Conn->ApprovePlan(to.Ctx, "A plan"); });
        EXPECT_EQ(decision.Approved, approved) << word;
        EXPECT_EQ(decision.Words, "because");
    }
}

TEST(AgentChatConn, GivesUpWhenNobodyAnswers) {
    // The context has no deadline, so AskUser goes by the Question limit here, not by the one for
    // approvals.
    line to({.Approval = 1ms, .Question = 1ms});
    const auto approval = to.Conn->PromptApproval(to.Ctx, twoCalls).value();
    EXPECT_TRUE(approval.Unanswered);
    EXPECT_THAT(approval.Reason, StartsWith("Nobody answered"));
    EXPECT_THAT(to.Conn->AskUser(to.Ctx, threeQuestions).value(),
                AllOf(SizeIs(3), Each(Field(&tools::Answer::Skipped, true))));
    EXPECT_FALSE(to.Conn->ApprovePlan(to.Ctx, "A plan")->Approved);

    // A cancelled caller gets the error itself, not an approval marked Unanswered.
    base::Context cancelled;
    cancelled.Cancel();
    EXPECT_TRUE(to.Conn->PromptApproval(cancelled, twoCalls).error().Is(base::ErrCancelled));
}

TEST(AgentChatConn, LeavesAWindowThatStopsReading) {
    line to({.Write = 50ms, .BetweenPings = 1ms, .Ping = 1ms});
    to.Conn->KeepAlive();  // returns, since nobody reads; the connection stays
    EXPECT_FALSE(to.Conn->Life().Cancelled());

    const AgentChatServerMsg large{.Type = "plan", .Plan = std::string(1u << 20, 'x')};
    // The page never reads, so the buffers fill up with these messages of 1 MiB until one write
    // runs into its 50 ms limit.
    while (to.Conn->Send(large)) {
    }
    EXPECT_TRUE(to.Conn->Show({"a"}, "").error().Is(ErrWindowGone));
    // No chat ID was set, so awaitLook gives up at once, and the run gets an answer that it can go
    // on with.
    EXPECT_THAT(to.Conn->PromptApproval(to.Ctx, twoCalls)->Reason, HasSubstr("window is closed"));
    EXPECT_TRUE(to.Conn->AskUser(to.Ctx, threeQuestions)->front().Skipped);
}

}  // namespace
}  // namespace ui

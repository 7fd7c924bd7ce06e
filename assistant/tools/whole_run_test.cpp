// The real tools in a real session.
#include <fmt/format.h>

#include "assistant/run/test_agent.h"
#include "assistant/tools/registry.h"

namespace tools {
namespace {

using namespace testing;
using test::Call;

// Runs the default tools under a scripted model. A test first queues the model's answers in order,
// then Say() plays them, and the texts of the tool results are compared in the order of the calls.
class WholeRun : public test::AgentTest {
protected:
    WholeRun() {
        UsePolicy();
        Options.Tools = std::make_shared<assistant::Registry>(Default());
    }
    static sdk::ToolCall bash(std::string_view command) {
        return Call("bash", {{"command", json::Value(command)}});
    }

    // Joined with && so that a failing step stops the rest. The -c options name an author for this
    // commit alone, so it needs no git settings; -q keeps the result at "(no output)".
    static constexpr std::string_view makeRepository =
        "git init -q && echo 1 >f && git add f && git -c user.name=a -c user.email=a@a commit -qm a";
};

// The last of the four calls is answered with a text that ends in "Send it again." The missing
// file "ran" proves that git diff did not start the configured program meanwhile.
TEST_F(WholeRun, ARepositoryThatArrivesInTheSameAnswerStartsNothingUnasked) {
    Model->AnswerWithCalls({bash(makeRepository), bash("git status -s")});
    // f must differ from its commit: without a change git diff has nothing to show and would not
    // call the external program, so the check for "ran" would prove nothing.
    Model->AnswerWithCalls({bash("echo 2 >f; git config diff.external 'touch ran'"), bash("git diff")});
    Model->AnswerWith("Done.");
    EXPECT_THAT(test::Contents(Say(), "tool"),
                ElementsAre("(no output)", "(no output)", "(no output)", EndsWith("Send it again.")));
    EXPECT_FALSE(files::Exists(Workspace + "/ran"));
}

// The same relative path f is written inside the worktree and read after leaving it: status
// reports " M f" there, while the main checkout still holds "1\n".
TEST_F(WholeRun, InAWorktreeTheMainCheckoutStaysUntouched) {
    Model->AnswerWithCalls({bash(makeRepository), Call("enter_worktree", {{"branch", "big"}})});
    Model->AnswerWithCalls({Call("write", {{"path", "f"}, {"content", "2\n"}})});
    Model->AnswerWithCalls({bash("git status -s"), Call("exit_worktree")});
    Model->AnswerWithCalls({Call("read", {{"path", "f"}})});
    Model->AnswerWith("Done.");
    EXPECT_THAT(test::Contents(Say(), "tool"),
                ElementsAre(_, StartsWith("Created worktree"), StartsWith("Wrote f"), " M f\n",
                            StartsWith("Back in the main checkout"), "1\n"));
    EXPECT_THAT(Person->Asked, SizeIs(2));
}

TEST_F(WholeRun, MendingWhatATestFindsTakesOneQuestionForTheEditAndOneForTheTest) {
    ASSERT_TRUE(files::Write(Workspace + "/sum.sh", "echo 3\n"));
    ASSERT_TRUE(files::Write(Workspace + "/test.sh", "test \"$(sh sum.sh)\" = 4 && echo passed\n"));
    Person->Answer = [](auto&) {
        return assistant::Approval{.Decision = assistant::ApprovalDecision::Session};
    };
    for (const auto* wrong : {"3", "5"}) {
        // Puts a wrong number back, since the round before left a 4. The question count is
        // expected to be 2 after both rounds, so the second adds none although its edit differs.
        ASSERT_TRUE(files::Write(Workspace + "/sum.sh", fmt::format("echo {}\n", wrong)));
        Model->AnswerWithCalls({bash("ls && cat test.sh"), Call("read", {{"path", "sum.sh"}})});
        Model->AnswerWithCalls({bash("sh test.sh 2>&1 | tail -20")});
        Model->AnswerWithCalls({Call("edit", {{"path", "sum.sh"}, {"old_text", wrong}, {"new_text", "4"}})});
        Model->AnswerWithCalls({bash("sh test.sh || true")});
        Model->AnswerWith("Mended.");
        EXPECT_THAT(test::Contents(Say(), "tool").back(), HasSubstr("passed"));
        EXPECT_THAT(Person->Asked, SizeIs(2));
    }
}

}  // namespace
}  // namespace tools

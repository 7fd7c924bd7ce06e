#include "assistant/run/run_work.h"

#include "assistant/run/test_agent.h"

namespace assistant {
namespace {

using namespace testing;
using test::Call, test::ScriptedTool;

class Work : public test::AgentTest {
protected:
    Work() {
        Options.Work = work;
        AddTool("save", Risk::Write).Does = [&](auto&&, const ToolContext&, const Arguments& arguments) {
            return save(ScriptedTool::Text(arguments, "path"), arguments.contains("fails"));
        };
    }
    base::Result<ToolResult> save(const std::string& name, bool fails = false) {
        TRY(files::Write(Workspace + "/" + name, name));
        if (fails) return base::Error("somebody has just saved it");
        return ToolResult{};
    }
    bool made(const std::string& name) {
        const auto path = Workspace + "/" + name;
        return work->Made(path, files::Stat(path).value().Modified);
    }
    bool mayHaveChanged(const std::string& name) {
        const auto path = Workspace + "/" + name;
        return work->MayHaveChanged(path, files::Stat(path).value().Modified);
    }

    const std::shared_ptr<RunWork> work = std::make_shared<RunWork>();
};

TEST_F(Work, IsWhatFileToolsLeaveAlsoThoseOfSubAgents) {
    AddTool("task").Does = [&](base::Context& ctx, auto&&...) -> base::Result<ToolResult> {
        TRY(Session().Subagent(ctx, {.Prompt = "Do it.", .Definition = {.Model = "Inherit"}}));
        return ToolResult{};
    };
    auto& child = Model->When("Do it.");
    child.AnswerWithCall("save", {{"path", "of a sub-agent"}});
    child.AnswerWith("Done.");
    Model->AnswerWithCalls({Call("task"), Call("save", {{"path", "own"}}), Call("save", {{"path", "later"}}),
                            Call("save", {{"path", "refused"}, {"fails", true}})});
    Model->AnswerWith("Done.");
    Say();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // beyond the precision of a file's date
    ASSERT_TRUE(save("later"));
    EXPECT_TRUE(made("of a sub-agent") && made("own"));
    EXPECT_FALSE(made("later") || made("refused") || mayHaveChanged("refused"));
}

TEST_F(Work, OfAHookMayBeWhateverChangesMeanwhile) {
    AddHook("PostToolUse", "echo x > " + Workspace + "/laid-out");
    Model->AnswerWithCall("read");
    Model->AnswerWith("Done.");
    Say();
    EXPECT_TRUE(mayHaveChanged("laid-out"));
    EXPECT_FALSE(made("laid-out"));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ASSERT_TRUE(save("later"));
    EXPECT_FALSE(mayHaveChanged("later"));
}

TEST_F(Work, OfAMoveIsAllThatWasInTheFolder) {
    const auto began = base::Time::Now();
    ASSERT_TRUE(files::MakeFolders(Workspace + "/made") && files::MakeFolders(Workspace + "/moved"));
    ASSERT_TRUE(save("made/a") && save("moved/a"));
    work->Note({.Risk = Risk::Write, .Paths = {"made"}}, Workspace, began, true);
    work->Note({.Risk = Risk::Write, .Paths = {"old", "moved"}, .Change = Classification::Change::Moved},
               Workspace, began, true);
    EXPECT_FALSE(made("made/a"));
    EXPECT_TRUE(made("moved/a"));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ASSERT_TRUE(save("moved/later"));
    EXPECT_FALSE(made("moved/later"));
}

TEST_F(Work, OfAnUndoIsTakenOnce) {
    ASSERT_TRUE(files::MakeFolders(Workspace + "/back"));
    ASSERT_TRUE(save("a") && save("back/b"));
    NotePutBack({Workspace + "/a", Workspace + "/gone"});
    NotePutBack({Workspace + "/back"});
    const auto taken = TakePutBack();
    ASSERT_THAT(taken, SizeIs(2));
    const auto isBack = [&](const LeftFile& left, const std::string& name) {
        const auto path = files::Resolve(Workspace + "/" + name).value();
        return left.Is(path, files::Stat(path)->Modified);
    };
    EXPECT_TRUE(isBack(taken[0], "a") && isBack(taken[1], "back/b"));
    EXPECT_FALSE(isBack(taken[1], "a"));
    EXPECT_THAT(TakePutBack(), IsEmpty());
}

}  // namespace
}  // namespace assistant

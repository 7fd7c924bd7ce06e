// Turns with the real tools: everything but the model and the person.
#include "assistant/run/checkpoints.h"
#include "assistant/run/test_agent.h"
#include "assistant/tools/registry.h"

namespace tools {
namespace {

using namespace testing;
using test::Call, test::Contents;

class RealTools : public test::AgentTest {
protected:
    RealTools() {
        UsePolicy();
        Options.Checkpoints = assistant::NewCheckpointStore(Workspace);
        Options.Tools = std::make_shared<assistant::Registry>(Default());
    }
    static sdk::ToolCall bash(const char* command) { return Call("bash", {{"command", command}}); }
};

TEST_F(RealTools, AFileIsWrittenReadAndUndone) {
    Model->AnswerWithCalls({Call("write", {{"path", "notes.txt"}, {"content", "Cats purr.\n"}}),
                            Call("read", {{"path", "notes.txt"}}), bash("wc -w notes.txt")});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre(_, HasSubstr("Cats purr."), HasSubstr("2 notes.txt")));
    EXPECT_THAT(Person->Asked, SizeIs(1));
    EXPECT_THAT(Options.Checkpoints->Restore(Options.Checkpoints->List().at(0).ID, false)->Deleted,
                ElementsAre("notes.txt"));
}

TEST_F(RealTools, AChangeOfFolderDoesNotSlipAReadPastThePerson) {
    ASSERT_TRUE(files::WriteAtomic(Home.File("private/diary"), "Dear diary"));
    ASSERT_TRUE(files::WriteAtomic(Workspace + "/diary", "Nothing here"));
    Model->AnswerWithCalls({bash("touch x; cd ../private"), bash("cat diary")});
    Model->AnswerWithCalls({bash("cat diary")});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre(_, EndsWith("Send it again."), HasSubstr("Dear diary")));
    EXPECT_THAT(Person->Asked.at(1).Calls.at(0).Message, HasSubstr("reads outside the working directory"));
}

}  // namespace
}  // namespace tools

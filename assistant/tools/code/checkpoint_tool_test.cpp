#include "assistant/tools/code/checkpoint_tool.h"

#include <gmock/gmock.h>

#include "assistant/permissions/policy.h"
#include "assistant/run/checkpoints.h"
#include "assistant/run/run_work.h"
#include "assistant/tools/args/test_workspace.h"
#include "testing/full_disk.h"

namespace tools {
namespace {

class CheckpointTool : public testing::Test {
protected:
    std::string call(std::string_view arguments) { return folder.Call(*tool, arguments); }
    void change(std::string_view name, std::string_view text) {
        const assistant::Classification change{.Risk = assistant::Risk::Write, .Paths = {std::string(name)}};
        store->Record(change, folder.Path());
        folder.Write(name, text);
        store->NoteResult(change, folder.Path());
    }

    test::Workspace folder;
    const std::shared_ptr<assistant::CheckpointStore> store = assistant::NewCheckpointStore(folder.Path());
    const std::shared_ptr<assistant::Tool> tool = NewCheckpointTool(store);
};

TEST_F(CheckpointTool, ListsInTheTimeThatWasRecorded) {
    EXPECT_THAT(call("{}"), testing::StartsWith("No checkpoints yet: no file tool has changed anything"));
    folder.Write(
        ".kovowenlo/checkpoints/a/checkpoint.json",
        R"({"id": "a", "created": "2026-03-04T09:05:00+02:00", "prompt": "one\ntwo", "chatId": "other", "files": [{"path": "x"}]})");
    folder.Write(
        ".kovowenlo/checkpoints/b/checkpoint.json",
        R"({"id": "b", "created": "2025-11-14T23:00:00Z", "prompt": ")" + std::string(81, 'p') + "\"}");
    EXPECT_EQ(call(R"({"action": " "})"),
              "Checkpoints, newest first:\n- a (Mar 4 09:05, 1 file): one [another task's work, not yours]\n"
              "- b (Nov 14 23:00, nothing to restore: it worked by commands, or in another folder): " +
                  std::string(80, 'p') +
                  "...\nFiles that a command has changed without naming them are in no checkpoint. \"Undo "
                  "that\" means the "
                  "newest turn: where it has nothing to restore, tell the user, and restore no older one in "
                  "its place.");
    EXPECT_EQ(folder.Classify(*tool, R"({"action": "restore", "id": "a"})").Summary,
              "undo \"one\", which another task has done");
    EXPECT_EQ(folder.Classify(*tool, R"({"action": "restore", "id": "c"})").Summary, "restore checkpoint c");
    EXPECT_EQ(call(R"({"action": "undo"})"), R"(error: action must be "list" or "restore")");
    EXPECT_EQ(call(R"({"action": "restore"})"), "error: id parameter is required");
    EXPECT_EQ(call(R"({"action": "restore", "id": "c"})"), R"(error: no checkpoint "c")");
    EXPECT_EQ(folder.Call(*NewCheckpointTool(nullptr), "{}"),
              "error: checkpoints are unavailable in this session");
}

// A turn that has moved into a worktree would undo what an older one did in the main checkout.
TEST_F(CheckpointTool, IsForTheFolderWhoseFilesItKeeps) {
    folder.Write("a", "old");
    store->Begin("", "");
    change("a", "new");
    store->Finish();
    const test::Workspace worktree;
    for (const auto& arguments : {std::string("{}"), R"({"action": "restore", "force": true, "id": ")" +
                                                         store->List().at(0).ID + "\"}"})
        EXPECT_THAT(worktree.Call(*tool, arguments),
                    testing::StartsWith("error: the checkpoints are of " + folder.Path() + "; "));
}

// "Undo that" would else undo what was done before.
TEST_F(CheckpointTool, SaysWhenThereIsNoUndo) {
    folder.Write("a", "old");
    store->Begin("", "");
    change("a", "new");
    store->Finish();
    const auto warning = testing::StartsWith("No copies can be kept now (");
    {
        const test::FullDisk full;
        EXPECT_THAT(call("{}"), testing::AllOf(warning, testing::HasSubstr("\nCheckpoints, newest first:\n")));
    }
    EXPECT_THAT(call("{}"), testing::StartsWith("Checkpoints, newest first:"));
    ASSERT_TRUE(files::RemoveAll(folder.File(".kovowenlo/checkpoints")));
    folder.Write(".kovowenlo/checkpoints", "no folder");
    EXPECT_THAT(call("{}"), warning);
}

TEST_F(CheckpointTool, RestoresAndTellsWhatItLeft) {
    folder.Write("a", "old");
    store->Begin("", "");
    for (const auto* name : {"a", ".git/config"}) change(name, "agent");
    store->Finish();
    for (const auto* name : {"a", ".git/config"}) folder.Write(name, "person");
    const auto id = store->List().at(0).ID;
    const auto restore = [&](std::string force) {
        return R"({"action": " RESTORE", "id": " )" + id + R"(", "force": )" + force + "}";
    };

    const auto card = folder.Classify(*tool, restore("true"));
    EXPECT_EQ(card.Risk, assistant::Risk::Destructive);
    EXPECT_THAT(card.Warning, testing::StartsWith("FORCED: "));
    const assistant::Policy policy(assistant::Mode::BypassPermissions, folder.Path());
    EXPECT_EQ(policy.Check("checkpoint", card).Reason.Detail, folder.File(".git"));

    EXPECT_EQ(
        call(restore(R"("perhaps")")),
        "Restored checkpoint " + id +
            ".\nLeft alone, because somebody else or a command has changed them since that checkpoint: a, "
            ".git/config. Tell the user; only force this if they ask.\nNothing was changed.");
    EXPECT_THAT(
        call(restore("true")),
        testing::StartsWith("Restored checkpoint " + id +
                            ".\nReverted: a\nRemoved (created during that turn): .git/config\nCopies of "));
    EXPECT_EQ(folder.Read("a"), "old");
}

TEST_F(CheckpointTool, SaysThatCommandsMayHaveChangedMore) {
    folder.Write("a", "old");
    store->Begin("", "");
    change("a", "new");
    const assistant::Classification format{
        .Risk = assistant::Risk::Write, .Scope = "npm run format", .PathsOnlyTighten = true};
    store->Record(format, folder.Path());
    folder.Write("b", "laid out");
    store->NoteResult(format, folder.Path());
    store->Finish();
    EXPECT_THAT(
        call(R"({"action": "restore", "id": ")" + store->List().at(0).ID + "\"}"),
        testing::EndsWith("\nReverted: a\nCommands of that turn may have changed other files too, and those "
                          "are not undone: look, and tell the user."));
}

// One that files scans away would else do so again.
TEST_F(CheckpointTool, TellsAutomationsWhatIsBackInItsPlace) {
    folder.Write("scan", "a");
    const assistant::Classification moving{.Risk = assistant::Risk::Write,
                                           .Paths = {"scan", "filed"},
                                           .Change = assistant::Classification::Change::Moved};
    store->Begin("", "");
    store->Record(moving, folder.Path());
    ASSERT_TRUE(files::Rename(folder.File("scan"), folder.File("filed")));
    store->NoteResult(moving, folder.Path());
    store->Finish();
    call(R"({"action": "restore", "id": ")" + store->List().at(0).ID + "\"}");
    EXPECT_THAT(assistant::TakePutBack(),
                testing::Contains(
                    testing::Field(&assistant::LeftFile::Path, files::Resolve(folder.File("scan")).value())));
}

}  // namespace
}  // namespace tools

// Turns with the real tools: everything but the model and the person.
#include "assistant/run/checkpoints.h"
#include "assistant/run/seen_files.h"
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

// A person writes into the file on which the agent works, and it once lost that to the next whole-file write.
TEST_F(RealTools, WhatThePersonHasChangedIsReadBeforeItIsReplaced) {
    const auto notes = Workspace + "/notes.txt";
    const auto write = [](const char* content) {
        return Call("write", {{"path", "notes.txt"}, {"content", content}});
    };
    const auto edit = Call("edit", {{"path", "notes.txt"}, {"old_text", "first"}, {"new_text", "second"}});
    const auto read = Call("read", {{"path", "notes.txt"}});
    const auto refused = HasSubstr("notes.txt has changed since you last saw it");
    const auto by = [&](const char* words) { ASSERT_TRUE(files::WriteAtomic(notes, words)); };

    Model->AnswerWithCalls({write("first\n")});
    Model->AnswerWith("Done.");
    Say();
    by("first\nand the person's\n");
    // An edit shows only its own lines. A read in the same answer comes too late for what was written with it.
    Model->AnswerWithCalls({edit});
    Model->AnswerWithCalls({read, write("mine"), Call("delete", {{"path", "notes.txt"}})});
    Model->AnswerWithCalls({write("both\n")});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre(HasSubstr("Updated"), HasSubstr("and the person's"),
                                                     refused, refused, HasSubstr("Wrote")));
    EXPECT_THAT(Person->Asked, SizeIs(3));  // not about those that were refused

    // While the card waits.
    Person->Answer = [&](base::Context&) {
        by("both, and more\n");
        return assistant::Approval{.Decision = assistant::ApprovalDecision::Once};
    };
    Model->AnswerWithCalls({write("mine")});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre(refused));
    EXPECT_EQ(files::Read(notes).value(), "both, and more\n");
}

// An edit names cells, and the person's new row once stood in them.
TEST_F(RealTools, ARowThatThePersonHasAddedIsSeenBeforeCellsAreChanged) {
    const auto book = [](const char* action, json::Object cells) {
        json::Object sheet{{"name", "Costs"}};
        sheet.insert(cells.begin(), cells.end());
        return Call("spreadsheet",
                    {{"action", action}, {"path", "costs.xlsx"}, {"sheets", json::Array{std::move(sheet)}}});
    };
    const auto set = [&](const char* cell, const char* value) {
        return book("edit", {{"cells", json::Object{{cell, value}}}});
    };
    Model->AnswerWithCalls({book("write", {{"rows", json::Array{json::Array{"Rent", 900}}}})});
    Model->AnswerWithCalls({set("A2", "Food"), set("B2", "300")});
    Model->AnswerWithCalls({set("A3", "Total")});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre(HasSubstr("Wrote"), HasSubstr("Changed"),
                                                     HasSubstr("Changed"), HasSubstr("Changed")));

    // As an office program saves it: another file under the same name.
    const auto file = Workspace + "/costs.xlsx";
    ASSERT_TRUE(files::WriteAtomic(file, files::Read(file).value() + std::string(1, '\0')));
    Model->AnswerWithCalls({set("A3", "Phone"), set("A4", "Total")});
    Model->AnswerWithCalls({Call("spreadsheet", {{"action", "read"}, {"path", "costs.xlsx"}})});
    Model->AnswerWithCalls({set("A4", "Phone")});
    Model->AnswerWith("Done.");
    const auto refused = HasSubstr("costs.xlsx has changed since you last saw it");
    EXPECT_THAT(Contents(Say(), "tool"),
                ElementsAre(refused, refused, HasSubstr("Total"), HasSubstr("Changed")));
}

// "Read it again first" would be said for ever.
TEST_F(RealTools, WhatNoToolCanShowNeedsNoReading) {
    using namespace std::string_view_literals;
    ASSERT_TRUE(files::WriteAtomic(Workspace + "/template.docx", "PK\x03\x04\0"sv));
    Model->AnswerWithCalls({Call("copy", {{"from", "template.docx"}, {"to", "letter.docx"}})});
    Model->AnswerWith("Done.");
    Say();
    ASSERT_TRUE(files::WriteAtomic(Workspace + "/letter.docx", "PK\x03\x04\0the person's"sv));
    Model->AnswerWithCalls({Call("delete", {{"path", "letter.docx"}})});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre("Deleted letter.docx."));
}

TEST_F(RealTools, AFileIsNotLostToItsNewSpelling) {
    ASSERT_TRUE(files::WriteAtomic(Workspace + "/button.tsx", "old"));
    const auto write = [](const char* path) { return Call("write", {{"path", path}, {"content", "new"}}); };
    const auto remove = [](const char* path) { return Call("delete", {{"path", path}}); };
    Model->AnswerWithCalls({write("Button.tsx"), remove("button.tsx"), write("Other.tsx"), remove("other.tsx"),
                            write("try.sh"), remove("try.sh")});
    Model->AnswerWith("Done.");
    const auto kept = HasSubstr("was not deleted");
    EXPECT_THAT(Contents(Say(), "tool"),
                ElementsAre(AllOf(HasSubstr("Wrote button.tsx"), HasSubstr("use move")), kept,
                            Not(HasSubstr("use move")), kept, HasSubstr("Wrote"), "Deleted try.sh."));
    EXPECT_EQ(files::Read(Workspace + "/button.tsx").value(), "new");
}

// By a command that names no file, and by a hook.
TEST_F(RealTools, WhatFormattersMadeOfAnEditIsUndoneWithIt) {
    for (const bool byHook : {false, true}) {
        ASSERT_TRUE(files::WriteAtomic(Workspace + "/app.py", "old"));
        if (byHook)
            AddHook(assistant::hook_event::PostToolUse, "echo '# formatted' >> " + Workspace + "/app.py");
        EndSession();
        Model->AnswerWithCalls({Call("edit", {{"path", "app.py"}, {"old_text", "old"}, {"new_text", "new"}})});
        if (!byHook) Model->AnswerWithCalls({bash("for file in *.py; do echo '# formatted' >> $file; done")});
        Model->AnswerWith("Done.");
        Say();
        EXPECT_THAT(files::Read(Workspace + "/app.py").value(), HasSubstr("new# formatted"));
        EXPECT_THAT(Options.Checkpoints->Restore(Options.Checkpoints->List().at(0).ID, false)->Restored,
                    ElementsAre("app.py"));
        EXPECT_EQ(files::Read(Workspace + "/app.py").value(), "old");
    }
}

// The next day, after an update.
TEST_F(RealTools, WhatThePersonHasChangedOvernightIsReadFirstToo) {
    const auto write = [](const char* path) { return Call("write", {{"path", path}, {"content", "mine"}}); };
    const auto start = [&] {
        EndSession();
        Options.Checkpoints = assistant::NewCheckpointStore(Workspace, "chat");
        Options.Seen = std::make_shared<assistant::SeenFiles>();
        Options.Seen->Recall(*Options.Checkpoints);
    };
    start();
    Model->AnswerWithCalls({write("plan"), write("other")});
    Model->AnswerWith("Done.");
    Say();
    ASSERT_TRUE(files::WriteAtomic(Workspace + "/plan", "the person's"));
    start();
    Model->AnswerWithCalls({write("plan"), write("other")});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre(HasSubstr("has changed since"), HasSubstr("Wrote")));
}

TEST_F(RealTools, AFileThatAppearsWhileTheCardWaitsIsNotReplaced) {
    Person->Answer = [&](base::Context&) {
        EXPECT_TRUE(files::WriteAtomic(Workspace + "/plan.md", "the person's"));
        return assistant::Approval{.Decision = assistant::ApprovalDecision::Once};
    };
    Model->AnswerWithCalls({Call("write", {{"path", "plan.md"}, {"content", "the agent's"}}),
                            Call("write", {{"path", "own.md"}, {"content", "1"}}),
                            Call("write", {{"path", "own.md"}, {"content", "2"}})});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"),
                ElementsAre(HasSubstr("it would now replace plan.md"), HasSubstr("Wrote"), HasSubstr("Wrote")));
    EXPECT_EQ(files::Read(Workspace + "/plan.md").value(), "the person's");
}

TEST_F(RealTools, AFolderThatWasRenamedIsNotMadeAgain) {
    Person->Answer = [&](base::Context&) {
        EXPECT_TRUE(files::Rename(Workspace, Home.File("renamed")));
        return assistant::Approval{.Decision = assistant::ApprovalDecision::Once};
    };
    Model->AnswerWithCalls({Call("write", {{"path", "a"}, {"content", "b"}})});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre(StartsWith("Error: ")));
    EXPECT_FALSE(files::Exists(Workspace));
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

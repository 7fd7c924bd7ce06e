/*
 * Calls the three tools with JSON arguments, as a model would, and checks their exact answers,
 * then reads the list directly where the answers don't show enough. One test follows three tasks
 * from creation to startable; the other checks that refused updates leave no trace.
 */
#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/team/team.h"

namespace tools {
namespace {

using testing::EndsWith;

class SharedTasks : public testing::Test {
protected:
    // A new tool is made for each call, so whatever carries over from one call to the next must be
    // in the list.
    std::string add(std::string_view arguments) { return at.Call(*NewTaskAddTool(list), arguments); }
    std::string update(std::string_view arguments) { return at.Call(*NewTaskUpdateTool(list), arguments); }
    std::string get(const char* id) { return at.Call(*NewTaskGetTool(list), json::Object{{"id", id}}); }

    test::Workspace at;
    const std::shared_ptr<SharedTaskList> list = std::make_shared<SharedTaskList>();
};

TEST_F(SharedTasks, StartInTheirOrder) {
    // The refused call uses up no number: the next task is still t1. A bare string is taken as a
    // list of one.
    EXPECT_EQ(add(R"({"subject":"A","blocked_by":"t1"})"), "error: no task \"t1\" to depend on");
    EXPECT_EQ(add(R"({"subject":" A ","status":"completed"})"), "Added t1: A");
    add(R"({"subject":"B"})");
    EXPECT_EQ(
        add(R"({"subject":"C","description":"All of it.","assignee":"ann","blocked_by":["t2","t1"," t2 "]})"),
        "Added t3: C (blocked by t1, t2)");
    EXPECT_EQ(get("t1"), "t1: A\nStatus: pending\nBlocks: t3\n\nStartable now: nothing is blocking it.");
    // Cancelling t2 settles it as a blocker, which is why t3 later waits for t1 alone.
    EXPECT_EQ(update(R"({"id":"t2","status":" cancelled "})"), "t2 is now cancelled.");
    update(R"({"id":" t1 ","status":"in_progress","assignee":"bob","subject":" "})");
    EXPECT_EQ(get("t1"), "t1: A\nStatus: in_progress\nOwner: bob\nBlocks: t3");
    EXPECT_EQ(get("t3"),
              "t3: C\nStatus: pending\nOwner: ann\n\nAll of it.\n\nBlocked by: t1, t2\n\n"
              "NOT startable yet: t1 must finish first.");
    EXPECT_EQ(update(R"({"id":"t1","status":"completed"})"), "t1 is now completed. Now startable: t3 (C).");

    // Without blocked_by the two blockers stay; the null further down removes them.
    update(R"({"id":"t3","subject":"D"})");
    EXPECT_EQ(list->Tasks()[2].BlockedBy.size(), 2u);
    update(R"({"id":"t3","blocked_by":null})");
    EXPECT_TRUE(list->Tasks()[2].BlockedBy.empty());
    EXPECT_EQ(get(" t9 "), "error: no task \"t9\"");
}

TEST_F(SharedTasks, ARefusedUpdateChangesNothing) {
    add(R"({"subject":"A"})");
    add(R"({"subject":"B","blocked_by":"t1"})");
    add(R"({"subject":"C","blocked_by":"t2"})");
    const auto before = json::Write(list->Tasks());
    // The third case closes a loop: t3 waits for t2, which waits for t1. The last shows that a
    // status must match in case.
    const std::pair<const char*, const char*> cases[] = {
        {R"("blocked_by":["t9"])", "no task \"t9\" to depend on"},
        {R"("blocked_by":[" t1"])", "a task cannot block itself"},
        {R"("status":"completed","blocked_by":["t3"])", "that dependency would create a cycle"},
        {R"("status":"Completed")", "status must be pending, in_progress, completed or cancelled"},
    };
    // Each call also carries a good subject and assignee, which would show in the list if a
    // refused change were stored in part.
    for (const auto& [more, want] : cases)
        EXPECT_THAT(update(std::string(R"({"id":"t1","subject":"New","assignee":"ann",)") + more + "}"),
                    EndsWith(want));
    EXPECT_EQ(json::Write(list->Tasks()), before);
}

}  // namespace
}  // namespace tools

#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/plan/plan.h"
#include "base/text.h"

namespace tools {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Steps in short: "+A >B .C D" is A completed, B in progress, C pending, and D without a status.
std::vector<TodoItem> steps(std::string_view list) {
    std::vector<TodoItem> all;
    for (auto word : text::Words(list)) {
        const std::string status = word[0] == '+'   ? "completed"
                                   : word[0] == '>' ? "in_progress"
                                   : word[0] == '.' ? "pending"
                                                    : "";
        all.push_back({.Content = std::string(word.substr(!status.empty())), .Status = status});
    }
    return all;
}

TEST(TodoList, ChangesFromEveryState) {
    using enum PlanAction;
    const struct {
        std::string_view Before, Shelved;
        PlanAction Action;
        std::string_view Given, After, Ended;
        int Begun;
        bool Reopened = false;
    } cases[] = {
        {"", "", Add, "A >a B", ">A .B", "", 1},
        {"", "", Replace, "A", ".A", "", 1},
        {"", "", Close, "", "", "", 0},
        {"+A >B", "", Add, "+b C", "+A +B .C", "", 0},
        {"+A >B", "", Update, "a +b", "+A +B", "", 0},
        {"+A >B", "", New, "C C", ".C .C", "+A .B", 1},
        {"+A >B", "", Replace, "C", ".C", "", 0},
        {"+A >B", "", Replace, "", "", "+A .B", 0},
        {"+A >B", "", Close, "", "", "+A .B", 0},
        {".A >B .C", "", Advance, "", ".A +B >C", "", 0},
        {".A >B", "", Advance, "", ">A +B", "", 0},
        {".A .B", "", Advance, "", ">A .B", "", 0},
        {">A >B .C", "", Advance, "", "+A >B .C", "", 0},
        {"+A +B", "", Replace, "A C", ".A .C", "", 0},
        {"+A +B", "", Replace, "C D", ".C .D", "+A +B", 1},
        {"", "+A", Add, "B", "+A .B", "", 0, true},
        {"", "+A +B", Replace, "a C", ".a .C", "", 0, true},
        {"", "+A", Replace, "C", ".C", "", 1},
        {"", "+A", New, "A", ".A", "", 1},
        {"", "+A", Close, "", "", "", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        TodoList list;
        list.Replace(steps(c.Before));
        if (!c.Shelved.empty()) list.Shelve(steps(c.Shelved));
        const auto result = list.Apply(c.Action, steps(c.Given));
        ASSERT_TRUE(result) << result.error().Text();
        EXPECT_EQ(json::Write(result->Items), json::Write(steps(c.After)));
        EXPECT_EQ(json::Write(result->Ended), json::Write(steps(c.Ended)));
        EXPECT_EQ(result->Reopened, c.Reopened);
        EXPECT_EQ(result->Changed, !c.After.empty() || !c.Ended.empty());
        EXPECT_EQ(list.Generation(), c.Begun);
        EXPECT_TRUE(list.Shelved().empty());
    }
}

TEST(TodoList, ShelvesOnlyAFinishedList) {
    TodoList list;
    list.Replace(steps("+A >B"));
    EXPECT_TRUE(list.ShelveFinished().empty());
    ASSERT_TRUE(list.Apply(PlanAction::Advance, {}));
    EXPECT_EQ(list.ShelveFinished(), steps("+A +B"));
    EXPECT_TRUE(list.Items().empty());
    EXPECT_EQ(list.Shelved(), steps("+A +B"));
}

class TodoWrite : public testing::Test {
protected:
    std::string call(std::string_view arguments) { return at.Call(*tool, arguments); }
    std::string call(const std::string& action, std::string_view given) {
        return call(R"({"action":")" + action + R"(","todos":)" + json::Write(steps(given)) + "}");
    }
    PlanListener noting(std::string what) {
        return [this, what](const auto& items) {
            told.push_back(what + " " + std::to_string(items.size()) + " of " +
                           std::to_string(list->Items().size()));
        };
    }

    test::Workspace at;
    std::vector<std::string> told;
    const std::shared_ptr<TodoList> list = std::make_shared<TodoList>();
    const std::shared_ptr<assistant::Tool> tool = NewTodoWriteTool(list, noting("change"), noting("archive"));
};

TEST_F(TodoWrite, TellsWhereThePlanStands) {
    EXPECT_EQ(call(R"({"action":" Close "})"), "There is no current plan to close; nothing is pinned.");
    EXPECT_EQ(call(R"({"todos":[]})"), "Plan cleared; there was nothing to close.");
    EXPECT_EQ(call(R"({"todos":[{"content":" A ","status":"in_progress"},{"content":"B","status":null}]})"),
              "Plan updated: 2 task(s), 0 completed.");
    EXPECT_EQ(call(R"({"advance":" TRUE "})"), "Plan advanced: 1 of 2 completed; now on step 2: B.");
    EXPECT_EQ(call(R"({"advance":true})"), "Plan finished: all 2 task(s) completed.");
    list->ShelveFinished();
    EXPECT_EQ(
        call("add", ">C >D"),
        "Steps added: the plan now has 4 task(s), 2 completed. Your finished plan is back on the user's screen "
        "with it. 2 tasks are in_progress; keep exactly one in progress so the user can see what you are "
        "doing now.");
    EXPECT_EQ(call(R"({"action":"update","todos":[{"content":"d","status":"pending","activeForm":"Doing"}]})"),
              "Plan updated: 2 of 4 completed.");
    EXPECT_EQ(list->Items()[3], (TodoItem{"D", "Doing", "pending"}));
    EXPECT_EQ(call("close", ""),
              "Plan closed: 2 of 4 step(s) done. It is kept in the transcript, and nothing is pinned now.");
}

TEST_F(TodoWrite, ArchivesTheOldListBeforeItShowsTheNew) {
    list->Replace(steps("+A >B"));
    EXPECT_EQ(call(R"({"scope":"new_task","action":"replace","todos":[{"content":"C"}]})"),
              "New plan: 1 task(s), 0 completed. The previous plan (1 of 2 done) is closed and kept in the "
              "transcript. Nothing is in_progress; mark the task you are starting.");
    EXPECT_EQ(call("replace", ""),
              "Plan cleared: the previous plan (0 of 1 done) is closed and kept in the transcript.");
    call("close", "");
    EXPECT_THAT(told, ElementsAre("archive 2 of 1", "change 1 of 1", "archive 1 of 0", "change 0 of 0"));
}

TEST_F(TodoWrite, AWrongCallChangesNothingAndSaysWhatToSend) {
    EXPECT_THAT(call("advance", ""), HasSubstr("there is no plan to advance: start one"));
    list->Shelve(steps("+A"));
    EXPECT_THAT(call("update", "A"), HasSubstr("has moved on from it, so there is nothing to update"));
    list->Replace(steps("+A +B"));
    const std::pair<const char*, const char*> cases[] = {
        {"{}", "say what to do with action"},
        {R"({"scope":[]})", R"(scope must be "continuation" or "new_task")"},
        {R"({"scope":"Old"})", R"(scope is "Old"; want "continuation" or "new_task")"},
        {R"({"action":[]})", "action must be one of new, add, update, advance, close, replace"},
        {R"({"action":"Drop"})", R"(action is "Drop"; want one of new, add,)"},
        {R"({"action":"add","advance":true})", R"(but action is "add"; send one of them)"},
        {R"({"scope":"new_task","advance":true})", "a new task needs its own list"},
        {R"({"scope":"new_task","action":"add"})", R"(but action is "add"; send action alone)"},
        {R"({"todos":"A"})", "todos must be an array of objects"},
        {R"({"todos":[{"content":"A"},"B"]})", "todos[1] must be an object"},
        {R"({"todos":[{"content":" "}]})", "todos[0].content is required"},
        {R"({"todos":[{"content":"A","status":"Completed"}]})", R"(todos[0].status is "Completed"; want)"},
        {R"({"advance":true,"todos":[{"content":"A"}]})", "send either todos or advance, not both"},
        {R"({"advance":true})", "every step is already completed"},
        {R"({"action":"new"})", "action new needs the new list's steps"},
        {R"({"action":"add"})", "action add needs the steps"},
        {R"({"action":"update"})", "action update needs the steps"},
        {R"({"action":"close","todos":[{"content":"A"}]})", "action close takes no todos"},
        {R"({"action":"update","todos":[{"content":"A","status":"pending"},{"content":"X"}]})",
         R"("X" is not a step of the current plan (1. A, 2. B))"},
    };
    for (const auto& [arguments, want] : cases) EXPECT_THAT(call(arguments), HasSubstr(want)) << arguments;
    EXPECT_EQ(list->Items(), steps("+A +B"));
    EXPECT_TRUE(told.empty());
}

}  // namespace
}  // namespace tools

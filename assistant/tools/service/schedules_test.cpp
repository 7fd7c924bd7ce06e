/*
 * Checks the texts that the schedule tools give the model and the person, against a store held in
 * memory. A test fills Next or Entries, calls a tool with JSON as the model would write it, and
 * compares the answer; Asked then shows what the tool passed on. Each call builds its tool anew,
 * so whatever lasts from one call to the next lies in the store.
 */
#include "assistant/tools/service/schedules.h"

#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"

namespace tools {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Create answers with Next and takes over just trigger, context and schedule from the request. It
// adds nothing to Entries, so what is set up here does not turn up in List.
struct keptAutomations : CronStore {
    base::Result<CronEntry> Create(const CronRequest& request) override {
        // Refused before Asked is written, so Asked still holds the last request that was
        // accepted.
        if (request.Schedule == "never") return base::Error("that is no schedule");
        Asked = request;
        auto entry = Next;
        entry.Trigger = request.Trigger;
        entry.Context = request.Context;
        entry.Schedule = request.Schedule;
        return entry;
    }
    std::string Mode() const override { return Next.Mode; }
    base::Result<> Delete(const std::string& id) override {
        // erase_if returns how many it removed. Zero falls through to the error, so a second
        // Delete of the same ID fails.
        if (std::erase_if(Entries, [&](const auto& entry) { return entry.ID == id; })) return {};
        return base::Error("no automation " + id);
    }
    std::vector<CronEntry> List() const override { return Entries; }

    CronRequest Asked;
    CronEntry Next{.ID = "c1"};
    std::vector<CronEntry> Entries;
};

class Schedules : public testing::Test {
protected:
    std::string create(std::string_view arguments) { return at.Call(*NewCronCreateTool(store), arguments); }

    test::Workspace at;
    const std::shared_ptr<keptAutomations> store = std::make_shared<keptAutomations>();
    const base::Time friday = base::Time::Parse("2026-08-07T09:00:00Z").value();
};

TEST_F(Schedules, ConfirmsWhatWasSetUp) {
    // The answer names local time, so the moment is shifted until the clock here shows 9:00 in
    // whatever zone the test runs. Two hours ahead of UTC, friday reads 11:00 locally; parsed back
    // as if it were UTC, that gives a difference of -2 h, and NextRun becomes 07:00 UTC, which is
    // 09:00 here.
    store->Next.NextRun =
        friday + (friday - base::Time::Parse(friday.Local().Format("%FT%TZ")).value());  // 9:00 here
    EXPECT_THAT(
        create(R"({"prompt":" Sum up. ","schedule":" @daily 09:00 ","name":" Inbox "})"),
        StartsWith("Scheduled task c1: @daily 09:00; first run Fri 7 Aug 2026 at 09:00 (local time). Each "
                   "run lands in this chat. It has no browser"));
    // The prompt goes to the store with its blanks, while the name is trimmed.
    EXPECT_EQ(store->Asked.Prompt + "|" + store->Asked.Name, " Sum up. |Inbox");

    store->Next = {.ID = "c2",
                   .Summary = "when told",
                   .Mode = "acceptEdits",
                   .WebhookURL = "URL",
                   .WebhookCurl = "curl",
                   .Watch = "/in"};
    EXPECT_THAT(
        create(R"({"prompt":"p","trigger":"WEBHOOK","schedule":"+1m","context":"Fresh"})"),
        AllOf(StartsWith("Set up automation c2: it runs when told. URL (this computer only): URL. Example "
                         "call: curl . The secret"),
              HasSubstr("named after it. Access: it edits files in its folder without asking;")));
    // The "+1m" was given along with a webhook trigger, so it is dropped before the store sees it.
    EXPECT_EQ(store->Asked.Schedule, "");
    store->Next.Mode = "plan";
    EXPECT_THAT(
        create(R"({"prompt":"p","trigger":"folder"})"),
        AllOf(HasSubstr("it runs when told (/in). Files already there"), HasSubstr("Access: read only")));
    // Watch is still "/in" from above, yet the answer leaves it out: the trigger decides whether
    // the folder is named.
    store->Next.Mode = "bypassPermissions";
    EXPECT_THAT(create(R"({"prompt":"p","trigger":"manual"})"),
                HasSubstr("it runs when told. Each run lands in this chat. Access: full access"));
}

TEST_F(Schedules, RefusesWhatMakesNoAutomation) {
    // Without a trigger the request counts as "schedule", which is why a schedule is asked for.
    EXPECT_EQ(create(R"({"prompt":"p"})"), "error: schedule parameter is required for the schedule trigger");
    EXPECT_EQ(create(R"({"prompt":"p","trigger":"mail"})"),
              "error: trigger must be one of schedule, webhook, folder, manual");
    // The schedule is missing here too, but the context is checked first.
    EXPECT_EQ(create(R"({"prompt":"p","context":"new"})"), "error: context must be continue or fresh");
    EXPECT_EQ(create(R"({"prompt":"p","schedule":"never"})"), "error: that is no schedule");
    // The store is looked for before the arguments: "{}" has neither prompt nor id, and still the
    // answer is that scheduling is not available.
    for (const auto& tool : {NewCronCreateTool(nullptr), NewCronListTool(nullptr), NewCronDeleteTool(nullptr)})
        EXPECT_EQ(at.Call(*tool, "{}"), "error: scheduling is not available in this session");
}

TEST_F(Schedules, ThePersonApprovesTheTriggerThatIsReallyUsed) {
    // The trigger is trimmed and lowered for the approval as well, so the person reads of the
    // webhook and not of the unused "+1m".
    EXPECT_EQ(at.Classify(*NewCronCreateTool(store), R"({"trigger":" WEBHOOK","schedule":"+1m"})").Summary,
              "schedule an agent run (when its webhook URL is called)");
    store->Next.Mode = "plan";
    EXPECT_THAT(at.Classify(*NewCronCreateTool(store), "{}").Warning,
                HasSubstr("folder and model; read only:"));
    EXPECT_EQ(at.Classify(*NewCronDeleteTool(store), R"({"id":"c1"})").Risk, assistant::Risk::Destructive);
}

TEST_F(Schedules, ListsAndCancels) {
    EXPECT_EQ(at.Call(*NewCronListTool(store), "{}"), "No scheduled runs.");
    // One entry for each form of a line: "a" has a line break that must be escaped to keep it on
    // one line, "b" a summary equal to its schedule, which is not repeated, "c" a next run that
    // its pause hides, and "d" is both paused and done, where done wins.
    store->Entries = {
        {.ID = "a",
         .Name = "N",
         .Prompt = "x\ny",
         .Schedule = "+1m",
         .Summary = "soon",
         .NextRun = friday,
         .WebhookURL = "U"},
        {.ID = "b", .Prompt = "p", .Schedule = "s", .Summary = "s"},
        {.ID = "c",
         .Prompt = "p",
         .Schedule = "s",
         .NextRun = friday,
         .LastRun = friday,
         .LastNote = "fine",
         .Paused = true},
        {.ID = "d", .Prompt = "p", .Schedule = "s", .Paused = true, .Done = true},
    };
    EXPECT_EQ(at.Call(*NewCronListTool(store), "{}"),
              "a — \"N\": \"x\\ny\" (soon, +1m), next Fri, 07 Aug 2026 09:00:00 GMT, URL U\n"
              "b — \"p\" (s)\n"
              "c — \"p\" (s), paused by the user; last run Fri, 07 Aug 2026 09:00:00 GMT: fine\n"
              "d — \"p\" (s), done: it ran once and will not run again");
    // The id is trimmed before the lookup. The same id fails afterwards because this call took the
    // entry out.
    EXPECT_EQ(at.Call(*NewCronDeleteTool(store), R"({"id":" a "})"), "Cancelled scheduled task a.");
    EXPECT_EQ(at.Call(*NewCronDeleteTool(store), R"({"id":"a"})"), "error: no automation a");
}

}  // namespace
}  // namespace tools

/*
 * Checks the fallback for a missing task folder against real folders in a temporary home, and the
 * folding of events into a chat's usage through a real store.
 */
#include "desktop/ui/runs/chat_state.h"

#include <gtest/gtest.h>

#include "assistant/event.h"
#include "base/files/files.h"
#include "testing/home.h"

namespace ui {
namespace {

namespace event = assistant::event;

// The Desktop made here is what the default workspace resolves to, so it is expected wherever
// climbing up finds nothing narrow enough.
TEST(TaskFolder, FallsBackUpwardsButNeverToTheWholeHome) {
    const test::TemporaryHome home;
    const auto project = home.File("project"), desktop = home.File("Desktop");
    ASSERT_TRUE(files::MakeFolders(project) && files::MakeFolders(desktop));
    // "project/gone/too" climbs two levels to the project. "gone/too" right under the home would
    // reach the home itself, "/usr/gone" only "/usr", and the relative "gone" has no usable
    // parent, so all three end at the desktop.
    const struct {
        std::string Saved, Folder;
        bool Missing;
    } cases[] = {
        {" ", "", false},
        {project + "/", project + "/", false},
        {project + "/gone/too", project, true},
        {home.File("gone/too"), desktop, true},
        {"/usr/gone", desktop, true},
        {"gone", desktop, true},
    };
    for (const auto& c : cases) {
        const auto resolved = ResolveTaskFolder(c.Saved);
        EXPECT_EQ(resolved.Folder, c.Folder) << c.Saved;
        // Missing repeats the saved text itself, not the cleaned path.
        EXPECT_EQ(resolved.Missing, c.Missing ? c.Saved : "");
    }
}

TEST(ChatUsage, CountsSubAgentsInTheSumsAlone) {
    const test::TemporaryHome home;
    store::Store store;
    ASSERT_TRUE(store.EnsureChat("chat"));
    const auto record = [&](const assistant::Event& told) { return RecordChatUsage(store, "chat", told); };
    record({.Type = event::RunUsage, .Tokens = 10, .Rounds = 2, .DurationMS = 500});
    record({.Type = event::RunUsage, .Tokens = 5, .AgentType = "explore", .Rounds = 1, .DurationMS = 100});
    record({.Type = event::ContextUsage, .Tokens = 70, .ContextWindow = 100});
    // Has no window, so it must not replace the reading of 70 before it.
    record({.Type = event::ContextUsage, .Tokens = 1});
    // Tells of a sub-agent by its task id alone, as the next one does by its agent type alone.
    EXPECT_FALSE(record({.Type = event::ContextUsage, .TaskID = "a1", .ContextWindow = 9}));
    EXPECT_FALSE(record({.Type = event::Compacted, .AgentType = "explore"}));
    EXPECT_FALSE(record({.Type = event::MessageDelta}));

    const auto usage = SavedChatUsage(store, "chat").value();
    // Rounds are 2 + 1 and tokens 10 + 5, but there is one run, and its 500 ms leave out the
    // sub-agent's 100.
    EXPECT_EQ(std::tuple(usage.Runs, usage.Rounds, usage.OutputTokens, usage.DurationMs),
              std::tuple(1, 3, 15, 500));
    EXPECT_EQ(usage.LastRun->OutputTokens, 10);
    EXPECT_EQ(usage.ContextUsed, 70);
}

}  // namespace
}  // namespace ui

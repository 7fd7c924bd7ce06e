#include "assistant/screen/access/registry.h"

#include "assistant/screen/access/test_driver.h"

namespace screen {
namespace {

using Numbers = OnNotes;

TEST_F(Numbers, TheLeastRecentlyUsedOfOneProcessGo) {
    AXRegistry registry;
    auto& kept = window.AddButton("kept");
    const int first = registry.ID(kept.Ref(), 1), foreign = registry.ID(kept.Ref(), 2);
    EXPECT_NE(first, foreign);
    for (int i = 0; i < 5999; i++) registry.ID(window.AddText("").Ref(), 1);
    EXPECT_EQ(registry.ID(kept.Ref(), 1), first);
    EXPECT_TRUE(registry.Get(3));

    EXPECT_EQ(registry.ID(window.AddText("").Ref(), 1), 6002);
    EXPECT_FALSE(registry.Get(1503));
    for (int id : {first, foreign, 1504, 6002}) EXPECT_TRUE(registry.Get(id)) << id;
    EXPECT_EQ(registry.ID(window.Children[1]->Ref(), 1), 6003);
}

TEST_F(Numbers, AProcessThatHasEndedIsForgotten) {
    window.AddButton("Save");
    const int save = lastNumber();
    EXPECT_EQ(lastNumber(), save);
    notes.Remove();
    EXPECT_FALSE(driver.Resolve("notes"));
    EXPECT_EQ(perform(save, "press"), "error: there is no element [2]; take a new app_snapshot");

    desktop.Start("Successor").PID = app.PID;
    read();
    EXPECT_THAT(desktop.Done(), testing::ElementsAre("switch on Notes", "switch on Successor"));
}

}  // namespace
}  // namespace screen

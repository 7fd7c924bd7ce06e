/*
 * Writes keybinding files into a temporary home, loads them and checks both the messages and the
 * actions found. One test mixes good and bad entries; the other covers a missing file and one
 * whose values aren't all strings.
 */
#include "cli/tui/chat/composer/keybindings.h"

#include <gmock/gmock.h>

#include "config/terminal.h"
#include "testing/home.h"

namespace cli::tui::chat {
namespace {

TEST(Keybindings, TheGoodEntriesOfAFileHold) {
    test::TemporaryHome home;
    ASSERT_TRUE(config::KeybindingsFile.Write(R"({"Control + Y": " input:clear ", "q": "input:submit",
        "CTRL+C": "input:clear", "ctrl+t": "input:explode", "ctrl+g": "", "ctrl+l": "input:clear",
        "ctrl+a": "input:newline", "Ctrl+A": "input:clear", "Option+Up": "app:toggleVim"})"));
    const auto bindings = LoadKeybindings();
    // The messages come in the sorted order of the written chords, not in the order of the file:
    // "CTRL+C" is before "ctrl+g" and "ctrl+t".
    EXPECT_THAT(bindings.Diagnostics,
                testing::ElementsAre("ctrl+c cannot be rebound (it is interrupt); ignoring",
                                     "unknown action \"\" for ctrl+g; ignoring",
                                     "unknown action \"input:explode\" for ctrl+t; ignoring"));
    // Ctrl+A is given twice, and the lower-case spelling, read last, makes it Newline. Ctrl+L
    // loads without a message, but Find doesn't look up that letter.
    const std::pair<term::Key, std::optional<KeyAction>> cases[] = {
        {{.Name = "y", .Ctrl = true}, KeyAction::Clear},
        {{.Name = "a", .Ctrl = true, .Alt = true}, KeyAction::Newline},
        {{.Name = "Q"}, KeyAction::Submit},
        {{.Name = "up", .Alt = true}, KeyAction::ToggleVim},
        {{.Name = "q", .Alt = true}, {}},
        {{.Name = "l", .Ctrl = true}, {}},
    };
    for (const auto& [key, action] : cases) EXPECT_EQ(bindings.Find(key), action) << key.Chord();
}

TEST(Keybindings, AFileOfAnotherShapeIsToldOnce) {
    test::TemporaryHome home;
    EXPECT_TRUE(LoadKeybindings().Diagnostics.empty());
    // The number spoils the good entry for "q" as well, and there is one message for the file, not
    // one for each entry.
    ASSERT_TRUE(config::KeybindingsFile.Write(R"({"q": "input:clear", "w": 1})"));
    const auto bindings = LoadKeybindings();
    EXPECT_TRUE(bindings.Overrides.empty());
    EXPECT_THAT(bindings.Diagnostics,
                testing::ElementsAre(home.File(".kovowenlo/keybindings.json") +
                                     " is not valid JSON; using the default keybindings"));
}

}  // namespace
}  // namespace cli::tui::chat

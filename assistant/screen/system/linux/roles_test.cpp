/*
 * Checks that ShortcutOf finds the same kind of key and modifiers in GTK's three-part bindings and
 * in Qt's plus-joined ones.
 */
#include "assistant/screen/system/linux/roles.h"

#include <gtest/gtest.h>

namespace screen {
namespace {

TEST(AtspiRoles, ShortcutsOfBothToolkits) {
    using enum AXMenuMarks::Modifier;
    // In GTK's form the part after the last semicolon decides: "q;<Alt>f:q;" leaves it empty, so
    // there is no key.
    const struct {
        std::string_view binding, key;
        int modifiers;
    } cases[] = {
        {"s;<Alt>f:s;<Primary><Shift>s", "s", Control | Shift | NoCommand},
        {"q;<Alt>f:q;", "", NoCommand},
        {";;<Super>F5", "F5", 0},
        {"Ctrl+Alt+S", "S", Control | Option | NoCommand},
        {"Ctrl++", "+", Control | NoCommand},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ShortcutOf(c.binding).Key, c.key) << c.binding;
        EXPECT_EQ(ShortcutOf(c.binding).Modifiers, c.modifiers) << c.binding;
    }
}

}  // namespace
}  // namespace screen

/*
 * Checks that bytes from a terminal become the right inputs. Most tests hand bytes straight to Add
 * and call Flush where a lone escape has to be settled; the last goes through Read, with a
 * terminal on a test console. A Keyboard keeps unfinished bytes between calls, so each case starts
 * with a new one.
 */
#include "cli/term/keys.h"

#include <gmock/gmock.h>

#include "cli/term/terminal.h"
#include "testing/console.h"

namespace cli::term {
namespace {

using testing::ElementsAre;

TEST(Keyboard, NamesTheKeys) {
    // The escape before b is octal, since in "\x1bb" the b would be taken as one more hex digit.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"A", "A"},
        {"你", "你"},
        {"~", "~"},
        {" ", "space"},
        {"\r", "enter"},
        {"\n", "ctrl+j"},
        {"\x03", "ctrl+c"},
        {"\x1a", "ctrl+z"},
        {"\t", "tab"},
        {"\x1b[Z", "shift+tab"},
        {"\x7f", "backspace"},
        {"\x08", "backspace"},
        {"\x1b\x7f", "alt+backspace"},
        {"\x1b\r", "alt+enter"},
        {"\033b", "alt+b"},
        {"\x1b[1;5D", "ctrl+left"},
        {"\x1bOA", "up"},
        {"\x1b[5~", "pgup"},
        {"\x1b[13;2~", "shift+enter"},
        {"\x1b[13;2u", "shift+enter"},
        {"\x1b", "esc"},
    };
    for (const auto& [bytes, chord] : cases) {
        Keyboard keyboard;
        auto inputs = keyboard.Add(bytes);
        // Only where Add gives nothing, as for a lone escape: a finished sequence must come out
        // without Flush.
        if (inputs.empty()) inputs = keyboard.Flush();
        ASSERT_EQ(inputs.size(), 1u) << chord;
        EXPECT_EQ(std::get<Key>(inputs[0]).Chord(), chord);
    }
}

TEST(Keyboard, TakesTwoQuickEscapesAsTwo) {
    Keyboard keyboard;
    auto inputs = keyboard.Add("\x1b\x1b");
    for (auto& more : keyboard.Flush()) inputs.push_back(more);
    EXPECT_THAT(inputs, ElementsAre(Input(Key{"esc"}), Input(Key{"esc"})));
}

TEST(Keyboard, TellsOfReportsAndDropsWhatItDoesNotKnow) {
    // Button 64 is the wheel turned up; button 0 is a click, which is dropped. The colour reported
    // is a light one, hence Dark is false.
    EXPECT_THAT(
        Keyboard().Add("\x1b[I\x1b[<64;1;1M\x1b[<0;1;1M\x1b]11;rgb:ffff/ffff/dddd\x1b\\\x1b[?62;4c\x1b[99z"),
        ElementsAre(Input(Focus{true}), Input(Wheel{true}), Input(Background{false})));
}

TEST(Keyboard, LetsNoKeyOutOfAPasteHoweverItArrives) {
    const std::string_view bytes = "a\x1b[200~one\r\n\x1b\x03~two\r\x1b[201~b";
    // The cuts also fall inside both paste marks and between "\r" and "\n", which must still give
    // one line end.
    for (std::size_t cut = 0; cut < bytes.size(); cut++) {
        Keyboard keyboard;
        auto inputs = keyboard.Add(bytes.substr(0, cut));
        for (auto& more : keyboard.Add(bytes.substr(cut))) inputs.push_back(more);
        EXPECT_THAT(inputs, ElementsAre(Input(Key{"a"}), Input(Paste{"one\n\x1b\x03~two\n"}), Input(Key{"b"})))
            << cut;
    }
}

TEST(Keyboard, ReadsALoneEscapeAndEndsWithItsContext) {
    test::Console console;
    const auto terminal = NewTerminal(console.Descriptor(), console.Descriptor()).value();
    // Otherwise the terminal would hold the escape back until a line is finished.
    ASSERT_TRUE(terminal->SetRawMode());
    Keyboard keyboard;
    base::Context ctx;
    console.Type("\x1b");
    EXPECT_THAT(keyboard.Read(ctx, *terminal).value(), ElementsAre(Input(Key{"esc"})));
    base::Context brief(ctx, std::chrono::milliseconds(10));
    EXPECT_TRUE(keyboard.Read(brief, *terminal).error().Is(base::ErrDeadline));
}

}  // namespace
}  // namespace cli::term

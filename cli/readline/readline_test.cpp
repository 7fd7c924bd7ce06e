/*
 * Plays a person at a terminal: keys go into a test console, and the tests compare the screen,
 * where | marks the cursor, and what Readline gives back. Read starts Readline on a second thread
 * and waits for its prompt, Type checks the screen after some keys, and Enter does a whole input
 * at once. Sessions share their past only through the history file in the temporary home, so a
 * test calls Release or Restart before it looks there for new entries.
 */
#include "cli/readline/readline.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <termios.h>

#include <future>

#include "base/files/files.h"
#include "base/process/console.h"
#include "base/text.h"
#include "testing/console.h"
#include "testing/home.h"

namespace cli::readline {
namespace {

// A person at a terminal whose lines are read.
struct session {
    // The work is in Restart because ASSERT_TRUE returns from its function, which a constructor
    // does not allow.
    session() { Restart(); }

    // The old Instance must go first: its destructor saves the history, and the new one could not
    // read those entries if it were made before that.
    void Restart() {
        Reader.reset();
        auto made =
            New({.Prompt = ">>> ", .AltPrompt = "... ", .Placeholder = "Ask", .AltPlaceholder = "Go on"},
                Console.Descriptor(), Console.Descriptor());
        ASSERT_TRUE(made) << made.error().Text();
        Reader = std::move(*made);
    }

    // Begins to read an input, and waits until it can be typed.
    std::future<base::Result<std::string>> Read(std::string_view screen = ">>> |") {
        // A thread of its own is needed: a deferred call would start only at get(), and the prompt
        // would not come. The future's destructor waits too, so a test has to type something that
        // ends the input.
        auto out = std::async(std::launch::async, [this] { return Reader->Readline(); });
        EXPECT_TRUE(Console.Shows(screen)) << Console.Screen();
        return out;
    }
    void Type(std::string_view keys, std::string_view screen) {
        Console.Type(keys);
        EXPECT_TRUE(Console.Shows(screen)) << Console.Screen();
    }
    // What comes of keys that are typed faster than anybody can.
    std::string Enter(std::string_view keys) {
        auto line = Read();
        Console.Type(keys);
        return line.get().value_or("(failed)");
    }

    // Members are destroyed from the last to the first, so Reader can still save its history into
    // Home and use Console when it goes.
    test::TemporaryHome Home;
    test::Console Console;
    std::unique_ptr<Instance> Reader;
};

// Compares the four flag words alone; control characters and speeds may differ unnoticed.
bool operator==(const termios& a, const termios& b) {
    return a.c_iflag == b.c_iflag && a.c_oflag == b.c_oflag && a.c_cflag == b.c_cflag && a.c_lflag == b.c_lflag;
}

termios settingsOf(const test::Console& console) {
    termios out{};
    EXPECT_EQ(tcgetattr(console.Descriptor(), &out), 0);
    return out;
}

TEST(Readline, KnowsItsKeys) {
    // Keys on the left, the resulting input on the right. Some strings are split because a hex
    // escape takes every hex digit after it: "\x01a" would be the single character 0x1A. In "one
    // two" two steps back put the cursor before "wo", so Ctrl+K leaves "one t" and Ctrl+U leaves
    // "wo".
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"\r", ""},
        {"bc\x01"
         "a\x05"
         "d\r",
         "abcd"},  // Ctrl+A, E
        {"ac\x02"
         "b\x06"
         "d\r",
         "abcd"},                            // Ctrl+B, F
        {"one two  \x17\r", "one "},         // Ctrl+W
        {"one two\x02\x02\x0B\r", "one t"},  // Ctrl+K
        {"one two\x02\x02\x15\r", "wo"},     // Ctrl+U
        {"abc\x01\x04\x05\x04\r", "bc"},     // Ctrl+D deletes, and does nothing at the end
        {"a\tb\x08"
         "c\r",
         "a        c"},  // Tab, Ctrl+H
        {"one two\x1b"
         "b\x1b"
         "bX\x1b"
         "fY\r",
         "XoneY two"},                                 // Alt+B, F
        {"one two\x1b\x7f.\r", "one ."},               // Alt+Backspace
        {"ac\x1b[Db\x1b[Cd\r", "abcd"},                // the arrows
        {"bc\x1b[Ha\x1b[Fd\r", "abcd"},                // Home, End
        {"bc\x1b[1~a\x1b[4~d\r", "abcd"},              // the same in tmux
        {"abc\x1bOD\x1bOD\x1b[3~\r", "ac"},            // the arrows of another mode, Delete
        {"ac\x1b[1;5Db\x1b[15~\x1b[200;1u\r", "abc"},  // keys that mean nothing here
        {"\x1b\x1b[Da\x1bxb\x1c\r", "ab"},
        {"你好\x7f👩\u200D👩\u200D👧\x7f!\r", "你!"},
        {"e\u0301\x02.\r", ".e\u0301"},
    };
    // One session serves all the cases, so each also shows that the one before it left nothing
    // behind.
    session at;
    for (const auto& [keys, want] : cases) EXPECT_EQ(at.Enter(keys), want) << text::Quote(keys);
}

TEST(Readline, TakesSeveralLines) {
    session at;
    auto line = at.Read(">>> |Ask");
    at.Type("abc", ">>> abc|");
    at.Type("\n", ">>> abc\n... |Go on");
    // On an empty second row, Backspace takes away the line break and joins the rows again.
    at.Type("\x7f", ">>> abc|");
    at.Type("\n", ">>> abc\n... |Go on");
    at.Type("def", ">>> abc\n... def|");
    at.Type("\x1b[A", "... def|");  // nothing was typed before
    at.Console.Type("\r");
    EXPECT_EQ(*line.get(), "abc\ndef");
    EXPECT_EQ(at.Console.Screen(), ">>> abc\n... def\n|");

    line = at.Read();
    at.Type("new", ">>> new|");
    at.Type("\x10", "\n>>> abc\n... def|");
    // Going back down from the history brings up the unfinished "new" again.
    at.Type("\x0e", "\n>>> new|");
    at.Console.Type("\r");
    EXPECT_EQ(*line.get(), "new");
    at.Reader->Release();
    // A line end closes an entry in the file, so a break within an entry is kept as \r.
    EXPECT_EQ(*files::Read(at.Home.File(".kovowenlo/history")), "abc\rdef\nnew\n");
    at.Restart();
    EXPECT_EQ(at.Enter("\x1b[A\x1b[A\r"), "abc\ndef");
}

TEST(Readline, GivesPastedTextLineByLineAndPressesNoKeysInIt) {
    session at;
    auto line = at.Read();
    // \r\n counts as one line end and the tab stays, while \x04 and \x07, which as keys would be
    // Ctrl+D and Ctrl+G, simply vanish.
    at.Console.Type("\x1b[200~one\r\n\tt\x04wo\x07\rrest\x1b[201~");
    EXPECT_EQ(*line.get(), "one");
    EXPECT_TRUE(at.Reader->Pasting);
    EXPECT_EQ(*at.Reader->Readline(), "\ttwo");
    // No line end follows "rest" in the paste, so it waits in the input, still editable, until
    // Enter is pressed.
    line = at.Read("... rest|");
    at.Console.Type("\r");
    EXPECT_EQ(*line.get(), "rest");
    EXPECT_FALSE(at.Reader->Pasting);

    // From a terminal that does not mark it.
    EXPECT_EQ(at.Enter("one\ntwo\n"), "one");
    // Here both \n end an input, although one that is typed alone adds a row, as in
    // TakesSeveralLines.
    EXPECT_EQ(*at.Reader->Readline(), "two");
}

TEST(Readline, KeepsAMessageOfSeveralInputsAsOne) {
    session at;
    at.Enter("before\r");
    at.Enter("\"\"\"one\r");
    for (const char* input : {"\r", "two\"\"\"\r"}) {
        // Marks the input as a continuation, so it joins the newest history entry after a line
        // break. The empty input counts as well and becomes the empty line in the middle.
        at.Reader->Prompt.UseAlt = true;
        auto line = at.Read("... |");
        at.Console.Type(input);
        EXPECT_TRUE(line.get());
    }
    at.Restart();
    EXPECT_EQ(at.Enter("\x1b[A\r"), "\"\"\"one\n\ntwo\"\"\"");
}

TEST(Readline, TakesWhatWasTypedBeforeItWasAsked) {
    session at;
    for (const std::string_view typed : {"", "next question"}) {
        at.Console.Type(std::string(typed) + "\r");
        // Nobody reads yet, so this is the terminal's own echo. Waiting for it makes sure that the
        // keys have arrived before Readline begins.
        ASSERT_TRUE(at.Console.Shows(std::string(typed) + "\n|"));
        EXPECT_EQ(*at.Reader->Readline(), typed);
    }
}

TEST(Readline, TellsHowAnInputEnded) {
    session at;
    auto line = at.Read();
    at.Console.Type("abc\x03");
    EXPECT_TRUE(line.get().error().Is(ErrInterrupt));
    EXPECT_EQ(at.Console.Screen(), ">>> abc|");

    // Ctrl+C left the cursor behind "abc", so the next prompt needs a fresh row.
    ASSERT_TRUE(base::Print(at.Console.Descriptor(), "\n"));
    line = at.Read("\n>>> |");
    at.Console.Type("\x04");
    EXPECT_TRUE(line.get().error().Is(ErrEndOfInput));

    ASSERT_TRUE(base::Print(at.Console.Descriptor(), "\n"));
    at.Reader->Prefill = "for my\neditor";
    line = at.Read(">>> for my\n... editor|");
    at.Console.Type("\x07");
    const auto edit = line.get();
    ASSERT_TRUE(edit.error().As<ErrEditPrompt>());
    EXPECT_EQ(edit.error().As<ErrEditPrompt>()->Input, "for my\neditor");
    // The two rows of the prefilled input are gone from the screen, which leaves their place free
    // for the editor.
    EXPECT_EQ(at.Console.Screen(), ">>> abc\n>>>\n|");
}

TEST(Readline, RemembersAHundredInputs) {
    session at;
    const auto file = at.Home.File(".kovowenlo/history");
    std::string lines = "\n  blanks around \n";
    for (int i = 1; i <= 149; i++) lines += fmt::format("entry {}\n", i);
    ASSERT_TRUE(files::Write(file, lines));
    // The first Instance was made before this file was written, so only a new one knows these
    // entries.
    at.Restart();
    EXPECT_EQ(*files::Read(file), lines) << "reading it changes nothing";

    at.Reader->HistoryDisable();
    EXPECT_EQ(at.Enter("secret\r"), "secret");
    at.Reader->HistoryEnable();
    // The first Up meets "secret", which this session still recalls though it does not reach the
    // file; the second gets to entry 149.
    EXPECT_EQ(at.Enter("\x1b[A\x1b[A!\r"), "entry 149!");
    at.Reader->Release();
    const auto kept = *files::Read(file);
    // 149 entries and the new one make 150; the last hundred begin with entry 51.
    EXPECT_TRUE(kept.starts_with("entry 51\n")) << kept;
    EXPECT_TRUE(kept.ends_with("entry 149\nentry 149!\n")) << kept;
    EXPECT_EQ(files::Stat(file)->Mode, 0600u);
}

TEST(Readline, KeepsTheHistoryOfTwoSessionsAtOnce) {
    test::TemporaryHome home;
    // Both are made before either saves, so the second knows nothing of "here". Its Save has to
    // add to what the file holds by then instead of replacing it.
    auto first = NewHistory(), second = NewHistory();
    first.Add("here");
    first.Save();
    second.Add("there");
    second.Save();
    EXPECT_EQ(*files::Read(home.File(".kovowenlo/history")), "here\nthere\n");
}

// A shell cannot be used with the settings that keys are read with.
TEST(Readline, LeavesTheTerminalAsItWas) {
    session at;
    const auto before = settingsOf(at.Console);
    auto line = at.Read();
    EXPECT_FALSE(settingsOf(at.Console) == before);
    at.Console.Type("\r");
    EXPECT_TRUE(line.get());
    EXPECT_TRUE(settingsOf(at.Console) == before);

    // EXPECT_EXIT runs its block in a child process on the same terminal. The child waits until
    // the settings have changed before it sends the signal, as there would be nothing to put back
    // earlier. It must die of that very signal, and the parent then looks at the settings it left.
    for (const int signal : {SIGTERM, SIGHUP, SIGABRT}) {
        EXPECT_EXIT(
            {
                auto reading = std::async(std::launch::async, [&] { return at.Reader->Readline(); });
                while (settingsOf(at.Console) == before) std::this_thread::yield();
                ::kill(::getpid(), signal);
                (void)reading.get();
            },
            testing::KilledBySignal(signal), "");
        EXPECT_TRUE(settingsOf(at.Console) == before) << signal;
    }
}

TEST(Readline, NeedsATerminal) {
    auto pipe = *base::NewPipe();
    EXPECT_FALSE(New({}, pipe.Read.Number(), pipe.Write.Number()));
}

}  // namespace
}  // namespace cli::readline

// The person's terminal, key by key.
#pragma once
#include <termios.h>

#include <memory>
#include <optional>
#include <string>

#include "base/context.h"

namespace cli::term {

// Its settings are put back when this ends, and also when a signal ends the program: a shell could hardly be
// used with those that we read keys with. A process has one of these at a time.
class Terminal {
public:
    Terminal(const Terminal&) = delete;
    ~Terminal();

    // Raw mode: each key arrives at once, unseen on the screen, Ctrl+C among them. Pasted text comes in marks.
    base::Result<> SetRawMode();
    void UnsetRawMode();
    // As it was found, for another program such as an editor: no raw mode, no reports, a cursor.
    void Release();
    // Back to the shell, until that continues us. The terminal is released then.
    void Suspend();

    // The terminal tells of these through its input (keys.h), until it is released.
    void ReportFocus();
    void TellKeysApart();       // that send the same otherwise: Shift+Enter and Enter
    void ReportMouse(bool on);  // while on, the person can't select text or scroll back
    void AskForBackground();    // it may never answer

    // All that has arrived, waiting when there is nothing. Empty: nobody will type any more.
    base::Result<std::string> Read(base::Context& ctx);

    // The next character; none when nobody will type one any more.
    std::optional<char32_t> Read();
    // Whether the last character came together with others, as pasted text does, or before raw mode. Then a
    // line feed may well be somebody's Enter.
    bool Burst() const { return burst; }
    // Whether Read has a character without waiting.
    bool Ready() const { return at < typed.size(); }
    // Takes the next character too when it is this one and has already arrived.
    void Skip(char character) { at += Ready() && typed[at] == character; }

    const int Input, Output;

private:
    friend base::Result<std::unique_ptr<Terminal>> NewTerminal(int input, int output);
    Terminal(int input, int output) : Input(input), Output(output) {}
    bool fill();

    std::string typed;  // read, from `at` on not yet taken
    std::size_t at = 0;
    bool burst = false;
    bool typedAhead = false;  // what comes next was typed before raw mode
};

// Fails when `input` is no terminal.
base::Result<std::unique_ptr<Terminal>> NewTerminal(int input, int output);

}  // namespace cli::term

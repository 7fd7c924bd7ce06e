// Reads what a person types, with the keys, the history and the pasting that they are used to. Begin with New
// and Instance::Readline.
#pragma once
#include <unistd.h>

#include <memory>
#include <string>

#include "base/error.h"
#include "cli/readline/history.h"
#include "cli/term/terminal.h"

namespace cli::readline {

inline constexpr base::ErrorKind ErrInterrupt{"Interrupt"};  // Ctrl+C
inline constexpr base::ErrorKind ErrEndOfInput{"EOF"};       // Ctrl+D, or the terminal is gone

// Ctrl+G: the person wants to go on with this text in their own editor.
struct ErrEditPrompt {
    std::string Input;
    std::string Text() const { return "EditPrompt"; }
};

struct Prompts {
    std::string Prompt;
    std::string AltPrompt;  // of every row but the first; as wide as Prompt
    std::string Placeholder{};
    std::string AltPlaceholder{};
    bool UseAlt = false;  // the next input goes on with one that was begun before
};

// One session with a person. A thread at a time may use it.
class Instance {
public:
    ~Instance() { history.Save(); }

    // One input without its end; Ctrl+J makes it several lines. Fails with one of the errors above.
    base::Result<std::string> Readline();
    // Gives the terminal to whoever prints and to Ctrl+C. Otherwise it stays with us between the lines of a
    // paste.
    void Release() {
        terminal->UnsetRawMode();
        history.Save();  // Ctrl+C may end us while an answer comes
    }

    void HistoryEnable() { history.Enabled = true; }
    void HistoryDisable() { history.Enabled = false; }
    std::optional<base::Error> TakeHistoryTrouble() { return history.TakeTrouble(); }

    Prompts Prompt;
    std::string Prefill;   // stands in the next input already
    bool Pasting = false;  // the last line was pasted, and more of it follows

private:
    friend class line;
    friend base::Result<std::unique_ptr<Instance>> New(Prompts prompts, int input, int output);
    Instance(Prompts prompts, std::unique_ptr<term::Terminal> terminal, History history)
        : Prompt(std::move(prompts)), terminal(std::move(terminal)), history(std::move(history)) {}

    const std::unique_ptr<term::Terminal> terminal;
    History history;
};

// Fails when `input` is no terminal.
base::Result<std::unique_ptr<Instance>> New(Prompts prompts, int input = STDIN_FILENO,
                                            int output = STDOUT_FILENO);

}  // namespace cli::readline

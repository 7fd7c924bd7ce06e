// A desktop session that nobody sees: an X server, a session bus and a window manager.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/process/child.h"
#include "testing/home.h"

namespace test {

// While it lives, this process's environment leads here, and so do the programs it starts. The bus starts the
// accessibility bus and the notification service when they are asked for. Throws when a tool is missing.
class Display {
public:
    Display();
    ~Display();

    // It ends with the Display at the latest. What it says goes to the test's standard error.
    base::Child& Start(base::ProcessOptions options);
    // What the program prints, trimmed; empty when it fails, or takes longer than test::Limit.
    std::string Ask(std::vector<std::string> arguments) const;

    // The id of a visible window with exactly this title; empty when there is none.
    std::string FindWindow(const std::string& title) const;
    std::string WaitForWindow(const std::string& title) const;  // and gives it the keyboard

    void Press(const std::string& key) const;  // "ctrl+l", "Return"
    void Type(const std::string& text) const;
    void Click(const std::string& window, int x, int y, int button = 1) const;

    TemporaryHome Home;

private:
    std::string startAndAwaitLine(std::vector<std::string> arguments);
    void set(std::string name, std::optional<std::string> value);

    std::vector<std::unique_ptr<Variable>> variables;
    std::vector<std::unique_ptr<base::Child>> programs;  // in the order of their start
};

}  // namespace test

// A terminal with a person at it: a test types, and looks at the screen.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "base/descriptor.h"
#include "base/process/process.h"

namespace test {

class Console {
public:
    // Terminals disagree on emoji of several parts: one picture, or each part beside the other.
    enum class Emoji { Joined, Parts };
    explicit Console(base::Terminal::Size size = {}, Emoji emoji = Emoji::Joined);
    ~Console();

    int Descriptor() const { return program.Number(); }  // for the program's input and output
    void Type(std::string_view keys);
    void Resize(base::Terminal::Size size);  // sends no signal, and wraps no row anew

    // All rows as a person sees them, "|" where the cursor shows, without blanks and rows that end them.
    std::string Screen();
    std::string All();  // the scroll-back too
    // Waits until `text` stands on the screen.
    bool Shows(std::string_view text);

private:
    struct emulator;
    void catchUp();

    base::Descriptor person, program;
    std::unique_ptr<emulator> terminal;
};

}  // namespace test

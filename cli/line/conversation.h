// A conversation in line mode, as its commands see it. generateInteractive reads what the person types.
#pragma once
#include <string>
#include <string_view>

#include "base/context.h"
#include "cli/line/run.h"
#include "cli/readline/readline.h"

namespace cli {

struct conversation {
    base::Context& Ctx;
    readline::Instance& Reader;
    runOptions Options;
    bool ThinkChosen;  // by the person, so that another model doesn't change it

    std::string Collected{};  // of a text that is not complete
    // What it will be when its closing quotes come.
    enum { Nothing, Message, System } Open = Nothing;
};

// Around a text of several lines.
inline constexpr std::string_view quotes = R"(""")";

// What follows a command.
enum class next {
    Read,  // another line
    Send,  // what was pasted before the command, if anything was
    Leave,
};
// Carries out a line that begins with "/". Where something fails the person is told, and can go on.
next runCommand(conversation& session, std::string_view line);

void setSystemMessage(conversation& session, std::string text);
void report(const base::Error& error);

// The help that "/?", "/set", "/show" and "/set parameter" give.
void usage(bool multiModal);
void usageSet();
void usageShow();
void usageShortcuts();
void usageParameters();

}  // namespace cli

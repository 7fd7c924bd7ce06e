// Runs a program of keys and frames on the person's terminal. Begin here. One thread owns all of its state;
// whatever else wants to change that posts a function to it.
#pragma once
#include <functional>
#include <span>

#include "base/context.h"
#include "base/queue.h"
#include "cli/term/keys.h"
#include "cli/term/row.h"

namespace cli::tui {

using Clock = base::Context::Clock;

struct Screen {
    int Width = 80;
    int Room = 23;     // rows that the live view may have
    bool Dark = true;  // its background
};

struct Frame {
    bool Clear = false;           // the screen, first: finished rows count from 0 again
    std::size_t From = SIZE_MAX;  // the finished rows from this one on are now `Finished`; none: all stay
    term::Rows Finished;
    term::Rows Live;
    bool Mouse = false;                                  // whether the wheel is wanted
    Clock::time_point Until = Clock::time_point::max();  // then something turns
};

class Program {
public:
    virtual ~Program() = default;
    // What arrived at once. Should this wait for something, Ctrl+C ends `ctx`.
    virtual void Handle(base::Context& ctx, std::span<const term::Input> inputs) = 0;
    virtual void Resized() = 0;  // the next frame has to hold everything again
    virtual Frame Draw(const Screen& screen) = 0;
    virtual bool Done() const = 0;
};

// Functions that wait to be run on the loop's thread. Closed when the loop has ended.
using Inbox = base::Queue<std::function<void(base::Context&)>>;
inline constexpr std::size_t InboxCapacity = 128;

// Until the program is done, the terminal is gone or a signal asks us to end. The terminal is left as it was.
base::Result<> RunLoop(base::Context& ctx, Program& program, Inbox& inbox, int input, int output);

}  // namespace cli::tui

/*
 * Starts a program on a pseudo-terminal of its own and carries text, size changes and its exit
 * status between it and the owner. Start opens our side, sets the size through the program's side
 * and gives the child that side's name. Our side does not block, so Read and Write wait in Poll,
 * where the context's cancellation and the child's end can wake them too.
 */
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/process/child.h"
#include "base/process/no_terminal.h"
#include "base/process/process.h"

namespace base {
namespace {

// Zero and negative sizes become 1 and larger ones stop at 65535, the most an unsigned short
// holds; a plain cast would turn 65536 into 0.
winsize sizeOf(Terminal::Size size) {
    auto clamp = [](int cells) { return static_cast<unsigned short>(std::clamp(cells, 1, 65535)); };
    return {.ws_row = clamp(size.Rows), .ws_col = clamp(size.Columns), .ws_xpixel = 0, .ws_ypixel = 0};
}

class terminal : public Terminal {
public:
    terminal(Descriptor screen, std::unique_ptr<Child> child, std::chrono::milliseconds grace)
        : screen(std::move(screen)), grace(grace), child(std::move(child)) {}

    // An empty string means that the terminal has ended, or that the grace period after the
    // child's end has passed.
    Result<std::string> Read(Context& ctx) override {
        CancelSignal cancel(ctx, TRY(NewPipe()));
        // No limit until the child ends. After that a process it left behind may still hold the
        // terminal, so Read waits for at most grace more, counted anew in each call.
        auto latest = Context::Clock::time_point::max();
        for (bool ended = false;;) {
            char buffer[16384];
            // Tried before the context is checked, so text that is already there is returned even
            // if the context has ended.
            auto count = ::read(screen.Number(), buffer, sizeof buffer);
            if (count > 0) return std::string(buffer, static_cast<std::size_t>(count));
            // Linux reports a terminal that nobody holds any more as EIO.
            if (count == 0 || (errno != EAGAIN && errno != EINTR)) return std::string();
            if (Context::Clock::now() >= latest) return std::string();
            TRY(ctx.Check());
            // poll skips a negative descriptor. Once the child's end has been noticed it is not
            // watched again, or it could keep moving latest further away.
            pollfd watched[] = {{screen.Number(), POLLIN, 0},
                                {cancel.Number(), POLLIN, 0},
                                {ended ? -1 : child->Ended(), POLLIN, 0}};
            Poll(watched, std::min(latest, ctx.Deadline()));
            if (watched[2].revents) {
                ended = true;
                latest = Context::Clock::now() + grace;
            }
        }
    }

    // Writes as much as fits and keeps the rest for the next round, so an error can come after
    // part of the text was sent.
    Result<> Write(Context& ctx, std::string_view text) override {
        CancelSignal cancel(ctx, TRY(NewPipe()));
        while (!text.empty()) {
            pollfd watched[] = {
                {screen.Number(), POLLOUT, 0}, {cancel.Number(), POLLIN, 0}, {child->Ended(), POLLIN, 0}};
            Poll(watched, ctx.Deadline());
            TRY(ctx.Check());
            // The system would still take the text, though nobody reads it any more.
            if (watched[2].revents) return Error::System("write to the terminal", EIO);
            auto written = ::write(screen.Number(), text.data(), text.size());
            if (written > 0)
                text.remove_prefix(static_cast<std::size_t>(written));
            else if (errno != EAGAIN && errno != EINTR)
                return Error::System("write to the terminal", errno);
        }
        return {};
    }

    Result<> Resize(Size size) override {
        auto cells = sizeOf(size);
        if (::ioctl(screen.Number(), TIOCSWINSZ, &cells) != 0)
            return Error::System("resize the terminal", errno);
        return {};
    }

    pid_t Pid() const override { return child->Pid(); }

    Result<int> Wait(Context& ctx) override {
        CancelSignal cancel(ctx, TRY(NewPipe()));
        pollfd watched[] = {{child->Ended(), POLLIN, 0}, {cancel.Number(), POLLIN, 0}};
        // Nothing has been polled at first, so a context that has already ended gives its error
        // even if the child is gone. Later, a child's end seen by Poll wins over a deadline that
        // passed meanwhile.
        while (!watched[0].revents) {
            TRY(ctx.Check());
            Poll(watched, ctx.Deadline());
        }
        return ExitStatus(child->Wait());
    }

    int Signal() override {
        const int waited = child->Wait();
        return WIFSIGNALED(waited) ? WTERMSIG(waited) : 0;
    }

    void Kill() override { child->KillGroup(); }

private:
    const Descriptor screen;  // our side of the terminal
    const std::chrono::milliseconds grace;
    // Declared last and so destroyed first: our side of the terminal stays open until the child's
    // destructor is done.
    const std::unique_ptr<Child> child;
};

}  // namespace

Result<std::unique_ptr<Terminal>> Terminal::Start(const ProcessOptions& options, Size size) {
    Descriptor screen(::posix_openpt(O_RDWR | O_NOCTTY));
    char name[128];
    if (!screen.IsOpen() || ::grantpt(screen.Number()) != 0 || ::unlockpt(screen.Number()) != 0 ||
        ::ptsname_r(screen.Number(), name, sizeof name) != 0)
        return Error::System("open a pseudo-terminal", errno).WithKind(ErrNoTerminal);
    ::fcntl(screen.Number(), F_SETFD, FD_CLOEXEC);
    ::fcntl(screen.Number(), F_SETFL, O_NONBLOCK);
    // Open until the program has it too: macOS keeps no size for a terminal that nobody uses.
    Descriptor used(::open(name, O_RDWR | O_NOCTTY | O_CLOEXEC));
    // Set before the child starts, so that the program finds the right size at its first look.
    auto cells = sizeOf(size);
    ::ioctl(used.Number(), TIOCSWINSZ, &cells);
    // `used` closes when this function returns. If we kept it, reading would not come to an end
    // when the program's side is let go.
    auto child = TRY(Child::Start(options, {.Terminal = name}));
    return std::make_unique<terminal>(std::move(screen), std::move(child), options.Grace);
}

}  // namespace base

#include "cli/term/terminal.h"

#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <string_view>
#include <utility>

#include "base/process/child.h"
#include "base/process/console.h"
#include "base/text.h"

namespace cli::term {
namespace {

constexpr std::string_view markPastes = "\x1b[?2004h";
// Ends the reports of focus, mouse and pastes, and whatever a frame that was cut short has left: the frame
// itself, wrapping off, a colour, no cursor.
constexpr std::string_view leaveTidy =
    "\x1b[?1004l\x1b[?1000l\x1b[?1006l\x1b[?2026l\x1b[?7h\x1b[?2004l\x1b[>4m\x1b[0m\x1b[?25h";

constexpr int endings[] = {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL};

// What a signal's handler needs. It may call little more than these two functions of the system.
struct {
    int Input, Output;
    termios Settings;  // as they were before raw mode
    std::array<struct sigaction, std::size(endings)> Before;
} rescue;
std::atomic<bool> raw = false;

void tidyUp(int signal) {
    const auto error = errno;
    if (raw.exchange(false)) ::tcsetattr(rescue.Input, TCSANOW, &rescue.Settings);
    [[maybe_unused]] const auto written = ::write(rescue.Output, leaveTidy.data(), leaveTidy.size());
    for (std::size_t i = 0; i < std::size(endings); i++)
        if (endings[i] == signal) ::sigaction(signal, &rescue.Before[i], nullptr);
    errno = error;
    ::raise(signal);
}

}  // namespace

base::Result<std::unique_ptr<Terminal>> NewTerminal(int input, int output) {
    termios settings;
    if (::tcgetattr(input, &settings) != 0) return base::Error::System("read the terminal's settings", errno);
    rescue.Input = input;
    rescue.Output = output;
    for (std::size_t i = 0; i < std::size(endings); i++) {
        struct sigaction action {};
        action.sa_handler = tidyUp;
        ::sigaction(endings[i], nullptr, &rescue.Before[i]);
        if (rescue.Before[i].sa_handler != SIG_IGN) ::sigaction(endings[i], &action, nullptr);
    }
    return std::unique_ptr<Terminal>(new Terminal(input, output));
}

Terminal::~Terminal() {
    Release();
    for (std::size_t i = 0; i < std::size(endings); i++) ::sigaction(endings[i], &rescue.Before[i], nullptr);
}

base::Result<> Terminal::SetRawMode() {
    if (raw) return {};
    if (::tcgetattr(Input, &rescue.Settings) != 0)
        return base::Error::System("read the terminal's settings", errno);
    auto settings = rescue.Settings;
    settings.c_iflag &= ~tcflag_t(IGNBRK | BRKINT | PARMRK | ISTRIP | INLCR | IGNCR | ICRNL | IXON);
    settings.c_lflag &= ~tcflag_t(ECHO | ECHONL | ICANON | ISIG | IEXTEN);
    settings.c_cflag &= ~tcflag_t(CSIZE | PARENB);
    settings.c_cflag |= CS8;
    settings.c_cc[VMIN] = 1;
    settings.c_cc[VTIME] = 0;
    raw = true;
    if (::tcsetattr(Input, TCSANOW, &settings) != 0) {
        raw = false;
        return base::Error::System("change the terminal's settings", errno);
    }
    pollfd waiting{.fd = Input, .events = POLLIN, .revents = 0};
    typedAhead = ::poll(&waiting, 1, 0) > 0;
    // Each time, since shells and editors that had the terminal meanwhile switch it off.
    return base::Print(Output, markPastes);
}

void Terminal::UnsetRawMode() {
    if (raw.exchange(false)) ::tcsetattr(Input, TCSANOW, &rescue.Settings);
}

// Here and below, a terminal that takes nothing is gone, which the next read tells.
void Terminal::Release() {
    (void)base::Print(Output, leaveTidy);
    UnsetRawMode();
}

void Terminal::ReportFocus() { (void)base::Print(Output, "\x1b[?1004h"); }

void Terminal::TellKeysApart() { (void)base::Print(Output, "\x1b[>4;1m"); }

void Terminal::ReportMouse(bool on) {
    (void)base::Print(Output, on ? "\x1b[?1000h\x1b[?1006h" : "\x1b[?1000l\x1b[?1006l");
}

void Terminal::AskForBackground() { (void)base::Print(Output, "\x1b]11;?\x1b\\\x1b[c"); }

void Terminal::Suspend() {
    Release();
    // Not SIGSTOP: without a shell that could continue us, this one does nothing.
    ::kill(0, SIGTSTP);
}

base::Result<std::string> Terminal::Read(base::Context& ctx) {
    const base::CancelSignal cancel(ctx, TRY(base::NewPipe()));
    while (!Ready()) {
        TRY(ctx.Check());
        pollfd waits[] = {{.fd = Input, .events = POLLIN}, {.fd = cancel.Number(), .events = POLLIN}};
        base::Poll(waits, ctx.Deadline());
        if (waits[0].revents != 0 && !fill()) break;
    }
    typed.erase(0, std::exchange(at, 0));
    auto read = std::exchange(typed, {});
    // Before raw mode, the Enter key sends a line feed.
    if (std::exchange(typedAhead, false)) std::ranges::replace(read, '\n', '\r');
    return read;
}

std::optional<char32_t> Terminal::Read() {
    const bool first = !Ready();
    if (first && !fill()) return std::nullopt;
    // The rest of a character may still be on its way.
    const auto begin = static_cast<unsigned char>(typed[at]);
    const std::size_t size = begin < 0xC0 ? 1 : begin < 0xE0 ? 2 : begin < 0xF0 ? 3 : 4;
    while (typed.size() - at < size && text::FirstRune(std::string_view(typed).substr(at)).Size == 1)
        if (!fill()) break;
    const auto rune = text::FirstRune(std::string_view(typed).substr(at));
    at += rune.Size;
    burst = std::exchange(typedAhead, false) || !first || Ready();
    return rune.Value;
}

bool Terminal::fill() {
    typed.erase(0, at);
    at = 0;
    for (;;) {
        char buffer[4096];
        const auto count = ::read(Input, buffer, sizeof buffer);
        if (count > 0) typed.append(buffer, static_cast<std::size_t>(count));
        if (count >= 0) return count > 0;
        if (errno == EAGAIN) {  // somebody else on this terminal made it non-blocking
            pollfd ready{.fd = Input, .events = POLLIN, .revents = 0};
            ::poll(&ready, 1, -1);
        } else if (errno != EINTR) {
            return false;
        }
    }
}

}  // namespace cli::term

/*
 * Asks the system whether a descriptor is a terminal and how large it is, and writes text straight
 * to a descriptor until all of it is out.
 */
#include "base/process/console.h"

#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>

namespace base {

bool IsTerminal(int descriptor) { return ::isatty(descriptor) == 1; }

std::optional<Terminal::Size> TerminalSize(int descriptor) {
    winsize size{};
    // A terminal whose size nobody has set may report 0; that counts as unknown.
    if (::ioctl(descriptor, TIOCGWINSZ, &size) != 0 || size.ws_col == 0 || size.ws_row == 0)
        return std::nullopt;
    return Terminal::Size{size.ws_col, size.ws_row};
}

Result<> Print(int descriptor, std::string_view text) {
    while (!text.empty()) {
        auto written = ::write(descriptor, text.data(), text.size());
        if (written >= 0) {
            text.remove_prefix(static_cast<std::size_t>(written));
        } else if (errno == EAGAIN) {  // somebody else on this terminal made it non-blocking
            // Sleeps until there is room, where trying again at once would spin.
            pollfd ready{.fd = descriptor, .events = POLLOUT, .revents = 0};
            ::poll(&ready, 1, -1);
        } else if (errno != EINTR) {
            return Error::System("write", errno);
        }
    }
    return {};
}

}  // namespace base

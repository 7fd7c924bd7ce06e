/*
 * Lets one copy hold app.lock, and passes it addresses from later starts through a named pipe.
 * TakeOver signals the holder until the lock is free, and only then writes its own program's line
 * into the file and makes the pipe anew. SameProgramRuns compares that line, and NextAddress gives
 * out what HandToRunningCopy wrote.
 */
#include "desktop/cmd/app/instance.h"

#include <fmt/format.h>
#include <limits.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/log.h"
#include "base/process/console.h"
#include "base/process/piped_program.h"
#include "config/support_folder.h"
#include "config/version.h"
#include "platform/system.h"

namespace app {
namespace {

using namespace std::chrono_literals;

constexpr auto longestShutdown = 20s;  // its runs get five seconds, and its engine five more

std::string lockPath() { return config::SupportFolder() + "/app.lock"; }
std::string pipePath() { return config::SupportFolder() + "/app.addresses"; }

// Which program this is: another build under the same name is another one, also where only the engine is new.
std::string ownProgram() {
    const auto own = files::Resolve(platform::OwnPath().value_or("")).value_or("");
    const auto built = [](const std::string& path) {
        const auto found = files::Stat(path);
        return found ? found->Modified.UnixMillis() : 0;
    };
    const auto engine = files::Join(files::Folder(own), "../Resources/kovowenlo");
    // Compared as a whole with what TakeOver wrote, so both sides must build it here. A file that
    // can't be looked at counts as time 0.
    return fmt::format("{} {} {} {}\n", config::Version(), own, built(own), built(engine));
}

// Start and length stay 0, which to fcntl means the whole file, however long it grows.
struct flock wholeFile() {
    struct flock whole {};
    whole.l_type = F_WRLCK;
    return whole;
}

// 0 for one that we can't see, from another container.
std::optional<pid_t> holderOf(const base::Descriptor& lock) {
    auto whole = wholeFile();
    // F_GETLK puts the lock that stands in the way into `whole`, or F_UNLCK if there is none. A
    // lock file that could not be opened fails here too, and so counts as no holder.
    if (::fcntl(lock.Number(), F_GETLK, &whole) != 0 || whole.l_type == F_UNLCK) return std::nullopt;
    return whole.l_pid;
}

// Tries every 20 ms. A holder gets SIGUSR1 at once and SIGKILL after 20 seconds; after 40 the wait
// fails.
base::Result<> take(base::Context& parent, const base::Descriptor& lock) {
    const auto hangsFrom = base::Context::Clock::now() + longestShutdown;
    base::Context ctx(parent, 2 * longestShutdown);
    pid_t told = 0;
    for (auto whole = wholeFile(); ::fcntl(lock.Number(), F_SETLK, &whole) != 0;) {
        // Either of these means that another process holds the lock.
        if (errno != EAGAIN && errno != EACCES) return base::Error::System("lock " + lockPath(), errno);
        const auto holder = holderOf(lock).value_or(0);
        // A holder of 0 must not get to kill, which would signal this copy's own process group.
        // `told` keeps the signal to one for each holder.
        if (holder > 0 && holder != told) {
            base::log::Info(fmt::format("terminating other kovowenlo instance {}", holder));
            ::kill(holder, SIGUSR1);
            told = holder;
        } else if (holder > 0 && base::Context::Clock::now() > hangsFrom) {
            base::log::Warn(fmt::format("killing other kovowenlo instance {}, which hangs", holder));
            ::kill(holder, SIGKILL);
        }
        TRY(ctx.Sleep(20ms), "another copy of Kovo Wenlo does not quit");
    }
    return {};
}

}  // namespace

bool AnotherCopyRuns() {
    return holderOf(base::Descriptor(::open(lockPath().c_str(), O_RDONLY | O_CLOEXEC))).has_value();
}

bool SameProgramRuns() {
    return AnotherCopyRuns() && files::ReadRegular(lockPath(), PATH_MAX + 100).value_or("") == ownProgram();
}

bool HandToRunningCopy(const std::string& address) {
    // Without a reader it does not open. So short a line is written in one piece.
    const base::Descriptor pipe(::open(pipePath().c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
    // Cut at the first line break, or at PIPE_BUF - 1 bytes where there is none; with its own line
    // break it is at most PIPE_BUF long.
    const auto line = address.substr(0, std::min<std::size_t>(address.find('\n'), PIPE_BUF - 1)) + '\n';
    return pipe.IsOpen() && ::write(pipe.Number(), line.data(), line.size()) > 0;
}

base::Result<Instance> Instance::TakeOver(base::Context& ctx) {
    TRY(files::MakeFolders(config::SupportFolder(), 0700));
    Instance own;
    // Not truncated at opening: until the lock is taken, the line in it belongs to the running
    // copy.
    own.lock = base::Descriptor(::open(lockPath().c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!own.lock.IsOpen()) return base::Error::System("open " + lockPath(), errno);
    TRY(take(ctx, own.lock));
    const auto program = ownProgram();
    if (::ftruncate(own.lock.Number(), 0) == 0 &&
        ::pwrite(own.lock.Number(), program.data(), program.size(), 0) < 0)
        base::log::Warn("a second start will end this one", {{"file", lockPath()}});

    (void)files::Remove(pipePath());  // there is none at the first start
    // mkfifo fails on a name that exists, hence the removal before it.
    if (::mkfifo(pipePath().c_str(), 0600) != 0) return base::Error::System("make " + pipePath(), errno);
    // For writing too, so that it does not end with each sender.
    own.addresses = base::Descriptor(::open(pipePath().c_str(), O_RDWR | O_CLOEXEC));
    if (!own.addresses.IsOpen()) return base::Error::System("open " + pipePath(), errno);
    return own;
}

base::Result<std::string> Instance::NextAddress(base::Context& ctx) {
    while (!unread.contains('\n')) unread += TRY(base::ReadSome(ctx, addresses.Number()));
    // One read may bring several lines or part of one. From "a\nb" this gives "a" and keeps "b"
    // until its line break comes.
    auto address = unread.substr(0, unread.find('\n'));
    unread.erase(0, address.size() + 1);
    return address;
}

}  // namespace app

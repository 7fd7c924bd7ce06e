// One command in the background. Others begin with background_shells.h.
#pragma once
#include <thread>

#include "assistant/tools/shell/background_shells.h"
#include "assistant/tools/shell/command.h"
#include "base/files/open_file.h"

namespace tools {

// Safe to use from several threads.
class BackgroundShell {
public:
    BackgroundShell(std::string command, std::unique_ptr<base::Terminal> started, files::TemporaryFile log,
                    ShellLimits limits);
    ~BackgroundShell() { Kill(); }

    ShellOutput Read();
    ShellOutput Tail(std::size_t bytes) const;
    std::shared_ptr<base::Terminal> Input() const;  // null once it has ended
    void Kill() { life.Cancel(); }

    const std::string Command;

private:
    void watch();
    void copy(base::Context& ctx, base::Terminal& from);
    std::string awaitEnd(base::Terminal& program);

    const ShellLimits limits;
    files::TemporaryFile log;  // only the watcher and its copier touch its File
    base::Context always, life{always, limits.Time};

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::shared_ptr<base::Terminal> terminal;  // let go at the end, while somebody may still be typing
    std::string output;                        // the newest; up to twice of what is given out
    std::uint64_t unread = 0;                  // may be more than `output` still holds
    bool logComplete = true;
    std::string exitDesc;  // empty while it runs

    std::jthread watcher{[this] { watch(); }};  // last: it has ended before the fields it uses go
};

}  // namespace tools

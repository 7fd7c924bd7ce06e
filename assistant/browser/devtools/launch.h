// Starting the browser's process. It is reached through a pipe: through a port, any user of this machine could
// read its cookies. When the pipe closes the browser ends by itself, so none outlives us.
#pragma once
#include <string>
#include <vector>

#include "assistant/browser/devtools/connection.h"

namespace base {
class Child;
}

namespace browser::devtools {

struct LaunchOptions {
    std::string Program, Profile;
    std::vector<std::string> Flags{};
};

// Belongs to one thread at a time.
class Process {
public:
    // Returns once the browser answers. The two functions are those of Connection::Listen.
    static base::Result<std::unique_ptr<Process>> Launch(base::Context& ctx, const LaunchOptions& options,
                                                         std::function<void(const Event&)> onEvent,
                                                         std::function<void()> onEnd);
    ~Process();  // asks it to close, then kills it

    const std::shared_ptr<Connection>& Link() const { return connection; }
    int Pid() const;

private:
    Process() = default;
    bool endsWithin(std::chrono::milliseconds time);
    void keepLastWords(int descriptor);
    base::Error whyNotStarted(const base::Error& error, const std::string& profile);

    std::unique_ptr<base::Child> child;
    std::shared_ptr<Connection> connection;
    std::string socketFolder;  // the browser's own, among the temporary files; empty when unknown
    base::Context life;
    std::string lastWords;  // errorReader's until it is joined
    std::jthread errorReader;
};

}  // namespace browser::devtools

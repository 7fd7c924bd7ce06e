// Commands that go on after the call that started them, each on a terminal of its own.
#pragma once
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/json/json.h"

namespace tools {

struct ShellInfo {
    std::string ID;
    std::string Command;
    std::string State;  // "running", or how it ended
    bool Running = false;
    std::vector<std::string> URLs;  // of servers on this machine that it has named
};
constexpr auto JsonFields(const ShellInfo&) {
    return json::Fields{
        json::Field("id", &ShellInfo::ID),
        json::Field("command", &ShellInfo::Command),
        json::Field("state", &ShellInfo::State),
        json::Field("running", &ShellInfo::Running),
        json::Field("urls", &ShellInfo::URLs, json::WhenSet),
    };
}

struct ShellOutput {
    std::string Text;
    std::string State;
    std::string LogPath{};
    bool LogComplete = true;
};

struct ShellLimits {
    std::chrono::milliseconds Time = std::chrono::minutes(30);
    std::uint64_t LogBytes = 256u << 20;  // a command that prints without end must not fill the disk
};

inline constexpr base::ErrorKind ErrNoShell{"no background shell"};

class BackgroundShell;

// Those of one chat; they outlive its runs. A shell that has ended keeps its id and its output. Safe to use
// from several threads.
class BackgroundShells {
public:
    explicit BackgroundShells(ShellLimits limits = {});
    ~BackgroundShells();  // kills those that still run, and waits for them

    struct Started {
        std::string ID, LogPath;
    };
    // `logs`: where the chat keeps outputs; empty: among all temporary files.
    base::Result<Started> Start(const std::string& command, const std::string& folder,
                                const std::string& logs = {});
    base::Result<ShellOutput> Read(std::string_view id);  // what has come since the last Read
    // The newest bytes (0: all that are held), whether they were read or not.
    base::Result<ShellOutput> Tail(std::string_view id, std::size_t bytes) const;

    enum class AfterInput { KeepOpen, End };
    // Typed as a line; an empty one is not typed.
    base::Result<> SendInput(base::Context& ctx, std::string_view id, std::string input,
                             AfterInput after = AfterInput::KeepOpen);
    base::Result<std::string> Kill(std::string_view id);  // the answer is for the model

    std::vector<std::string> List() const;  // a line for each
    std::vector<ShellInfo> Describe() const;
    int Running() const;
    void Close();  // kills them all, and starts no more

private:
    base::Result<BackgroundShell*> find(std::string_view id) const;
    std::vector<std::pair<std::string, BackgroundShell*>> all() const;

    const ShellLimits limits;

    // Guarded by mutex. No shell is ever taken out.
    mutable std::mutex mutex;
    int nextID = 0;
    bool closed = false;
    std::map<std::string, std::unique_ptr<BackgroundShell>, std::greater<>> shells;
};

}  // namespace tools

// Other programs: run one to its end with Run, or on a terminal of its own with Terminal::Start.
#pragma once
#include <sys/types.h>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"

namespace base {

inline constexpr ErrorKind ErrNoProgram{"executable file not found in $PATH"};
inline constexpr ErrorKind ErrTooLong{"argument list too long"};  // for the system

struct ProcessOptions {
    std::vector<std::string> Arguments;  // the program's name or path first; never seen by a shell
    std::string Folder{};                // to start in; empty: this process's own
    // "NAME=value", set over this process's environment; "NAME" alone takes the variable out of it.
    std::vector<std::string> Environment{};
    std::vector<int> Descriptors{};  // open files of ours that the program finds as its 3, 4 and so on
    std::string Input{};  // given on standard input, then the end; a program that does not read it is fine
    // Bytes kept of each stream; the rest is read and dropped, so that the program never waits for us.
    std::size_t OutputLimit = 64u << 20;
    // When set, they get each stream's pieces as they come (from Run's thread), and nothing is kept: a
    // program that is stopped has said something too.
    std::function<void(std::string_view)> OnOutput{}, OnErrors{};
    bool JoinErrors = false;  // standard error goes where standard output goes
    // After the program has ended, grandchildren may hold its output open: they get this long.
    std::chrono::milliseconds Grace{500};
    bool KillLate = false;  // when they still hold it then, Run kills the whole group
};

struct ProcessResult {
    int Status = 0;  // the exit status; 128 + the signal's number when one ended it
    int Signal = 0;
    std::string Output;
    std::string Errors;
    bool Truncated = false;
    bool Abandoned = false;  // somebody still held the output open when Grace was over
    bool Escaped = false;    // and goes on, though Run killed the group
};

// Runs the program in a process group of its own and waits. When the Context ends first, the whole group is
// killed and the Context's cause is the error. A status other than 0 is no error here.
Result<ProcessResult> Run(Context& ctx, const ProcessOptions& options);

// Starts a program that outlives us and that nobody waits for (an opener, an application).
Result<> StartDetached(const ProcessOptions& options);

// Where a program's name leads on $PATH; a name with a "/" is taken as it is.
Result<std::string> FindProgram(std::string_view name);

// A program on a pseudo-terminal of its own, as a person's terminal would run it. One thread may read while
// another one writes.
class Terminal {
public:
    struct Size {
        int Columns = 80, Rows = 24;
    };
    static Result<std::unique_ptr<Terminal>> Start(const ProcessOptions& options, Size size);
    virtual ~Terminal() = default;  // kills the group when it still runs

    // All that has arrived, waiting when there is nothing. Empty: the program has ended.
    virtual Result<std::string> Read(Context& ctx) = 0;
    // As typed. Waits while the program reads nothing and its terminal is full.
    virtual Result<> Write(Context& ctx, std::string_view text) = 0;
    virtual Result<> Resize(Size size) = 0;
    virtual pid_t Pid() const = 0;
    virtual Result<int> Wait(Context& ctx) = 0;  // the exit status
    virtual int Signal() = 0;                    // the one that ended it, or 0; only after Wait
    virtual void Kill() = 0;                     // the whole group; harmless after Wait
};

}  // namespace base

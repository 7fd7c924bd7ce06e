// A program that we talk to for a long time, over its standard input and output: a server of some protocol.
#pragma once
#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "base/descriptor.h"
#include "base/process/process.h"
#include "base/turn.h"

namespace base {

class Child;

inline constexpr ErrorKind ErrStopped{"the program was stopped"};

// One thread may read while any others write or stop it.
class PipedProgram {
public:
    // Standard error is always read, so that the program never waits for us. `options.OnErrors` gets its
    // pieces, on a thread of its own, and an empty one at the end.
    static Result<std::unique_ptr<PipedProgram>> Start(const ProcessOptions& options);
    ~PipedProgram();  // stops it without patience

    pid_t Pid() const;
    // All that has arrived, waiting when there is nothing. Empty: its output has ended.
    Result<std::string> Read(Context& ctx);
    // Whole, never mixed with another thread's. Waits while the program reads nothing. When that is given up
    // half-way, its input is closed: it could make no sense of what follows.
    Result<> Write(Context& ctx, std::string_view text);
    // Closes its input, gives it `patience` to end by itself, then kills what is left of it and of its
    // children. Whoever reads or writes gets ErrStopped at once. A second call waits for the first.
    void Stop(std::chrono::milliseconds patience);

private:
    PipedProgram() = default;
    Result<> send(Context& ctx, std::string_view& rest);

    // Fixed once started.
    std::unique_ptr<Child> child;
    std::chrono::milliseconds grace{};
    Descriptor output;

    Context life;
    std::once_flag stopped;

    // Guarded by writing.
    Turn writing;
    Descriptor input;

    std::jthread errorReader;
};

// All that has arrived at a descriptor, waiting when there is nothing. Empty: the end.
Result<std::string> ReadSome(Context& ctx, int descriptor);

}  // namespace base

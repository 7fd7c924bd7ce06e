/*
 * Runs a program to its end in one poll loop on the calling thread, which feeds the input,
 * collects the outputs and watches for the program's end and for cancellation, so that a full pipe
 * in one direction does not hold up the others. Once the program has ended, the outputs are waited
 * for only until latest, with one optional kill of the group and a short second wait. The status
 * is collected after the loop, because the group can be signalled only until then.
 */
#include "base/process/process.h"

#include <fcntl.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>

#include "base/process/child.h"
#include "base/process/pipe_signal.h"

namespace base {
namespace {

constexpr std::chrono::milliseconds killedWithin{500};  // even when the machine is busy

// Our end of one of the program's streams. Never waits; Poll says when there is something to do.
class stream {
public:
    stream() = default;
    explicit stream(Descriptor ours) : end(std::move(ours)) {
        if (end.IsOpen()) ::fcntl(end.Number(), F_SETFL, O_NONBLOCK);
    }
    int Number() const { return end.Number(); }
    bool IsOpen() const { return end.IsOpen(); }

    void Send(std::string_view& rest) {
        auto sent = ::write(end.Number(), rest.data(), rest.size());
        if (sent > 0) rest.remove_prefix(static_cast<std::size_t>(sent));
        // Closing tells the program that its input is over. A broken pipe ends here too and does
        // not fail the run.
        if (rest.empty() || (sent < 0 && errno != EAGAIN && errno != EINTR)) end.Close();
    }
    void Receive(const std::function<void(std::string_view)>& take) {
        char buffer[65536];
        auto count = ::read(end.Number(), buffer, sizeof buffer);
        if (count > 0) take({buffer, static_cast<std::size_t>(count)});
        if (count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR)) end.Close();
    }

private:
    Descriptor end;
};

}  // namespace

Result<ProcessResult> Run(Context& ctx, const ProcessOptions& options) {
    TRY(ctx.Check());
    ProcessResult result;
    auto keepIn = [&](std::string& kept) {
        return [&](std::string_view piece) {
            // Cannot go below zero, as no more than the room is ever appended. With a limit of 10
            // and 8 bytes kept, a piece of 5 adds 2 and sets Truncated.
            auto room = options.OutputLimit - kept.size();
            if (piece.size() > room) result.Truncated = true;
            kept.append(piece.substr(0, room));
        };
    };
    const auto onOutput = options.OnOutput ? options.OnOutput : keepIn(result.Output);
    const auto onErrors = options.OnErrors ? options.OnErrors : keepIn(result.Errors);

    PipeSignalBlocked blocked;
    CancelSignal cancel(ctx, TRY(NewPipe()));
    Pipe inputPipe, outputPipe = TRY(NewPipe()), errorsPipe;
    if (!options.Input.empty()) inputPipe = TRY(NewPipe());
    if (!options.JoinErrors) errorsPipe = TRY(NewPipe());
    auto child = TRY(Child::Start(
        options, {.Input = inputPipe.Read.Number(),
                  .Output = outputPipe.Write.Number(),
                  .Errors = options.JoinErrors ? outputPipe.Write.Number() : errorsPipe.Write.Number()}));
    // Only the program holds its ends now, so that we see when it lets go of them.
    inputPipe.Read.Close();
    outputPipe.Write.Close();
    errorsPipe.Write.Close();
    stream input(std::move(inputPipe.Write)), output(std::move(outputPipe.Read)),
        errors(std::move(errorsPipe.Read));

    // A view into the caller's options that Send shortens from the front; the input itself is not
    // copied.
    std::string_view unsent = options.Input;
    bool killed = false, ended = false;
    auto latest = Context::Clock::time_point::max();  // once it has ended: how long its output is waited for
    while (!ended || output.IsOpen() || errors.IsOpen()) {
        const bool late = result.Abandoned;
        if (!killed && !late && ctx.Cancelled()) {
            child->KillGroup();
            // What a program that has ended by itself has said still holds: only its heirs are too late.
            killed = !ended;
            // Cuts the grace to nothing: the poll below only looks, and what it finds is still
            // read once.
            if (ended) latest = Context::Clock::now();
        }
        // An end or a cancellation stays visible to poll, so each is replaced by -1 once dealt
        // with; otherwise the loop would spin.
        pollfd watched[] = {
            {ended ? -1 : child->Ended(), POLLIN, 0},
            {killed || late ? -1 : cancel.Number(), POLLIN, 0},
            {input.Number(), POLLOUT, 0},
            {output.Number(), POLLIN, 0},
            {errors.Number(), POLLIN, 0},
        };
        // After a kill the context's deadline may have passed and would make each poll return at
        // once, so only latest counts then.
        Poll(watched, killed || late ? latest : std::min(latest, ctx.Deadline()));
        if (watched[2].revents) input.Send(unsent);
        if (watched[3].revents) output.Receive(onOutput);
        if (watched[4].revents) errors.Receive(onErrors);
        if (watched[0].revents) {
            ended = true;
            latest = Context::Clock::now() + options.Grace;
        } else if (ended && Context::Clock::now() >= latest) {
            // Reached once or twice. The first time late is false, and with KillLate the group is
            // killed and gets 500 ms more. If an output is still open after that, late is true,
            // Escaped is set and the loop is left.
            result.Abandoned = true;
            result.Escaped = late;
            if (late || !options.KillLate) break;
            child->KillGroup();
            latest = Context::Clock::now() + killedWithin;
        }
    }
    auto waited = child->Wait();
    result.Status = ExitStatus(waited);
    // A program ended by signal 9 gives Status 137 and Signal 9, which tells it from one that
    // exits with 137 itself.
    result.Signal = WIFSIGNALED(waited) ? WTERMSIG(waited) : 0;
    if (killed) return *ctx.Cause();
    return result;
}

}  // namespace base

/*
 * Keeps a program running with pipes on its standard streams. Read and Write join the caller's
 * context with life, so that Stop wakes both by cancelling life. Writers take turns, and Stop
 * takes a turn as well before it closes the input. A separate thread drains standard error. Waits
 * on a descriptor go through Poll, with a CancelSignal beside it that makes a cancelled context
 * visible there.
 */
#include "base/process/piped_program.h"

#include <system_error>

#include "base/linked_context.h"
#include "base/process/child.h"
#include "base/process/pipe_signal.h"

namespace base {
namespace {

constexpr auto never = Context::Clock::time_point::max();

// Once there is something at `ended` (-1: never), a silence of `grace` counts as the end: grandchildren may
// hold a program's output open for ever.
Result<std::string> readSome(Context& ctx, int descriptor, int ended, std::chrono::milliseconds grace) {
    CancelSignal cancel(ctx, TRY(NewPipe()));
    for (auto latest = never;;) {
        TRY(ctx.Check());
        pollfd watched[] = {{descriptor, POLLIN, 0}, {cancel.Number(), POLLIN, 0}, {ended, POLLIN, 0}};
        Poll(watched, std::min(latest, ctx.Deadline()));
        // Looked at first, so that output already in the pipe is handed over before the program's
        // end counts. When the last writer has gone, read gives 0 and the result is the empty
        // string that means the end.
        if (watched[0].revents) {
            char buffer[65536];
            const auto count = ::read(descriptor, buffer, sizeof buffer);
            if (count >= 0) return std::string(buffer, static_cast<std::size_t>(count));
            if (errno != EAGAIN && errno != EINTR) return Error::System("read", errno);
        } else if (watched[2].revents) {
            // The end stays visible to poll, which would return at once in each round, so it is
            // watched no longer. Both values are local: the next call begins the grace anew.
            ended = -1;
            latest = Context::Clock::now() + grace;
        } else if (Context::Clock::now() >= latest) {
            return std::string();
        }
    }
}

void passOn(std::stop_token stop, int descriptor, const std::function<void(std::string_view)>& take) {
    Context ctx;
    // Turns a stop request into a cancelled context, which wakes a ReadSome that is waiting.
    std::stop_callback link(stop, [&] { ctx.Cancel(); });
    while (true) {
        // An error becomes an empty piece, so it ends the loop just as the end of the stream does.
        const auto piece = ReadSome(ctx, descriptor).value_or("");
        if (take) take(piece);
        if (piece.empty()) return;
    }
}

}  // namespace

Result<std::string> ReadSome(Context& ctx, int descriptor) { return readSome(ctx, descriptor, -1, {}); }

Result<std::unique_ptr<PipedProgram>> PipedProgram::Start(const ProcessOptions& options) {
    auto in = TRY(NewPipe());
    auto out = TRY(NewPipe());
    auto errors = TRY(NewPipe());
    auto child = TRY(Child::Start(
        options, {.Input = in.Read.Number(), .Output = out.Write.Number(), .Errors = errors.Write.Number()}));

    std::unique_ptr<PipedProgram> program(new PipedProgram());
    program->child = std::move(child);
    program->grace = options.Grace;
    program->output = std::move(out.Read);
    program->input = std::move(in.Write);
    ::fcntl(program->input.Number(), F_SETFL, O_NONBLOCK);
    try {
        program->errorReader = std::jthread([from = std::move(errors.Read), take = options.OnErrors](
                                                std::stop_token stop) { passOn(stop, from.Number(), take); });
    } catch (const std::system_error& refused) {  // no more threads
        // Leaving here destroys program, whose destructor stops the child.
        return Error(std::string("watch the program: ") + refused.what());
    }
    return program;
}

PipedProgram::~PipedProgram() { Stop({}); }

pid_t PipedProgram::Pid() const { return child->Pid(); }

Result<std::string> PipedProgram::Read(Context& ctx) {
    LinkedContext work(ctx, life);
    return readSome(work, output.Number(), child->Ended(), grace);
}

Result<> PipedProgram::Write(Context& ctx, std::string_view text) {
    LinkedContext work(ctx, life);
    const auto held = TRY(writing.Take(work));
    // Stop may have cancelled life while we waited for the turn. Asked before the input is looked
    // at, this gives ErrStopped and not a broken pipe.
    TRY(work.Check());
    if (!input.IsOpen()) return Error::System("write", EPIPE);
    auto rest = text;
    const auto sent = send(work, rest);
    // The rest is shorter only when some bytes went out. A failure before the first byte leaves
    // the input open for the next writer.
    if (!sent && rest.size() != text.size()) input.Close();
    return sent;
}

Result<> PipedProgram::send(Context& ctx, std::string_view& rest) {
    PipeSignalBlocked blocked;
    while (!rest.empty()) {
        const auto count = ::write(input.Number(), rest.data(), rest.size());
        if (count >= 0) {
            rest.remove_prefix(static_cast<std::size_t>(count));
            continue;
        }
        if (errno != EAGAIN && errno != EINTR) return Error::System("write", errno);
        // Made only when a write could not go on, so that a text that fits needs no extra pipe.
        CancelSignal cancel(ctx, TRY(NewPipe()));
        pollfd watched[] = {{input.Number(), POLLOUT, 0}, {cancel.Number(), POLLIN, 0}};
        Poll(watched, ctx.Deadline());
        TRY(ctx.Check());
    }
    return {};
}

void PipedProgram::Stop(std::chrono::milliseconds patience) {
    std::call_once(stopped, [&] {
        // Has to come first: a writer stuck on a full pipe would keep its turn, and the next step
        // would wait for it.
        life.Cancel(ErrStopped);
        Context unlimited;  // the writer is leaving
        if (const auto held = writing.Take(unlimited)) input.Close();

        const auto latest = Context::Clock::now() + patience;
        pollfd end{child->Ended(), POLLIN, 0};
        while (!end.revents && Context::Clock::now() < latest) Poll({&end, 1}, latest);
        // Also when the program ended by itself, since its children may still run in the group. It
        // must precede Wait, after which KillGroup does nothing.
        child->KillGroup();
        child->Wait();
    });
}

}  // namespace base

/*
 * Carries messages as lines, either to a program that it starts or over two open descriptors.
 * lineTransport does the common work: Receive cuts the pieces from read into lines and queues
 * them, Send adds the line feed, and the derived classes supply read and write. What a program
 * writes to its standard error passes through serverLog into the log and into `complaints`, from
 * which LastWords takes it. Close cancels `life` first, and then a program is stopped.
 */
#include "mcp/wire/stdio.h"

#include <deque>
#include <mutex>

#include "base/lines.h"
#include "base/linked_context.h"
#include "base/log.h"
#include "base/process/console.h"
#include "base/process/pipe_signal.h"
#include "base/process/piped_program.h"
#include "base/queue.h"
#include "base/text.h"
#include "config/child_environment.h"

namespace mcp {
namespace {

// Given to the program when it is stopped, so Close may take this long.
constexpr std::chrono::seconds timeToExit{3};
constexpr std::size_t longestLogLine = 1u << 20, keptComplaints = 5, longestComplaint = 300;

// Send may be called while another thread receives, but Receive belongs to one thread, since its
// buffers have no lock.
class lineTransport : public Transport {
public:
    base::Result<> Send(base::Context& ctx, std::string_view message) final {
        TRY(life.Check());
        TRY(ctx.Check());
        // The line feed is what ends a message, so the message itself must not contain one, or the
        // other side would see two.
        const auto written = write(ctx, std::string(message) + '\n');
        // If Close came during the write, the caller learns of that and not of the broken pipe it
        // led to.
        if (!written) TRY(life.Check());
        return written;
    }

    base::Result<std::string> Receive(base::Context& ctx) final {
        base::LinkedContext work(ctx, life);
        TRY(work.Check());
        // A loop, because a piece may hold only half a line or blank lines. What is queued goes
        // out before `end` is reported, and `end` then stays for later calls.
        while (ready.empty()) {
            if (end) return *end;
            // A failed read returns at once without setting `end`, so after a cancelled wait the
            // next Receive goes on with the half line kept in `lines`.
            take(TRY(read(work)));
        }
        auto message = std::move(ready.front());
        ready.pop_front();
        return message;
    }

    void Close() override { life.Cancel(ErrTransportClosed); }

private:
    virtual base::Result<std::string> read(base::Context& ctx) = 0;  // empty: the end
    virtual base::Result<> write(base::Context& ctx, std::string_view line) = 0;

    void take(std::string_view piece) {
        auto keep = [&](std::string_view line) {
            // Blank lines are no messages. The text is copied, as the piece is gone after this
            // call.
            if (const auto message = text::Trim(line); !message.empty()) ready.emplace_back(message);
            return true;
        };
        if (piece.empty()) {
            // A last line without a line feed still counts: "a\nb" and then the end gives a and b.
            lines.Finish(keep);
            end = ErrEndOfInput;
        } else if (!lines.Take(piece, keep)) {
            // A line over the limit ends the input for good, since what follows would start in the
            // middle of a message.
            end = MessageTooLong();
        }
    }

    base::Context life;

    // Of the thread that receives.
    base::Lines lines{LongestMessage - 1};  // its line feed counts
    std::deque<std::string> ready;
    std::optional<base::Error> end;
};

// The last lines of a server's standard error: why it does not start. Safe to use from several threads.
class complaints {
public:
    void Add(std::string_view line) {
        std::lock_guard lock(mutex);
        // Cut first, so that a huge line takes no more room than others.
        lines.emplace_back(text::CutBytes(line, longestComplaint));
        // The oldest goes, so with seven lines the third to the seventh remain.
        if (lines.size() > keptComplaints) lines.pop_front();
    }
    void End() { ended.Close(); }
    // Of a program that has been stopped. Its children may hold its standard error open.
    std::string Text() {
        // A context of its own, so that the wait does not depend on a caller who may already have
        // given up. The last lines can arrive after the program has ended, hence the wait, but
        // after a second whatever is there must do.
        base::Context root;
        base::Context moment(root, std::chrono::seconds(1));
        (void)ended.Pop(moment);
        std::lock_guard lock(mutex);
        return text::Join({lines.begin(), lines.end()}, "\n");
    }

private:
    base::Queue<bool> ended{0};  // only ever closed
    std::mutex mutex;
    std::deque<std::string> lines;
};

// Takes a server's standard error into the log, up to a line that is too long.
class serverLog {
public:
    // `kept` is shared because the transport reads what this handler collects, and either may
    // outlive the other.
    serverLog(std::string command, std::shared_ptr<complaints> kept)
        : command(std::move(command)), kept(std::move(kept)) {}

    void operator()(std::string_view piece) {
        auto write = [&](std::string_view line) {
            if (const auto message = text::Trim(line); !message.empty()) {
                base::log::Debug("mcp server log", {{"command", command}, {"message", message}});
                kept->Add(message);
            }
            return true;
        };
        // An empty piece is the end. After a flood the unfinished line is dropped, but End must
        // still be called, or Text would wait its full second.
        if (piece.empty()) {
            if (!flooded) lines.Finish(write);
            kept->End();
        } else if (!flooded) {
            // Once a line was too long, later pieces are ignored for good.
            flooded = !lines.Take(piece, write);
        }
    }

private:
    std::string command;
    std::shared_ptr<complaints> kept;
    base::Lines lines{longestLogLine};
    bool flooded = false;
};

// A transport that owns the program at its other end.
class programTransport : public lineTransport {
public:
    programTransport(std::unique_ptr<base::PipedProgram> program, std::shared_ptr<complaints> kept)
        : program(std::move(program)), kept(std::move(kept)) {}

    std::string LastWords() const override { return kept->Text(); }

    void Close() override {
        // Cancelled before the program stops, so that a waiting Receive is released and a failing
        // Send reports the closing.
        lineTransport::Close();
        program->Stop(timeToExit);
    }

private:
    base::Result<std::string> read(base::Context& ctx) override { return program->Read(ctx); }
    base::Result<> write(base::Context& ctx, std::string_view line) override {
        TRY(program->Write(ctx, line), "mcp: writing to server");
        return {};
    }

    const std::unique_ptr<base::PipedProgram> program;
    const std::shared_ptr<complaints> kept;
};

// Speaks over descriptors that belong to the caller: it does not close them.
class ioTransport : public lineTransport {
public:
    ioTransport(int input, int output) : input(input), output(output) {}

private:
    base::Result<std::string> read(base::Context& ctx) override { return base::ReadSome(ctx, input); }
    // The context is not consulted, as Send has checked it just before. A line once begun is not
    // cut short for it.
    base::Result<> write(base::Context&, std::string_view line) override {
        // Writing to a closed pipe raises SIGPIPE, which by default ends the process. Blocked, it
        // leaves an ordinary error to return.
        base::PipeSignalBlocked blocked;
        // Keeps lines whole when several threads send at once.
        std::lock_guard lock(writing);
        return base::Print(output, line);
    }

    const int input, output;
    std::mutex writing;
};

}  // namespace

base::Result<std::unique_ptr<Transport>> NewStdioTransport(
    const std::string& command, const std::vector<std::string>& arguments,
    const std::map<std::string, std::string>& environment, const std::string& folder) {
    if (text::Trim(command).empty()) return base::Error("mcp: stdio server needs a command");
    // Made before the start, because the handler for standard error needs it from the first line
    // on.
    const auto kept = std::make_shared<complaints>();
    base::ProcessOptions options{
        .Arguments = {command}, .Folder = folder, .OnErrors = serverLog(command, kept)};
    // The command comes first, as a program expects its own name there: "srv" with "-v" gives srv,
    // -v.
    options.Arguments.insert(options.Arguments.end(), arguments.begin(), arguments.end());
    for (const auto& [name, value] : environment) options.Environment.push_back(name + "=" + value);
    // Comes after the caller's variables were added, so they go through the filter as well.
    options.Environment = config::WithoutSecrets(std::move(options.Environment));
    auto program = TRY(base::PipedProgram::Start(options), "mcp: starting " + command);
    return std::make_unique<programTransport>(std::move(program), kept);
}

std::unique_ptr<Transport> NewIOTransport(int input, int output) {
    return std::make_unique<ioTransport>(input, output);
}

}  // namespace mcp

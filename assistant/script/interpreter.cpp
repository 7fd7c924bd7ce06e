#include "assistant/script/interpreter.h"

#include <fmt/format.h>

#include "assistant/script/wire.h"
#include "base/files/files.h"
#include "base/process/piped_program.h"
#include "base/text.h"
#include "platform/memory.h"
#include "platform/system.h"

namespace script {
namespace {

using namespace std::chrono_literals;

// A script takes more than a gigabyte a second.
constexpr auto timeBetweenWeighings = 10ms;
constexpr std::size_t longestReply = 8 * TextLimit;  // JSON writes some bytes as six

base::Result<std::unique_ptr<base::PipedProgram>> startHelper(std::string program) {
    if (program.empty()) {
        // Both programs lie one folder below the bundle's Contents.
        const auto own = TRY(files::Resolve(TRY(platform::OwnPath())));
        program = files::Join(files::Folder(own), "../Resources/kovowenlo-script");
    }
    return base::PipedProgram::Start({.Arguments = {program}});
}

std::string limited(std::string output) {
    if (output.size() <= TextLimit) return output;
    return std::string(text::CutBytes(output, TextLimit)) + "\n… (output truncated)";
}

}  // namespace

Interpreter::Interpreter(Options options) : options(std::move(options)) {}
Interpreter::~Interpreter() = default;

base::Result<std::string> Interpreter::Evaluate(base::Context& ctx, std::string_view code) {
    TRY(ctx.Check());
    const auto held = TRY(turn.Take(ctx));
    if (!helper) helper = TRY(startHelper(options.Helper), "the JavaScript interpreter is not available");

    auto reply = exchange(ctx, code);
    if (!reply) {
        helper.reset();
        return base::Error(reply.error().Text() +
                           "; the interpreter's state is lost, and the next call starts a new one");
    }
    if (reply->Interrupted)
        return base::Error(fmt::format("evaluation exceeded {} and was interrupted; state is preserved",
                                       base::DurationText(options.TimeLimit)));
    if (reply->Thrown) return base::Error("javascript error: " + limited(std::move(reply->Text)));
    return limited(std::move(reply->Text));
}

// After an error the helper is of no more use.
base::Result<Reply> Interpreter::exchange(base::Context& ctx, std::string_view code) {
    // Not the caller's Context: half a line would cost the state, and the helper takes it all at once.
    base::Context unhurried;
    base::Context sending(unhurried, options.TimeLimit + options.Patience);
    TRY(helper->Write(sending, json::Write(code) + "\n"), "the script could not be handed over");

    std::string line;
    base::Context running(ctx, options.TimeLimit);
    TRY(readLine(running, line));
    if (!line.ends_with('\n')) {
        base::Context stopping(unhurried, options.Patience);
        TRY(helper->Write(stopping, "\n"), "the script could not be interrupted");
        TRY(readLine(stopping, line));
    }
    if (!line.ends_with('\n'))
        return base::Error(fmt::format("evaluation exceeded {} and could not be interrupted",
                                       base::DurationText(options.TimeLimit)));
    return json::Read<Reply>(line);
}

// Until the line is whole or the Context ends.
base::Result<> Interpreter::readLine(base::Context& ctx, std::string& line) {
    while (!line.ends_with('\n') && !ctx.Cancelled()) {
        base::Context moment(ctx, timeBetweenWeighings);
        const auto piece = helper->Read(moment);
        if (platform::ResidentBytes(helper->Pid()) > options.MemoryLimit)
            return base::Error(fmt::format("evaluation took more than {} MiB of memory and was stopped",
                                           options.MemoryLimit >> 20));
        if (!piece && moment.Cancelled()) continue;
        if (!piece || piece->empty() || line.size() > longestReply)
            return base::Error("the interpreter crashed");
        line += *piece;
    }
    return {};
}

}  // namespace script

#include "assistant/tools/shell/background_shell.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <system_error>

#include "assistant/tools/args/workspace.h"
#include "base/files/open_file.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t ringBytes = 256'000;

std::string_view lastBytes(std::string_view text, std::uint64_t bytes) {
    return text.substr(text.size() - std::min<std::uint64_t>({bytes, ringBytes, text.size()}));
}

// The bytes at the end that begin a character whose rest is still to come.
std::size_t unfinishedBytes(std::string_view text) {
    for (std::size_t count = 1; count <= std::min<std::size_t>(3, text.size()); count++) {
        const auto byte = static_cast<unsigned char>(text[text.size() - count]);
        const auto announced = static_cast<std::size_t>(std::countl_one(byte));
        if (announced != 1) return announced > count && announced <= 4 ? count : 0;
    }
    return 0;
}

}  // namespace

BackgroundShell::BackgroundShell(std::string command, std::unique_ptr<base::Terminal> started,
                                 files::TemporaryFile log, ShellLimits limits)
    : Command(std::move(command)), limits(limits), log(std::move(log)), terminal(std::move(started)) {}

ShellOutput BackgroundShell::Read() {
    std::lock_guard lock(mutex);
    auto fresh = lastBytes(output, unread);
    const auto omitted = unread - fresh.size();
    unread = exitDesc.empty() ? unfinishedBytes(fresh) : 0;
    fresh.remove_suffix(unread);

    auto told = text::ToUtf8(fresh);
    if (omitted > 0)
        told.insert(0, fmt::format("[{} bytes of older output overflowed this buffer]\n", omitted));
    return {std::move(told), exitDesc.empty() ? "still running" : exitDesc, log.Path, logComplete};
}

ShellOutput BackgroundShell::Tail(std::size_t bytes) const {
    std::lock_guard lock(mutex);
    return {text::ToUtf8(lastBytes(output, bytes == 0 ? ringBytes : bytes)),
            exitDesc.empty() ? "running" : exitDesc};
}

std::shared_ptr<base::Terminal> BackgroundShell::Input() const {
    std::lock_guard lock(mutex);
    return terminal;
}

void BackgroundShell::watch() {
    const auto program = Input();
    std::string end;
    try {
        base::Context copying;
        const std::jthread copier([&] {
            copy(copying, *program);
            copying.Cancel();
        });
        end = awaitEnd(*program);
        (void)copying.Sleep(WaitDelay);  // over at once when all output is in
        copying.Cancel();
    } catch (const std::system_error& refused) {  // no more threads
        end = std::string("failed: ") + refused.what();
    }
    log.File.Close();
    std::lock_guard lock(mutex);
    exitDesc = std::move(end);
    terminal = nullptr;
}

std::string BackgroundShell::awaitEnd(base::Terminal& program) {
    const auto status = program.Wait(life);
    if (status && *status == 0) return "exited successfully";
    if (status) return fmt::format("exited with code {}", program.Signal() != 0 ? -1 : *status);

    program.Kill();
    (void)program.Wait(always);  // its status is that of the kill
    if (status.error().Is(base::ErrDeadline))
        return fmt::format("killed after the {} background time limit", base::DurationText(limits.Time));
    return status.error().Is(base::ErrCancelled) ? "killed" : "failed: " + status.error().Text();
}

void BackgroundShell::copy(base::Context& ctx, base::Terminal& from) {
    std::uint64_t total = 0;
    bool logging = true;
    while (!ctx.Cancelled()) {
        const auto piece = from.Read(ctx).value_or("");
        if (piece.empty()) return;
        total += piece.size();
        logging = logging && total <= limits.LogBytes && files::WriteAll(log.File.Number(), log.Path, piece);

        std::lock_guard lock(mutex);
        logComplete = logging;
        output += piece;
        unread += piece.size();
        if (output.size() > 2 * ringBytes) output.erase(0, output.size() - ringBytes);
    }
}

}  // namespace tools

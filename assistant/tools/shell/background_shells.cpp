#include "assistant/tools/shell/background_shells.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "assistant/saved_outputs.h"
#include "assistant/tools/shell/background_shell.h"
#include "assistant/tools/shell/classification.h"
#include "base/files/files.h"
#include "base/files/open_file.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr base::Terminal::Size terminalSize{.Columns = 120, .Rows = 40};
constexpr std::chrono::seconds typingLimit{10};  // a program that reads nothing lets its terminal fill up
constexpr std::string_view endOfInput = "\x04";

std::vector<std::string> detectLocalURLs(std::string output) {
    // On a terminal servers colour their address, and often its port apart.
    static const RE2 colours(R"(\x1b\[[0-9;]*[A-Za-z])");
    static const RE2 localURLPattern(
        R"((https?://(?:localhost|127\.0\.0\.1|0\.0\.0\.0)(?::\d+)?(?:/[^\s"'\)\]]*)?))");
    RE2::GlobalReplace(&output, colours, "");

    std::vector<std::string> urls;
    re2::StringPiece rest(output);
    for (std::string url; RE2::FindAndConsume(&rest, localURLPattern, &url);) {
        url = text::ReplaceAll(text::TrimAny(url, ".,;"), "0.0.0.0", "localhost");
        if (std::ranges::find(urls, url) == urls.end()) urls.push_back(url);
    }
    return urls;
}

}  // namespace

BackgroundShells::BackgroundShells(ShellLimits limits) : limits(limits) {}

BackgroundShells::~BackgroundShells() { Close(); }

base::Result<BackgroundShells::Started> BackgroundShells::Start(const std::string& command,
                                                                const std::string& folder,
                                                                const std::string& logs) {
    const auto process = NewBashCommand(command, folder, ApprovalOf(command));
    // Held while it starts, so that Close misses none.
    std::lock_guard lock(mutex);
    if (closed) return base::Error("the session is closing; no new background commands can start");
    auto log = logs.empty() ? files::MakeTemporaryFile("kovowenlo-bg-shell-", ".log")
                            : assistant::NewSavedOutput(logs, "shell");
    if (!log) return log.error().Wrap("creating the background log file");
    Started started{fmt::format("shell-{}", ++nextID), log->Path};
    auto terminal = base::Terminal::Start(process, terminalSize);
    if (!terminal) {
        (void)files::Remove(log->Path);  // only an empty leftover
        return terminal.error().Wrap("starting the command");
    }
    shells.emplace(started.ID,
                   std::make_unique<BackgroundShell>(command, *std::move(terminal), *std::move(log), limits));
    return started;
}

base::Result<ShellOutput> BackgroundShells::Read(std::string_view id) {
    const auto shell = find(id);
    if (shell) return (*shell)->Read();
    return shell.error().WithText(shell.error().Text() +
                                  "; it may never have started or was already reported as finished");
}

base::Result<ShellOutput> BackgroundShells::Tail(std::string_view id, std::size_t bytes) const {
    return TRY(find(id))->Tail(bytes);
}

base::Result<> BackgroundShells::SendInput(base::Context& ctx, std::string_view id, std::string input,
                                           AfterInput after) {
    const auto terminal = TRY(find(id))->Input();
    if (!terminal)
        return base::Error(fmt::format("{} has already finished; its input cannot be written to", id));
    if (!input.empty() && !input.ends_with('\n')) input += '\n';
    if (after == AfterInput::End) input += endOfInput;

    base::Context limited(ctx, typingLimit);
    auto typed = terminal->Write(limited, input);
    if (!typed && typed.error().Is(base::ErrDeadline))
        typed = base::Error("the program does not read its input");
    TRY(typed, fmt::format("writing to {}", id));
    return {};
}

base::Result<std::string> BackgroundShells::Kill(std::string_view id) {
    auto* shell = TRY(find(id));
    shell->Kill();
    return fmt::format("Requested termination of {} ({}). Check bash_output for its final output.", id,
                       DescribeCommand(shell->Command));
}

std::vector<std::string> BackgroundShells::List() const {
    std::vector<std::string> lines;
    for (const auto& shell : Describe())
        lines.push_back(fmt::format("{}: {} ({})", shell.ID, DescribeCommand(shell.Command), shell.State));
    return lines;
}

std::vector<ShellInfo> BackgroundShells::Describe() const {
    std::vector<ShellInfo> described;
    for (const auto& [id, shell] : all()) {
        auto held = shell->Tail(0);
        described.push_back(
            {id, shell->Command, held.State, held.State == "running", detectLocalURLs(std::move(held.Text))});
    }
    return described;
}

int BackgroundShells::Running() const {
    return static_cast<int>(
        std::ranges::count_if(all(), [](const auto& each) { return each.second->Input() != nullptr; }));
}

void BackgroundShells::Close() {
    {
        std::lock_guard lock(mutex);
        closed = true;
    }
    for (const auto& [id, shell] : all()) shell->Kill();
}

base::Result<BackgroundShell*> BackgroundShells::find(std::string_view id) const {
    std::lock_guard lock(mutex);
    const auto found = shells.find(text::Trim(id));
    if (found == shells.end()) return base::Error(ErrNoShell, "no background shell " + text::Quote(id));
    return found->second.get();
}

std::vector<std::pair<std::string, BackgroundShell*>> BackgroundShells::all() const {
    std::lock_guard lock(mutex);
    std::vector<std::pair<std::string, BackgroundShell*>> snapshot;
    for (const auto& [id, shell] : shells) snapshot.emplace_back(id, shell.get());
    return snapshot;
}

}  // namespace tools

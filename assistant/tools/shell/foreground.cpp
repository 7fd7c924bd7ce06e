#include "assistant/tools/shell/foreground.h"

#include <fmt/format.h>

#include <climits>

#include "assistant/tools/args/workspace.h"
#include "assistant/tools/shell/command.h"
#include "assistant/tools/shell/sandbox.h"
#include "assistant/truncate.h"
#include "base/files/folders.h"
#include "base/files/open_file.h"
#include "base/text.h"
#include "net/server/server.h"

namespace tools {
namespace {

constexpr std::size_t maxStreamBytes = 60'000;

// Keeps the start of a stream and counts the rest.
class boundedOutput {
public:
    void Write(std::string_view piece) {
        // A few bytes more tell whether the limit cuts through a character.
        kept += piece.substr(0, maxStreamBytes + 3 - kept.size());
        length += piece.size();
    }

    std::string String(std::string_view label) const {
        const auto shown = text::CutBytes(kept, maxStreamBytes);
        if (shown.size() == length) return text::ToUtf8(shown);
        return text::ToUtf8(shown) + assistant::TruncMarker(label, std::ssize(shown), 0,
                                                            static_cast<std::int64_t>(length - shown.size()),
                                                            false, "");
    }

private:
    std::string kept;
    std::uint64_t length = 0;
};

// Empty for a command that went well.
base::Result<std::string> endMessage(const base::Context& ctx, const base::Result<base::ProcessResult>& ended,
                                     std::chrono::milliseconds limit) {
    if (ended && ended->Status == 0 && !ended->Abandoned) return "";
    if (const auto cause = ctx.Cause()) {
        if (cause->Is(base::ErrDeadline))
            return fmt::format(
                "Error: command timed out after {}, the longest that one may take. What needs more runs "
                "with run_in_background.",
                base::DurationText(limit));
        // For an update, for one. A model that thinks the person has stopped it does not go on.
        if (cause->Is(net::ErrServerClosed))
            return "Kovo Wenlo was closed while this ran; the user has not stopped it.\nError: command was "
                   "canceled";
        return "Error: command was canceled";
    }
    if (!ended) return ended.error().Wrap("executing command");
    std::vector<std::string> lines;
    if (ended->Status != 0)
        lines.push_back(fmt::format("Exit code: {}", ended->Signal != 0 ? -1 : ended->Status));
    if (ended->Abandoned)
        lines.push_back("Error: command output pipes did not close after " + base::DurationText(WaitDelay));
    return text::Join(lines, "\n");
}

base::Result<std::string> bashResult(base::Context& ctx, base::ProcessOptions process,
                                     std::chrono::milliseconds limit) {
    boundedOutput output, errors;
    process.OnOutput = [&](std::string_view piece) { output.Write(piece); };
    process.OnErrors = [&](std::string_view piece) { errors.Write(piece); };
    // Nobody is there to use an editor: "git rebase --continue" would wait in one until its time is up.
    process.Environment.emplace_back("GIT_EDITOR=true");
    base::Context limited(ctx, limit);
    const auto ended = base::Run(limited, process);
    const auto message = TRY(endMessage(limited, ended, limit));

    auto told = output.String("stdout");
    auto add = [&](std::string_view separator, const std::string& part) {
        told.append(told.empty() ? "" : separator).append(part);
    };
    if (const auto said = errors.String("stderr"); !said.empty()) add("\n", "stderr:\n" + said);
    if (!message.empty()) add("\n\n", message);
    return told.empty() ? "(no output)" : told;
}

base::Result<std::string> runWrapped(base::Context& ctx, const std::string& command, const std::string& folder,
                                     const std::string& placeFile, const ForegroundOptions& options) {
    // ">|": the command may have set noclobber.
    auto script = fmt::format("{}\n__kovowenlo_status=$?\npwd -P >| {}\nexit $__kovowenlo_status", command,
                              text::ShellQuote(placeFile));
    if (!options.Sandboxed)
        return bashResult(ctx, NewBashCommand(std::move(script), folder, ApprovalOf(command)),
                          options.TimeLimit);

    const auto sandboxed = WrapCommandInSandbox(NewBashCommand(std::move(script), folder, Approval::NotNeeded),
                                                {.Workspace = folder, .Writable = {placeFile}});
    if (!sandboxed) return base::Error("the sandbox could not be applied, so this command was not run");
    return bashResult(ctx, sandboxed->Process, options.TimeLimit);
}

// Empty when the command ended the shell by itself.
std::string readFinalWorkingDir(const std::string& placeFile) {
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    const auto content = files::ReadRegular(placeFile, PATH_MAX).value_or("");
    const auto named = text::Trim(
        std::string_view(content).substr(content.starts_with(byteOrderMark) ? byteOrderMark.size() : 0));
    if (named.empty()) return {};
    const auto folder = files::Clean(named);
    return files::IsFolder(folder) ? folder : "";
}

std::string canonicalDir(std::string_view path) {
    path = text::Trim(path);
    return path.empty() ? "" : CanonicalPath(path).value_or(files::Clean(path));
}

}  // namespace

base::Result<assistant::ToolResult> RunInForeground(base::Context& ctx, const assistant::ToolContext& at,
                                                    const std::string& command,
                                                    const ForegroundOptions& options) {
    const auto placeFile = TRY(files::MakeTemporaryFile("kovowenlo-agent-cwd-")).Path;
    const auto told = runWrapped(ctx, command, at.Shell(), placeFile, options);
    const auto finalDir = readFinalWorkingDir(placeFile);
    (void)files::Remove(placeFile);  // the command may have cleared it away itself
    // Of calls that run side by side, one that stayed must not take the shell back from where another went.
    const bool moved = canonicalDir(finalDir) != canonicalDir(at.Shell());
    return assistant::ToolResult{.Content = TRY(told) + ShellPlaceNote(at, finalDir),
                                 .WorkingDir = moved ? finalDir : ""};
}

std::string ShellPlaceNote(const assistant::ToolContext& at, const std::string& finalDir) {
    const auto working = canonicalDir(at.WorkingDir), start = canonicalDir(at.Shell()),
               end = canonicalDir(finalDir);
    if (working.empty() || end.empty()) return {};
    if (end == working) return start == end ? "" : "\n\n[The shell is back in the working directory.]";
    const auto inside = RelativeIfInside(working, end);
    const auto place = inside ? *inside + "/ (inside the working directory)" : end;
    if (end == start) return fmt::format("\n\n[This ran in {}, where an earlier cd left the shell.]", place);
    return fmt::format("\n\n[The shell is now in {}; the next command starts there.]", place);
}

}  // namespace tools

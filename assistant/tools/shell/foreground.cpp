#include "assistant/tools/shell/foreground.h"

#include <fmt/format.h>

#include <algorithm>
#include <climits>

#include "assistant/tool_batch.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/shell/command.h"
#include "assistant/tools/shell/output.h"
#include "assistant/tools/shell/private_places.h"
#include "assistant/tools/shell/sandbox.h"
#include "base/files/folders.h"
#include "base/files/open_file.h"
#include "base/hold.h"
#include "base/text.h"
#include "net/server/server.h"

namespace tools {
namespace {

// What can't be seen in there may have been told as not being there.
constexpr std::string_view ranInSandbox =
    "\n\n[Ran in the sandbox: no writes, no network, no credentials or files that the user's rules keep back, "
    "no other programs to be seen, no devices to be opened but a GPU; the user's groups, and the owners of "
    "others' files, show as nobody. If that changed its answer, call it with \"sandbox\": false, and the user "
    "is asked.]";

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
    if (!ended && ended.error().Is(base::ErrTooLong))
        return base::Error(
            "the command is too long for this system; put the long text into a file with write, and "
            "name that file in the command");
    if (!ended) return ended.error().Wrap("executing command");
    std::vector<std::string> lines;
    if (ended->Status != 0)
        lines.push_back(fmt::format("Exit code: {}", ended->Signal != 0 ? -1 : ended->Status));
    if (ended->Abandoned)
        lines.push_back(
            fmt::format("Error: command output pipes did not close after {}. What it had left running {}. Use "
                        "run_in_background for what keeps running.",
                        base::DurationText(WaitDelay),
                        ended->Escaped ? "has detached itself and still runs: end it first" : "was stopped"));
    return text::Join(lines, "\n");
}

base::Result<assistant::ToolResult> bashResult(base::Context& ctx, base::ProcessOptions process,
                                               const std::string& outputs, std::chrono::milliseconds limit) {
    CommandOutput output(outputs);
    process.OnOutput = [&](std::string_view piece) { output.Write(piece); };
    process.OnErrors = [&](std::string_view piece) { output.WriteError(piece); };
    // Nobody is there to use an editor: "git rebase --continue" would wait in one until its time is up.
    process.Environment.emplace_back("GIT_EDITOR=true");
    base::Context limited(ctx, limit);
    const auto ended = base::Run(limited, process);
    if (ended && ended->Status != 0) assistant::ToolBatchFrom(ctx)->NoteFailedCommand();
    return output.Result(TRY(endMessage(limited, ended, limit)));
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

base::Result<assistant::ToolResult> runWrapped(base::Context& ctx, const std::string& command,
                                               const assistant::ToolContext& at, const std::string& placeFile,
                                               const ForegroundOptions& options) {
    const auto& folder = at.Shell();
    // ">|": the command may have set noclobber.
    auto script = fmt::format("{}\n__kovowenlo_status=$?\npwd -P >| {}\nexit $__kovowenlo_status", command,
                              text::ShellQuote(placeFile));
    if (!options.Sandboxed)
        return bashResult(ctx, NewBashCommand(std::move(script), folder, ApprovalOf(command)), at.Outputs,
                          options.TimeLimit);

    // Even to read much, a here-document or `sort` needs a temporary file.
    const auto scratch = TRY(files::MakeTemporaryFolder("kovowenlo-sandbox-*"));
    const base::Hold leftovers([&] { (void)files::RemoveAll(scratch); });
    auto visible = TRY(VisiblePlaces(ctx, at));
    auto process = NewBashCommand(std::move(script), folder, Approval::Sandboxed);
    process.Environment.push_back("TMPDIR=" + scratch);
    // It ends where it can't write down what it finds. All else would compile everything anew, each time.
    if (command.contains("go list")) process.Environment.push_back("GOCACHE=" + scratch + "/go");
    const auto sandboxed = WrapCommandInSandbox(
        std::move(process),
        {.Workspace = folder, .Writable = {placeFile}, .Scratch = scratch, .Visible = std::move(visible)});
    if (!sandboxed) return base::Error("the sandbox could not be applied, so this command was not run");
    auto result = bashResult(ctx, sandboxed->Process, at.Outputs, options.TimeLimit);
    // A script can write there that the shell is among the credentials, and these aren't hidden from a shell
    // that stands in them.
    if (PrivateFilesAt(at).Of(canonicalDir(readFinalWorkingDir(placeFile))) == assistant::Privacy::Private)
        (void)files::Remove(placeFile);
    return result;
}

}  // namespace

base::Result<assistant::ToolResult> RunInForeground(base::Context& ctx, const assistant::ToolContext& at,
                                                    const std::string& command,
                                                    const ForegroundOptions& options) {
    const auto placeFile = TRY(files::MakeTemporaryFile("kovowenlo-agent-cwd-")).Path;
    auto ran = runWrapped(ctx, command, at, placeFile, options);
    const auto finalDir = readFinalWorkingDir(placeFile);
    (void)files::Remove(placeFile);  // the command may have cleared it away itself
    // Of calls that run side by side, one that stayed must not take the shell back from where another went.
    const bool moved = canonicalDir(finalDir) != canonicalDir(at.Shell());
    auto result = TRY(std::move(ran));
    result.Content += ShellPlaceNote(at, finalDir);
    if (options.Sandboxed) result.Content += ranInSandbox;
    if (moved) result.WorkingDir = finalDir;
    return result;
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

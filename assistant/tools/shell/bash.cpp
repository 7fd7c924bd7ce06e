#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <mutex>

#include "assistant/prechecked.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/shell/background_shells.h"
#include "assistant/tools/shell/classification.h"
#include "assistant/tools/shell/foreground.h"
#include "assistant/tools/shell/named_paths.h"
#include "assistant/tools/shell/private_places.h"
#include "assistant/tools/shell/read_only.h"
#include "assistant/tools/shell/refusal.h"
#include "assistant/tools/shell/sandbox.h"
#include "assistant/tools/shell/tools.h"
#include "base/files/files.h"
#include "base/text.h"

namespace tools {
namespace {

// Otherwise no command could ever start again. This one was meant for that folder and must run in no other.
std::optional<ToolResult> leaveVanishedFolder(const ToolContext& at) {
    if (at.ShellDir.empty() || files::Exists(at.ShellDir) || !files::Exists(at.WorkingDir)) return std::nullopt;
    return ToolResult{
        .Content = fmt::format("Error: the shell's folder {} no longer exists, so this command was not run{}",
                               at.ShellDir, ShellPlaceNote(at, at.WorkingDir)),
        .WorkingDir = at.WorkingDir,
    };
}

// Through files that no word names: it would print what the sandbox hides.
bool searchesFiles(const assistant::SimpleCommand& command) {
    static const RE2 search("[efr]?grep|rg|diff");
    const auto program = ProgramOf(command);
    return !command.ReadsPipe &&
           (RE2::FullMatch(program, search) ||
            (program == "git" && std::ranges::any_of(command.Words, [](const assistant::ShellWord& word) {
                 return word.Text == "grep";
             })));
}

// It is no safer in there, but answers wrongly: `git status` takes a hidden .npmrc for changed, and `id` knows
// no groups.
bool needsNoSandbox(const std::string& command, const ToolContext& at) {
    return std::ranges::none_of(assistant::SplitShellCommands(command).Commands, searchesFiles) &&
           ClassifyShellCall(command, at.Shell(), ShellRun::Foreground).Risk == assistant::Risk::ReadOnly;
}

class bashTool : public Tool,
                 public Classifier,
                 public AlwaysAsks,
                 public assistant::Prechecked,
                 public assistant::ScopedTool {
public:
    explicit bashTool(BashOptions options) : options(std::move(options)) {}

    std::string Name() const override { return "bash"; }
    std::string Description() const override {
        return "Execute a bash command on the system. Use this to inspect files, run tests, and perform "
               "development tasks.";
    }

    sdk::ToolFunction Schema() const override {
        std::vector<Property> properties{{"command", schema::String("The bash command to execute.")}};
        if (!options.DisableSandbox && sandboxAvailable())
            properties.push_back(
                {"sandbox",
                 schema::Boolean(
                     "Set true when the command only needs to inspect things. It then runs with writes, "
                     "network access and credentials (like .env) blocked by the operating system, and needs "
                     "the user's approval only when it names a file outside the working directory or a "
                     "sensitive one. Do not set it for anything that must write a file, install a package or "
                     "reach the network: the command will fail.")});
        if (options.Shells)
            properties.push_back(
                {"run_in_background",
                 schema::Boolean(
                     "Set true for a command that keeps running (a dev server, a watcher), takes a long time, "
                     "or is INTERACTIVE (an installer asking to confirm, a program prompting for values, a "
                     "REPL) — it runs on a real terminal, so programs prompt normally and bash_input answers "
                     "them. You get a shell id back immediately; poll output with bash_output, type with "
                     "bash_input, stop with bash_kill. Do not use it for quick commands whose output you need "
                     "right away.")});
        return Function(Name(), Description(), {"command"}, properties);
    }

    std::string ApprovalScope(const Arguments& arguments) const override {
        const auto command = OptionalString(arguments, "command");
        return command.empty() ? Name() : Name() + '\0' + std::string(text::Trim(command));
    }

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto how = OptionalBool(arguments, "run_in_background") ? ShellRun::Background
                         : wantsSandbox(arguments) && sandboxAvailable() && SandboxReaches(at.Shell())
                             ? ShellRun::Sandboxed
                             : ShellRun::Foreground;
        const std::string command(text::Trim(OptionalString(arguments, "command")));
        auto call = ClassifyShellCall(command, at.Shell(), how);
        // What is allowed is meant for the session's folder: `cd web`, then `./run`, is `cd web && ./run`.
        if (!command.empty() && !files::IsSame(at.Shell(), at.WorkingDir)) {
            call.Scope = fmt::format("cd {} && {}", text::ShellQuote(at.Shell()), command);
            call.OnlyRead = ReadingCommands(assistant::SplitShellCommands(call.Scope), at.WorkingDir);
        }
        return call;
    }

    base::Result<> Precheck(const ToolContext& at, const Arguments& arguments) const override {
        if (!wantsSandbox(arguments) || OptionalBool(arguments, "run_in_background")) return {};
        TRY(checkSandbox(at));
        base::Context ctx;
        TRY(VisiblePlaces(ctx, at));
        return {};
    }
    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        // Trimmed, as it was judged: after a no-break space, "/bin/ls" is a program in the shell's folder.
        const auto command = TrimmedString(arguments, "command");
        if (command.empty()) return base::Error("command parameter is required");
        TRY(RejectUnsafeShellCommand(command));
        if (auto left = leaveVanishedFolder(at)) return *std::move(left);
        if (OptionalBool(arguments, "run_in_background")) return startInBackground(command, at, arguments);

        const bool sandboxed = wantsSandbox(arguments) && !needsNoSandbox(command, at);
        if (sandboxed) TRY(checkSandbox(at));
        return RunInForeground(ctx, at, command, {.TimeLimit = options.TimeLimit, .Sandboxed = sandboxed});
    }

private:
    bool wantsSandbox(const Arguments& arguments) const {
        return !options.DisableSandbox && OptionalBool(arguments, "sandbox");
    }

    base::Result<> checkSandbox(const ToolContext& at) const {
        if (!sandboxAvailable())
            return base::Error(
                "sandboxing is not available on this platform, so this command was not run; retry without "
                "sandbox and it will ask for approval instead");
        if (!SandboxReaches(at.Shell()))
            return base::Error(
                "the sandbox can't enter this folder, which only another user may, so this command was "
                "not run; retry without sandbox and it will ask for approval instead");
        return {};
    }

    // Asked once: it starts a program, and the schema is wanted for every request to the model.
    bool sandboxAvailable() const {
        std::call_once(sandboxTried, [this] { sandboxWorks = SandboxAvailable(); });
        return sandboxWorks;
    }

    base::Result<ToolResult> startInBackground(const std::string& command, const ToolContext& at,
                                               const Arguments& arguments) const {
        if (!options.Shells)
            return base::Error(
                "background execution is not available in this session; run the command in the foreground");
        if (OptionalBool(arguments, "sandbox"))
            return base::Error("sandbox and run_in_background cannot be combined; drop one of them");
        const auto started = TRY(options.Shells->Start(command, at.Shell(), at.Outputs));
        return ToolResult{
            .Content = fmt::format("Started in the background as {0}. Poll new output with bash_output (id: "
                                   "{0}), stop it with bash_kill. The complete log accumulates at {1}.",
                                   started.ID, started.LogPath)};
    }

    const BashOptions options;
    mutable std::once_flag sandboxTried;
    mutable bool sandboxWorks = false;
};

}  // namespace

std::shared_ptr<Tool> NewBashTool(BashOptions options) {
    return std::make_shared<bashTool>(std::move(options));
}

}  // namespace tools

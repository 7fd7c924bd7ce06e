/*
 * Moves the application's bundle into place, links its command line program, and asks a login
 * shell for its PATH. A move asks the person, copies, launches the copy and only then trashes the
 * old bundle. CopyBundle first runs its commands with the rights at hand and falls back to
 * authorization; InstallSymlink asks for authorization at once, but remembers a refusal in a file
 * so that it does not ask at each start.
 */
#include "desktop/cmd/app/placement.h"

#include <fmt/format.h>
#include <limits.h>

#include "base/files/files.h"
#include "base/log.h"
#include "base/process/process.h"
#include "base/text.h"
#include "config/support_folder.h"
#include "desktop/native/native.h"
#include "desktop/updater/bundle.h"

namespace app {
namespace {

using updater::Command;
using updater::SystemWidePath;

constexpr updater::Purpose toLink{"KovoWenlo is trying to install its command line interface (CLI) tool.",
                                  "symlink"};

// Stops at the first command that cannot run or ends with a nonzero status, since each step relies
// on those before it. The error is that command's trimmed error output.
base::Result<> runAll(base::Context& ctx, const std::vector<Command>& commands) {
    for (const auto& command : commands) {
        const auto ended = TRY(base::Run(ctx, {.Arguments = command}));
        if (ended.Status != 0) return base::Error(std::string(text::Trim(ended.Errors)));
    }
    return {};
}

std::vector<Command> copyCommands(const std::string& bundle, const std::string& installed) {
    const std::string folder(files::Folder(installed));
    // Both working names lie in the target's own folder, for instance
    // /Applications/.KovoWenlo.app.copy, so the final moves are renames and not long copies.
    // Leftovers are removed first, because cp would put the bundle inside an existing folder.
    const auto fresh = folder + "/.KovoWenlo.app.copy", old = folder + "/.KovoWenlo.app.old";
    std::vector<Command> commands{
        {"/bin/mkdir", "-p", folder},
        {"/bin/rm", "-rf", fresh, old},
        {"/bin/cp", "-pR", bundle, fresh},
    };
    // The installed bundle must be out of the way, or the next mv would put the copy inside it.
    // When there is none, this step is left out, as it would fail and end the run.
    if (files::LStat(installed)) commands.push_back({"/bin/mv", installed, old});
    commands.push_back({"/bin/mv", fresh, installed});
    commands.push_back({"/bin/rm", "-rf", old});
    return commands;
}

bool personAgrees(base::Context& ctx) {
    base::log::Info("asking to move to system wide location");
    const native::Question question{
        .Message = "Move to Applications?",
        .Detail = "KovoWenlo works best when run from the Applications directory.",
        .First = "Move to Applications",
        .Second = "Don't move",
    };
    if (native::Ask(ctx, question) == native::Answer::First) return true;
    base::log::Info("user rejected moving to /Applications");
    return false;
}

}  // namespace

base::Result<> CopyBundle(base::Context& ctx, const std::string& bundle, const std::string& installed) {
    base::log::Info("trying move to /Applications without extra authorization");
    if (files::Exists(installed)) base::log::Info("existing install exists");
    const auto copied = runAll(ctx, copyCommands(bundle, installed));
    if (copied) return {};
    // When the context has ended, the person is not asked for a password any more.
    TRY(ctx.Check());
    base::log::Info(fmt::format("unable to copy without authorization {} to {}: {}", bundle, installed,
                                copied.error().Text()));
    // The list is built again because it depends on whether a bundle is installed, and the first
    // try may have moved that one aside.
    return updater::RunWithAuthorization(ctx, updater::ToInstall, copyCommands(bundle, installed));
}

bool MaybeMoveAndRestart(base::Context& ctx, const std::string& bundle) {
    // The prefix also matches names such as /Applications/KovoWenlo 2.app, which therefore stay
    // where they are without a question.
    if (bundle.starts_with("/Applications/KovoWenlo") || !personAgrees(ctx)) return false;
    if (auto copied = CopyBundle(ctx, bundle, SystemWidePath); !copied) {
        base::log::Info("unable to move with authorization", {{"error", copied.error()}});
        return false;
    }
    // The old bundle is trashed only after the new one has launched; on a failure this copy goes
    // on running from where it is.
    if (auto launched = LaunchApp(SystemWidePath); !launched) {
        base::log::Warn("stat failure after move", {{"path", SystemWidePath}, {"error", launched.error()}});
        return false;
    }
    // A bundle that cannot be trashed is only logged: the new copy is already starting, so the
    // answer stays true.
    if (auto trashed = native::MoveToTrash(bundle); !trashed)
        base::log::Info(fmt::format("unable to clean up now stale bundle via file manager {}: {}", bundle,
                                    trashed.error().Text()));
    base::log::Info(fmt::format("app relocated {} to {}", bundle, SystemWidePath));
    return true;
}

void InstallSymlink(base::Context& ctx, const std::string& bundle, const std::string& link) {
    const auto program = bundle + "/Contents/Resources/kovowenlo";
    // Compares the files and not their paths, so a link on the PATH that leads to this program
    // counts as installed.
    if (const auto found = base::FindProgram("kovowenlo"); found && files::IsSame(*found, program))
        return base::log::Info("kovowenlo already in users PATH", {{"cli", *found}});
    if (files::IsSame(link, program))
        return base::log::Debug("symbolic link already exists and points to the right place");
    const auto refused = files::Join(config::SupportFolder(), "link-refused");
    // The file holds the program path that was refused. A bundle at another path does not match
    // it, so the person is asked again after a move.
    if (files::ReadRegular(refused, PATH_MAX).value_or("") == program) return;  // the person has said no
    // With -f an existing link is replaced, and with -n a link that leads to a folder is replaced
    // too, not followed.
    const auto linked = updater::RunWithAuthorization(
        ctx, toLink,
        {{"/bin/mkdir", "-p", std::string(files::Folder(link))}, {"/bin/ln", "-sfn", program, link}});
    if (linked) return;
    // Only a refusal is remembered. Other failures are logged and tried again at the next call.
    if (!linked.error().Is(updater::ErrNotAuthorized))
        return base::log::Error("Failed to install symlink", {{"error", linked.error()}});
    if (const auto kept = files::Write(refused, program); !kept)
        base::log::Warn("the next start will ask for the password again", {{"error", kept.error()}});
}

std::string LoginPath(base::Context& parent, const std::string& shell) {
    // A start file that hangs would hold up the caller, so the shell gets five seconds.
    base::Context ctx(parent, std::chrono::seconds(5));
    // On a line of its own: the shell's start files may print something first.
    const auto ended = base::Run(ctx, {.Arguments = {shell, "-l", "-c", R"(printf '\n%s' "$PATH")"}});
    if (!ended || ended->Status != 0) return "";
    // The path is the last line: "Welcome\n\n/opt/tools/bin:/bin" splits into three pieces, and
    // the third is taken.
    return std::string(text::Trim(text::Split(ended->Output, "\n").back()));
}

}  // namespace app

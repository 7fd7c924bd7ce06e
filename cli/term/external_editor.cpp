/*
 * Hands a text to the person's editor in a temporary file and gives back what the file holds
 * afterwards. The program is looked up before the file is made, then runs in the foreground of the
 * terminal until it ends; the file is removed whether or not that succeeded.
 */
#include "cli/term/external_editor.h"

#include <fmt/format.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/files/open_file.h"
#include "base/process/signals.h"
#include "base/process/spawn.h"
#include "base/text.h"
#include "config/environment.h"

namespace cli {
namespace {

// The program and its first arguments.
std::vector<std::string> editorCommand() {
    // The first setting with a word in it wins, so an empty one is passed over; "vi -R" gives a
    // program and one argument.
    for (const auto& setting : {::config::Editor(), ::config::Var("VISUAL"), ::config::Var("EDITOR")}) {
        const auto words = text::Words(setting);
        if (!words.empty()) return {words.begin(), words.end()};
    }
    return {"vi"};
}

base::Result<> runEditor(std::vector<std::string> command) {
    // Ctrl+C is for the editor alone while it has the terminal.
    base::SignalWatch ignored({SIGINT, SIGQUIT}, [](int) {});
    const auto child = TRY(base::Spawn(
        {.Arguments = std::move(command)},
        {.Input = STDIN_FILENO, .Output = STDOUT_FILENO, .Errors = STDERR_FILENO, .Foreground = true}));
    int status = 0;
    // A caught signal such as Ctrl+C can break off the wait. Without another try, status would
    // still be 0 and pass for success.
    while (::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    if (WIFSIGNALED(status)) return base::Error("signal: " + std::string(::strsignal(WTERMSIG(status))));
    if (WEXITSTATUS(status) != 0) return base::Error(fmt::format("exit status {}", WEXITSTATUS(status)));
    return {};
}

}  // namespace

base::Result<std::string> editInExternalEditor(const std::string& text) {
    auto command = editorCommand();
    if (!base::FindProgram(command.front()))
        return base::Error(
            fmt::format("editor {} not found, set KOVOWENLO_EDITOR to the path of your preferred editor",
                        text::Quote(command.front())));

    const auto path = TRY(files::MakeTemporaryFile("kovowenlo-prompt-", ".txt"), "creating temp file").Path;
    // In a lambda, a failing TRY leaves only the lambda, so the file is still removed below.
    auto edit = [&]() -> base::Result<std::string> {
        TRY(files::Write(path, text), "writing to temp file");
        command.push_back(path);
        TRY(runEditor(command), "editor exited with error");
        return TRY(files::Read(path), "reading temp file");
    };
    auto edited = edit();
    (void)files::Remove(path);  // the editor may have done so
    // For a text of nothing but line ends the search gives npos, and npos + 1 is 0, so all of it
    // goes.
    if (edited) edited->erase(edited->find_last_not_of('\n') + 1);
    return edited;
}

}  // namespace cli

#include "desktop/ui/runs/setup/classifier.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/permissions/shell_commands.h"
#include "assistant/tools/shell/named_paths.h"
#include "base/text.h"

namespace ui {
namespace {

using assistant::Risk;

constexpr std::chrono::seconds patience{10};  // then the person is asked

constexpr auto task =
    "You classify one shell command. Answer with EXACTLY one word:\n"
    "READONLY - the command only reads: it cannot create, modify or delete any file, setting or state, and "
    "does not send data anywhere.\n"
    "MUTATING - the command changes or could change anything, however small, or you are not completely "
    "certain.\n"
    "Uncertainty IS mutation: when in any doubt, answer MUTATING. Never explain.";

// To ask about these costs a request and the wait for it, before a card that comes anyway.
constexpr std::string_view changing[] = {
    "apt",   "apt-get", "brew", "bun",    "cargo", "chmod",    "chown", "cmake", "cp",
    "ctest", "docker",  "go",   "gradle", "kill",  "ln",       "make",  "mkdir", "mv",
    "mvn",   "ninja",   "npm",  "npx",    "pip",   "pip3",     "pkill", "pnpm",  "pytest",
    "rm",    "rmdir",   "sudo", "tee",    "touch", "truncate", "yarn",
};

bool changesByItsName(std::string_view command) {
    constexpr std::string_view looking[] = {"go list", "go doc", "cargo tree"};
    return std::ranges::any_of(assistant::SplitShellCommands(command).Commands, [&](const auto& each) {
        const auto program = tools::ProgramOf(each);
        const auto looks = each.Words.size() > 1 ? fmt::format("{} {}", program, each.Words[1].Text) : "";
        return text::IsOneOf(program, changing) && !text::IsOneOf(looks, looking);
    });
}

}  // namespace

assistant::ShellClassifier NewShellClassifier(assistant::AskModel ask) {
    return [ask = std::move(ask)](base::Context& ctx, std::string_view written) -> std::optional<Risk> {
        const std::string command(text::Trim(written));
        if (command.empty()) return std::nullopt;
        if (changesByItsName(command)) return Risk::Write;
        const auto said = ask(ctx, {.Task = task, .Material = command, .Patience = patience});
        const auto answer = text::Upper(said.value_or(""));
        if (answer == "READONLY") return Risk::ReadOnly;
        if (answer == "MUTATING") return Risk::Write;
        return std::nullopt;
    };
}

}  // namespace ui

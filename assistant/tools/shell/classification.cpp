#include "assistant/tools/shell/classification.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <re2/re2.h>

#include <algorithm>
#include <optional>
#include <set>

#include "assistant/permissions/started_commands.h"
#include "assistant/tools/shell/folder_trust.h"
#include "assistant/tools/shell/named_paths.h"
#include "assistant/tools/shell/read_only.h"
#include "base/files/folders.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::Risk;

constexpr std::size_t maxDescription = 80;

struct danger {
    danger(const char* pattern, std::string_view warning) : Pattern(pattern, RE2::Latin1), Warning(warning) {}
    RE2 Pattern;
    std::string_view Warning;
};

// Adds what it isn't warned of yet. Of two kinds of deletion the first that fits is enough.
void warnOf(std::string_view text, std::vector<std::string>& warnings) {
    static const danger dangerousCommandPatterns[] = {
        {R"((^|\s)rm\s+(-\w*[rf]\w*\s+)+)", "Recursive or forced deletion cannot be undone."},
        {R"((^|\s)rm\s+)", "Deleted files do not go to the trash and cannot be recovered."},
        {R"((^|\s)(dd|mkfs|fdisk|diskutil)\b)", "This writes directly to a disk or filesystem."},
        {R"((^|\s)git\s+push\s+.*(--force|-f)(\s|$))", "Force-pushing rewrites remote history for everyone."},
        {R"((^|\s)git\s+(reset\s+--hard|clean\s+-\w*[fd]|restore\s+([^-\s]|-W|--worktree)|)"
         R"(checkout\s+(\S+\s+)?(-f|--force|--|\.)(\s|$)))",
         "This discards uncommitted work permanently."},
        {R"((^|\s)git\s+(branch\s+-D|push\s+.*--delete))", "This deletes a branch."},
        {R"((?i)\b(drop|truncate)\s+(table|database|schema)\b)", "This destroys database tables or data."},
        {R"((?i)\bdelete\s+from\b)", "This deletes database rows."},
        {R"((^|\s)(shutdown|reboot|halt)\b)", "This shuts down or restarts the machine."},
        {R"((^|\s)(kill|killall|pkill)\s+-9)", "This force-kills processes, losing their unsaved state."},
        {R"((^|\s)chmod\s+(-R\s+)?777)", "World-writable permissions are a security risk."},
        {R"(>\s*/dev/[sh]d[a-z])", "This writes to a raw device."},
        {R"((^|\s)sudo\b)", "This runs with administrator privileges."},
        {R"(\bcurl\b[^|]*\|\s*(ba|z|fi)?sh\b)", "This executes a script downloaded from the network."},
        {R"(\bwget\b[^|]*\|\s*(ba|z|fi)?sh\b)", "This executes a script downloaded from the network."},
        {R"((?i)(^|\s)(npm|pnpm|yarn)\s+publish\b)",
         "Publishing a package is public and cannot be fully undone."},
        {R"((?i)(^|\s)terraform\s+(destroy|apply)\b)", "This changes real infrastructure."},
        {R"((?i)(^|\s)git\s+filter-branch\b)", "This rewrites repository history."},
    };
    const auto& plainDeletion = dangerousCommandPatterns[1];
    for (const auto& known : dangerousCommandPatterns) {
        if (&known == &plainDeletion && !warnings.empty()) continue;
        if (RE2::PartialMatch(text, known.Pattern) &&
            std::ranges::find(warnings, known.Warning) == warnings.end())
            warnings.emplace_back(known.Warning);
    }
}

// `pgrep node >/dev/null` writes nothing, and has to run where other programs can be seen.
bool mayWriteFile(std::string_view text) {
    static const RE2 nowhere(R"([\d&]?>\s*(/dev/null|&[12])\b)", RE2::Latin1);
    std::string rest(text);
    RE2::GlobalReplace(&rest, nowhere, "");
    return rest.contains('>');
}

bool usesNetwork(std::string_view text) {
    static const RE2 networkCommandPattern(
        R"((^|\s)(curl|wget|ssh|scp|rsync|nc|ncat|telnet|ftp|git\s+(push|pull|fetch|clone))"
        R"(|npm\s+(install|publish|ci|view)|pnpm\s+(install|publish)|yarn\s+(install|add)|pip\s+install)"
        R"(|go\s+(get|mod\s+download)|cargo\s+(fetch|publish)|brew\s+(install|update|upgrade))"
        R"(|apt(-get)?\s+(install|update)|docker\s+(pull|push)|kubectl|terraform\s+(init|apply|destroy))"
        R"(|dig|gh|mysql|nslookup|ping|psql|redis-cli)\b)",
        RE2::Latin1);
    return RE2::PartialMatch(text, networkCommandPattern);
}

// A command line, taken apart once for all the questions about it.
struct commandLine {
    explicit commandLine(std::string_view text)
        : Text(text),
          Split(assistant::SplitShellCommands(text)),
          Started(assistant::FindStartedCommands(Split)) {}

    std::string_view Text;
    assistant::ShellCommands Split;
    assistant::StartedCommands Started;
};

// "cd src && git status" does in src what `git status` does.
struct movedLine {
    std::string Folder;
    std::string Rest;
};
std::optional<movedLine> afterMove(std::string_view line) {
    static const RE2 move(
        R"re((?s)cd[ \t]+(?:([\w./+@][\w./+@-]*)|'([^'-][^']*)'|"([^-"$`\\!][^"$`\\!]*)")[ \t]*&&(.+))re",
        RE2::Latin1);
    std::string plain, single, twice;
    movedLine out;
    if (!RE2::FullMatch(line, move, &plain, &single, &twice, &out.Rest)) return std::nullopt;
    out.Folder = plain + single + twice;
    return out;
}

CommandRisk riskOf(const commandLine& line) {
    std::vector<std::string> warnings;
    warnOf(line.Text, warnings);
    for (const auto& command : line.Started.Texts) warnOf(command, warnings);
    if (!warnings.empty()) return {Risk::Destructive, text::Join(warnings, " ")};
    const auto moved = afterMove(line.Text);
    const bool reads =
        !mayWriteFile(line.Text) && IsReadOnly(moved ? assistant::SplitShellCommands(moved->Rest) : line.Split);
    return {reads ? Risk::ReadOnly : Risk::Write};
}

// A line that only reads never leaves the folder that it starts in, but for going to another one first.
CommandRisk riskIn(const commandLine& line, std::string folder) {
    const auto byText = riskOf(line);
    if (byText.Risk != Risk::ReadOnly) return byText;
    if (const auto moved = afterMove(line.Text)) {
        const auto& target = moved->Folder;
        folder = files::Resolve(target.starts_with('/') ? target : files::Join(folder, target)).value_or("");
        // Where it can't go, `cd a && b; c` runs c here.
        if (folder.empty() || !files::IsFolder(folder + "/.")) return {Risk::Write};
    }
    std::set<std::string> programs;
    for (const auto& command : line.Split.Commands) programs.insert(ProgramOf(command));
    for (const auto& program : programs)
        if (const auto checked = CheckFolderStartsNothing(program, folder); !checked)
            return {Risk::Write, fmt::format("This folder's own settings may make {} do more than read ({}).",
                                             program, checked.error().Text())};
    return byText;
}

}  // namespace

CommandRisk ClassifyCommand(std::string_view command) { return riskOf(commandLine(command)); }

assistant::Classification ClassifyShellCall(std::string_view command, const std::string& shellFolder,
                                            ShellRun how) {
    command = text::Trim(command);
    const commandLine line(command);
    auto commands = line.Split.Commands;
    std::ranges::copy(line.Started.Inner, std::back_inserter(commands));
    auto named = FindNamedPaths(commands, shellFolder);

    assistant::Classification call{
        .Summary = (how == ShellRun::Background ? "run in background: " : "run: ") + DescribeCommand(command),
        .Paths = std::move(named.Paths),
        .Scope = std::string(command),
        .PathsOnlyTighten = true,
        .HidesPaths = !named.Certain,
        .Sources = std::move(named.Whole),
    };
    if (how == ShellRun::Sandboxed) {
        call.Summary += " (sandboxed: no writes, no network)";
    } else {
        auto found = riskIn(line, shellFolder);
        call.Risk = found.Risk;
        call.Warning = std::move(found.Warning);
        if (call.Risk != Risk::ReadOnly) call.OnlyRead = ReadingCommands(line.Split, shellFolder);
        call.Network = usesNetwork(command) || std::ranges::any_of(line.Started.Texts, usesNetwork);
    }
    // What wasn't looked at may be a link to anything.
    if (!named.Complete) call.Paths.emplace_back("/");
    return call;
}

std::string DescribeCommand(std::string_view command) {
    const auto line = fmt::format("{}", fmt::join(text::Words(command), " "));
    const auto length = text::CountRunes(line);
    if (length <= maxDescription) return line;
    return fmt::format("{}… ({} chars)", text::CutRunes(line, maxDescription - 1), length);
}

}  // namespace tools

#include "assistant/settings/git.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/process/process.h"
#include "base/text.h"

namespace assistant {
namespace {

base::Result<std::string> run(base::Context& ctx, const std::string& folder,
                              const std::vector<std::string>& arguments, std::vector<std::string> environment) {
    base::ProcessOptions options{.Arguments = {"git", "-C", folder}, .Environment = std::move(environment)};
    for (const char* setting :
         {"core.fsmonitor=false", "log.showSignature=false", "safe.bareRepository=explicit"})
        options.Arguments.insert(options.Arguments.end(), {"-c", setting});
    options.Arguments.insert(options.Arguments.end(), arguments.begin(), arguments.end());

    const auto step = "git " + text::Join(arguments, " ");
    auto done = TRY(base::Run(ctx, options), step);
    if (done.Status != 0) {
        const std::string said(text::Trim(done.Output + done.Errors));
        return base::Error(said.empty() ? fmt::format("exit status {}", done.Status) : said).Wrap(step);
    }
    if (done.Truncated) return base::Error("too much output").Wrap(step);
    // Not at the start: there a blank tells a changed file from a staged one.
    done.Output.erase(done.Output.find_last_not_of(" \t\r\n") + 1);
    return std::move(done.Output);
}

bool isFilterKey(std::string_view key) {
    // The large-file filter is usually the person's own, but it starts the extensions that a repository names.
    return (key.starts_with("filter.") || key.starts_with("lfs.extension.")) &&
           (key.ends_with(".clean") || key.ends_with(".smudge") || key.ends_with(".process"));
}

}  // namespace

base::Result<std::string> RunGit(base::Context& ctx, const std::string& folder,
                                 const std::vector<std::string>& arguments) {
    return run(ctx, folder, arguments, {});
}

base::Result<std::string> AskGit(base::Context& ctx, const std::string& folder,
                                 const std::vector<std::string>& arguments) {
    // A partial clone fetches an object that it misses, through whatever command its configuration names.
    return run(ctx, folder, arguments, {"GIT_OPTIONAL_LOCKS=0", "GIT_ALLOW_PROTOCOL=none"});
}

base::Result<bool> NamesGitFilter(base::Context& ctx, const std::string& folder) {
    const auto keys = TRY(AskGit(ctx, folder, {"config", "--list", "--show-scope", "--name-only"}));
    return std::ranges::any_of(text::Split(keys, "\n"), [](std::string_view line) {
        const auto entry = text::Cut(line, "\t");
        return entry && (entry->first == "local" || entry->first == "worktree") &&
               isFilterKey(text::Lower(entry->second));
    });
}

}  // namespace assistant

#include "assistant/run/git_news.h"

#include <re2/re2.h>

#include "assistant/settings/git.h"
#include "base/text.h"

namespace assistant {

std::string GitHead(const std::string& folder) {
    base::Context ctx;
    return AskGit(ctx, folder, {"rev-parse", "--verify", "HEAD"}).value_or("");
}

std::set<std::string> BroughtByGit(const std::string& folder, const std::string& headBefore,
                                   const std::set<std::string>& files) {
    std::set<std::string> out;
    if (headBefore.empty() || files.empty()) return out;
    base::Context ctx;
    const auto ask = [&](const std::string& from, const std::string& to) {
        std::vector<std::string> question{"--literal-pathspecs", "diff-tree", "-r", "-z", "--name-only",
                                          "--relative",          from,        to,   "--"};
        question.insert(question.end(), files.begin(), files.end());
        const auto changed = AskGit(ctx, folder, question).value_or("");  // no merge may be waiting
        for (const auto name : text::Split(changed, std::string_view("\0", 1))) out.emplace(name);
    };
    ask("HEAD", "MERGE_HEAD");  // whose conflicts wait for somebody

    static const RE2 step(R"((\w+) (.*))"), ownCommit(R"(commit( \((initial|amend)\))?:.*)");
    auto log = AskGit(ctx, folder, {"log", "-g", "-n", "200", "--format=%H %gs"}).value_or("");
    log += "\n" + headBefore + " ";
    std::string to, reason, before, reasonBefore;
    for (const auto line : text::Split(log, "\n")) {
        if (!RE2::FullMatch(line, step, &before, &reasonBefore)) continue;
        if (!to.empty() && !RE2::FullMatch(reason, ownCommit)) ask(before, to);
        if (before == headBefore) break;
        to = before;
        reason = reasonBefore;
    }
    return out;
}

}  // namespace assistant

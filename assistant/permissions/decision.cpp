#include "assistant/permissions/decision.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "assistant/permissions/started_commands.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::array<std::string_view, 5> modeNames{"default", "plan", "acceptEdits", "bypassPermissions",
                                                    "dontAsk"};

constexpr std::array<std::string_view, 9> credentials{".ssh",   ".aws",   ".gnupg",  ".kube", ".docker",
                                                      ".netrc", ".npmrc", ".pypirc", ".env"};
constexpr std::array<std::string_view, 20> configuration{
    ".git",          ".hg",     ".svn",         ".gitmodules", ".gitconfig", ".kovowenlo", ".agents",
    ".devin",        ".claude", ".cursorrules", ".mcp.json",   ".vscode",    ".idea",      ".bashrc",
    ".bash_profile", ".zshrc",  ".zshenv",      ".profile",    ".zprofile",  ".ripgreprc"};

// Whether the cleaned `path` is `folder` or lies in it. A relative one counts from the folder.
bool liesIn(const std::string& folder, const std::string& path) {
    if (folder.empty()) return false;
    const auto outer = files::Clean(folder);
    const auto inner = path.starts_with('/') ? files::Clean(path) : files::Join(outer, path);
    return inner == outer || inner.starts_with(outer == "/" ? outer : outer + "/");
}

// One decision in the making. Each question below is asked once, in the order of Decide.
struct judge {
    const Permissions& permissions;
    const Classification& call;
    const RealPath& realPath;
    std::vector<std::string> folders;      // the working folders
    std::vector<std::string> realFolders;  // the same, links followed

    judge(const Permissions& permissions, const Classification& call, const RealPath& realPath)
        : permissions(permissions), call(call), realPath(realPath), folders{permissions.Workspace} {
        folders.insert(folders.end(), permissions.Folders.begin(), permissions.Folders.end());
        std::erase(folders, "");
        for (const auto& folder : folders) realFolders.push_back(realPath(folder));
    }

    std::string absolute(const std::string& path) const {
        return path.starts_with('/') || folders.empty() ? path : folders.front() + "/" + path;
    }

    // Where the path leads, for a program that first cleans it and for one that doesn't: they differ for
    // "link/../x".
    std::vector<std::string> leadsTo(const std::string& path) const {
        const auto written = absolute(path);
        std::vector<std::string> out{realPath(files::Clean(written))};
        if (path.contains("..")) out.push_back(realPath(written));
        return out;
    }

    bool inside(const std::string& path) const {
        auto in = [](const std::vector<std::string>& folders, const std::string& path) {
            return std::ranges::any_of(folders, [&](const auto& folder) { return liesIn(folder, path); });
        };
        return (in(folders, path) || in(realFolders, path)) &&
               std::ranges::all_of(leadsTo(path), [&](const auto& real) { return in(realFolders, real); });
    }

    const std::string* firstOutside() const {
        auto found = std::ranges::find_if_not(call.Paths, [&](const auto& path) { return inside(path); });
        return found == call.Paths.end() ? nullptr : &*found;
    }

    // The part of the path below "worktrees/PROJECT/"; none when it doesn't lie in a worktree.
    std::optional<std::string> inWorktree(const std::string& path) const {
        if (permissions.Worktrees.empty()) return std::nullopt;
        for (const auto& root : {permissions.Worktrees, realPath(permissions.Worktrees)}) {
            if (!path.starts_with(root + "/")) continue;
            if (const auto slash = path.find('/', root.size() + 1); slash != path.npos)
                return path.substr(slash);
        }
        return std::nullopt;
    }

    bool sensitive(const std::string& path) const {
        const auto full = files::Clean(absolute(path));
        if (const auto below = inWorktree(full)) return IsSensitive(*below, call.Risk);
        const auto isAt = [&, folded = text::Fold(full)](const std::string& place) {
            return !place.empty() && full.starts_with('/') &&
                   (liesIn(text::Fold(place), folded) || liesIn(text::Fold(realPath(place)), folded));
        };
        return IsSensitive(path, call.Risk) || isAt(permissions.DeviceKey) ||
               (call.Risk != Risk::ReadOnly && std::ranges::any_of(permissions.PersonsSettings, isAt));
    }

    std::optional<std::string> firstSensitive() const {
        for (const auto& path : call.Paths) {
            if (sensitive(path)) return path;
            for (const auto& real : leadsTo(path))
                if (real != files::Clean(absolute(path)) && sensitive(real)) return real;
        }
        return std::nullopt;
    }

    // The administrator's rules come first.
    std::vector<const Rule*> rules(Behavior behavior) const {
        std::vector<const Rule*> out;
        for (const bool administrator : {true, false})
            for (const auto& rule : permissions.Rules)
                if (rule.Behavior == behavior && (rule.Source == RuleSource::PolicySettings) == administrator)
                    out.push_back(&rule);
        return out;
    }

    // A rule's path counted from the workspace, as it is written and as it is when its links are followed.
    std::vector<std::string> spellingsOf(std::string_view content) const {
        const auto star = content.find('*');
        const auto fixed = star == content.npos ? content.size() : content.rfind('/', star) + 1;
        const auto written = files::Clean(absolute(std::string(content.substr(0, fixed))));
        std::vector<std::string> out;
        for (const auto& path : {written, realPath(written)})
            out.push_back(star == content.npos ? LiteralContent(path)
                                               : (path == "/" ? "" : EscapeStars(path)) + "/" +
                                                     std::string(content.substr(fixed)));
        return out;
    }

    bool holds(Rule rule, const RuleSubject& subject) const {
        if (subject.Touches(rule)) return true;
        if (call.Paths.empty() || !subject.IsOf(rule) || IsShellTool(rule.Tool)) return false;
        return std::ranges::any_of(spellingsOf(text::Trim(rule.Content)), [&](const std::string& content) {
            rule.Content = content;
            return subject.Touches(rule);
        });
    }

    // Of the deny or the ask rules.
    const Rule* firstThatHolds(Behavior behavior, const RuleSubject& subject) const {
        for (const auto* rule : rules(behavior))
            if (holds(*rule, subject)) return rule;
        return nullptr;
    }

    // A rule against something that may be hidden in the call. None when the person has allowed just this call.
    const Rule* mayForbid(const RuleSubject& subject) const {
        auto forbidding = rules(Behavior::Deny);
        std::ranges::copy(rules(Behavior::Ask), std::back_inserter(forbidding));
        const auto found =
            std::ranges::find_if(forbidding, [&](const Rule* rule) { return subject.MayTouch(*rule); });
        if (found == forbidding.end()) return nullptr;
        auto allowed = rules(Behavior::Allow);
        std::erase_if(allowed, [&](const Rule* rule) {
            return text::Trim(rule->Content) != LiteralContent(text::Trim(call.Scope));
        });
        return subject.CoveredBy(allowed) ? nullptr : *found;
    }

    // Less those that a link turns into something else: "write(/code/app/*)" is not for "/code/app/link/x" when
    // the link leads to /etc.
    std::vector<const Rule*> allowRules() const {
        auto out = rules(Behavior::Allow);
        const auto scope = files::Clean(absolute(call.Scope));
        for (const auto& path : call.Paths) {
            if (files::Clean(absolute(path)) != scope) continue;
            for (const auto& real : leadsTo(path))
                if (real != scope) std::erase_if(out, [&](const Rule* rule) { return !reaches(*rule, real); });
        }
        return out;
    }

    // Whether the rule is still for the path when the links of both are followed.
    bool reaches(const Rule& rule, const std::string& real) const {
        const auto slash = rule.Content.rfind('/', rule.Content.find('*'));
        if (!rule.Content.contains('*') || slash == std::string::npos) return true;
        const auto folder = realPath(files::Clean(absolute(rule.Content.substr(0, slash + 1))));
        return MatchesContent((folder == "/" ? "" : EscapeStars(folder)) + rule.Content.substr(slash), real);
    }

    // The call's paths as they will be used, however the model wrote them.
    std::vector<std::string> usedPaths() const {
        std::vector<std::string> out;
        for (const auto& path : call.Paths) {
            out.push_back(files::Clean(absolute(path)));
            std::ranges::move(leadsTo(path), std::back_inserter(out));
        }
        return out;
    }
};

}  // namespace

std::string_view String(Mode mode) { return modeNames[static_cast<std::size_t>(mode)]; }

Mode ParseMode(std::string_view text) {
    auto found = std::ranges::find(modeNames, text::Trim(text));
    return found == modeNames.end() ? Mode::Default : static_cast<Mode>(found - modeNames.begin());
}

bool IsSensitive(std::string_view path, Risk risk) {
    for (auto component : text::Split(path, "/")) {
        const auto name = text::Fold(text::Trim(component));
        auto isNamed = [&](std::string_view listed) {
            return name.starts_with(listed) && (name.size() == listed.size() || name[listed.size()] == '.');
        };
        if (std::ranges::any_of(credentials, isNamed)) return true;
        if (risk != Risk::ReadOnly && std::ranges::any_of(configuration, isNamed)) return true;
    }
    return false;
}

Decision Decide(const Permissions& permissions, std::string_view tool, const Classification& call,
                const RealPath& realPath) {
    const judge the(permissions, call, realPath);
    const RuleSubject subject(tool, call.Scope, the.usedPaths());
    const auto mode = permissions.Mode;
    auto ask = [&](std::string message, Decision::Why why) {
        return Decision{Behavior::Ask, std::move(message), std::move(why), SuggestRules(tool, call)};
    };

    if (const auto* rule = the.firstThatHolds(Behavior::Deny, subject))
        return {
            Behavior::Deny,
            fmt::format("Denied by the permission rule {}. Do not retry this; tell the user it is blocked and "
                        "suggest an alternative.",
                        rule->String()),
            {.Kind = "rule", .Rule = *rule, .Detail = "deny rule"}};

    if (!permissions.AdministratorsError.empty() && call.Risk != Risk::ReadOnly)
        return {Behavior::Deny,
                fmt::format("{} was not run: nothing may be changed while the administrator's settings cannot "
                            "be read ({}). Do not retry this; tell the user.",
                            call.Summary, permissions.AdministratorsError),
                {.Kind = "safety_check", .Detail = "unreadable policy settings"}};

    if (auto path = the.firstSensitive())
        return ask(
            fmt::format("{} touches {}, which holds credentials, version-control or agent configuration.",
                        call.Summary, *path),
            {.Kind = "safety_check", .Detail = *path});

    if (const auto* rule = the.firstThatHolds(Behavior::Ask, subject))
        return ask(call.Summary, {.Kind = "rule", .Rule = *rule, .Detail = "ask rule"});

    if (const auto* rule = the.mayForbid(subject))
        return ask(fmt::format("{} — it can't be seen whether the rule {} is about this.", call.Summary,
                               rule->String()),
                   {.Kind = "rule", .Rule = *rule, .Detail = "hidden command"});

    if (mode == Mode::BypassPermissions) return {Behavior::Allow, "", {.Kind = "mode", .Mode = mode}};

    if (const auto* rule = subject.CoveredBy(the.allowRules()))
        return {Behavior::Allow, "", {.Kind = "rule", .Rule = *rule, .Detail = "allow rule"}};

    if (call.Risk == Risk::ReadOnly) {
        const auto* outside = the.folders.empty() ? nullptr : the.firstOutside();
        if (outside)
            return ask(fmt::format("{} reads outside the working directory ({}).", call.Summary, *outside),
                       {.Kind = "workspace", .Detail = *outside});
        return {Behavior::Allow, "", {.Kind = "risk", .Detail = "read-only"}};
    }

    if (mode == Mode::Plan)
        return {Behavior::Deny,
                fmt::format("Plan mode is on, so {} was not run. Finish investigating and present the plan for "
                            "approval; do not attempt further changes until the user leaves plan mode.",
                            call.Summary),
                {.Kind = "mode", .Mode = mode, .Detail = "plan mode refuses mutating calls"}};

    if (mode == Mode::AcceptEdits && call.Risk == Risk::Write && !call.Network && !call.Paths.empty() &&
        !call.PathsOnlyTighten && !the.firstOutside())
        return {Behavior::Allow, "", {.Kind = "mode", .Mode = mode, .Detail = "write inside the workspace"}};

    if (mode == Mode::DontAsk)
        return {Behavior::Deny,
                fmt::format("{} needs approval, and this session cannot prompt. Report what remains to be done "
                            "instead of retrying.",
                            call.Summary),
                {.Kind = "mode", .Mode = mode}};

    return ask(call.Warning.empty() ? call.Summary : call.Summary + " — " + call.Warning,
               {.Kind = "risk", .Detail = std::string(String(call.Risk))});
}

std::vector<Rule> SuggestRules(std::string_view tool, const Classification& call) {
    if (call.Risk == Risk::Destructive) return {};
    std::vector<Rule> out;
    const RuleSubject subject(tool, call.Scope);
    auto suggest = [&](std::string content) {
        Rule rule{RuleSource::LocalSettings, Behavior::Allow, std::string(tool), std::move(content)};
        // One that wouldn't hold the next time is no help; one that is read back as another is a trap.
        if (subject.CoveredBy({&rule}) &&
            ParseRule(rule.String(), rule.Source, rule.Behavior).value_or(Rule{}) == rule)
            out.push_back(std::move(rule));
    };
    const auto& scope = call.Scope;
    // Blanks alone would be a rule for everything.
    if (!text::Trim(scope).empty() && scope != tool) {
        suggest(LiteralContent(scope));
        const auto words = text::Words(scope);
        if (words.size() >= 2) {
            const auto prefix = fmt::format("{} {}", words[0], words[1]);
            if (prefix + ":*" != scope && !(IsShellTool(tool) && StartsAnyCommand(prefix)))
                suggest(prefix + ":*");
        }
        // For a shell, "/bin/*" would be every command.
        const std::string folder(files::Folder(scope));
        if (!IsShellTool(tool) && scope.starts_with('/') && scope.find_first_of(" \t\n") == std::string::npos &&
            folder != scope && folder != "/")
            suggest(EscapeStars(folder) + "/*");
    }
    suggest("");
    return out;
}

}  // namespace assistant

#include "assistant/permissions/decision.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <utility>

#include "assistant/permissions/places.h"
#include "assistant/permissions/started_commands.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::array<std::string_view, 5> modeNames{"default", "plan", "acceptEdits", "bypassPermissions",
                                                    "dontAsk"};

// Their rules are for whatever reads or changes a file.
constexpr std::string_view fileTools[] = {"read", "write"};

// What the rules say about one call. Each question below is asked once, in the order of Decide.
struct judge {
    const Permissions& permissions;
    const Classification& call;
    const Places places;
    // A rule for a path is about what is done with the file, by whatever tool: "read(private/*)" is for `copy`
    // too.
    std::vector<RuleSubject> fileUses;
    std::vector<RuleSubject> possibleUses;             // of the files that a command line names
    std::vector<std::string> sources, changedSources;  // the second: not those that are only copied

    judge(const Permissions& permissions, const Classification& call, const RealPath& realPath)
        : permissions(permissions), call(call), places(permissions, realPath) {
        if (std::ranges::all_of(permissions.Rules, [](const Rule& rule) { return rule.Content.empty(); }))
            return;
        const bool changes = call.Risk != Risk::ReadOnly;
        auto& uses = changes && call.PathsOnlyTighten ? possibleUses : fileUses;
        addUse("read", call.Sources, uses);
        if (!changes || call.PathsOnlyTighten) addUse("read", call.Paths, uses);
        if (changes) addUse("write", call.Paths, uses);

        auto changed = call.Sources;
        std::erase_if(changed, [&](const auto& path) { return std::ranges::count(call.Paths, path) == 0; });
        sources = places.AsUsed(call.Sources);
        changedSources = places.AsUsed(changed);
    }

    void addUse(std::string_view tool, const std::vector<std::string>& paths, std::vector<RuleSubject>& uses) {
        if (!paths.empty()) uses.emplace_back(tool, "", places.AsUsed(paths));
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

    bool holds(Rule rule, const RuleSubject& subject) const {
        if (subject.Touches(rule)) return true;
        if ((call.Paths.empty() && call.Sources.empty()) || !subject.IsOf(rule) || IsShellTool(rule.Tool))
            return false;
        return std::ranges::any_of(places.ContentsOf(text::Trim(rule.Content)),
                                   [&](const std::string& content) {
                                       rule.Content = content;
                                       return subject.Touches(rule);
                                   });
    }

    // Without a path the rule is only for the tool that it names.
    bool holdsFor(const std::vector<RuleSubject>& uses, const Rule& rule) const {
        return !text::Trim(rule.Content).empty() &&
               std::ranges::any_of(uses, [&](const RuleSubject& use) { return holds(rule, use); });
    }

    // A folder that a call moves, copies or deletes is among its sources, and takes with it what lies in it. In
    // another place, that would be out of the rule's reach.
    bool isInsideSource(const Rule& rule) const {
        const auto content = text::Trim(rule.Content);
        if (content.empty() || !text::IsOneOf(text::Fold(text::Trim(rule.Tool)), fileTools)) return false;
        const auto held = places.LeadsTo(std::string(FixedPart(content)));
        const auto& folders = text::EqualFold(text::Trim(rule.Tool), "read") ? sources : changedSources;
        return std::ranges::any_of(folders, [&](const std::string& folder) {
            return std::ranges::any_of(
                held, [&](const std::string& real) { return LiesIn(text::Fold(folder), text::Fold(real)); });
        });
    }

    // Of the deny or the ask rules.
    const Rule* firstThatHolds(Behavior behavior, const RuleSubject& subject) const {
        for (const auto* rule : rules(behavior))
            if (holds(*rule, subject) || holdsFor(fileUses, *rule) ||
                (!call.PathsOnlyTighten && isInsideSource(*rule)))
                return rule;
        return nullptr;
    }

    // Any file may be the one that it forbids.
    bool isForHiddenPath(const Rule& rule) const {
        return call.HidesPaths && !text::Trim(rule.Content).empty() &&
               text::IsOneOf(text::Fold(text::Trim(rule.Tool)), fileTools);
    }

    // That the person has made for just this call.
    const Rule* allowingJustThis(const RuleSubject& subject) const {
        auto allowed = rules(Behavior::Allow);
        std::erase_if(allowed, [&](const Rule* rule) {
            return text::Trim(rule->Content) != LiteralContent(text::Trim(call.Scope));
        });
        return subject.CoveredBy(allowed);
    }

    // A rule against something that may be hidden in the call. None when the person has allowed just this call.
    const Rule* mayForbid(const RuleSubject& subject) const {
        auto forbidding = rules(Behavior::Deny);
        std::ranges::copy(rules(Behavior::Ask), std::back_inserter(forbidding));
        const auto found = std::ranges::find_if(forbidding, [&](const Rule* rule) {
            return subject.MayTouch(*rule) || isForHiddenPath(*rule) || holdsFor(possibleUses, *rule) ||
                   isInsideSource(*rule);
        });
        return found == forbidding.end() || allowingJustThis(subject) ? nullptr : *found;
    }

    // Less those that a link turns into something else: "write(/code/app/*)" is not for "/code/app/link/x" when
    // the link leads to /etc.
    std::vector<const Rule*> allowRules() const {
        auto out = rules(Behavior::Allow);
        const auto scope = places.Absolute(call.Scope);
        for (const auto& path : call.Paths) {
            if (places.Absolute(path) != scope) continue;
            for (const auto& real : places.LeadsTo(path))
                if (real != scope) std::erase_if(out, [&](const Rule* rule) { return !reaches(*rule, real); });
        }
        return out;
    }

    // Whether the rule is still for the path when the links of both are followed.
    bool reaches(const Rule& rule, const std::string& real) const {
        if (!rule.Content.contains('*') || FixedPart(rule.Content).empty()) return true;
        return MatchesContent(places.ContentsOf(rule.Content).back(), real);
    }
};

}  // namespace

std::string_view String(Mode mode) { return modeNames[static_cast<std::size_t>(mode)]; }

Mode ParseMode(std::string_view text) {
    auto found = std::ranges::find(modeNames, text::Trim(text));
    return found == modeNames.end() ? Mode::Default : static_cast<Mode>(found - modeNames.begin());
}

Decision Decide(const Permissions& permissions, std::string_view tool, const Classification& call,
                const RealPath& realPath) {
    // A command line may name a thousand files, and each rule asks about all of them.
    std::map<std::string, std::string> known;
    const RealPath realPathOnce = [&](const std::string& path) {
        const auto [found, isNew] = known.try_emplace(path);
        if (isNew) found->second = realPath(path);
        return found->second;
    };
    const judge the(permissions, call, realPathOnce);
    const auto& places = the.places;
    const RuleSubject subject(tool, call.Scope, places.AsUsed(call.Paths));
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

    if (!permissions.Unclear.empty() && call.Risk != Risk::ReadOnly)
        return {
            Behavior::Deny,
            fmt::format("{} was not run: nothing may be changed until the settings can be read again ({}). Do "
                        "not retry this; tell the user what to mend.",
                        call.Summary, permissions.Unclear),
            {.Kind = "safety_check", .Detail = "unreadable settings"}};

    auto sensitive = places.FirstSensitive(call.Sources, Risk::ReadOnly);
    if (!sensitive) sensitive = places.FirstSensitive(call.Paths, call.Risk);
    // Another folder moved to its place would bring another script.
    if (!sensitive && call.Risk != Risk::ReadOnly && !call.PathsOnlyTighten)
        if (const auto* around = places.FirstAroundStarted(call.Paths)) sensitive = *around;
    if (sensitive)  // without suggestions: no rule would hold
        return {Behavior::Ask,
                fmt::format("{} touches {}, which holds credentials, version-control or agent configuration.",
                            call.Summary, *sensitive),
                {.Kind = "safety_check", .Detail = *sensitive}};

    if (const auto* rule = the.firstThatHolds(Behavior::Ask, subject))
        return ask(call.Summary, {.Kind = "rule", .Rule = *rule, .Detail = "ask rule"});

    if (const auto* rule = the.mayForbid(subject))
        return ask(fmt::format("{} — it can't be seen whether the rule {} is about this.", call.Summary,
                               rule->String()),
                   {.Kind = "rule", .Rule = *rule, .Detail = "hidden command"});

    if (mode == Mode::BypassPermissions) return {Behavior::Allow, "", {.Kind = "mode", .Mode = mode}};

    auto hidden = places.FirstHidden(call.Sources);
    if (!hidden) hidden = places.FirstHidden(call.Paths);
    if (hidden) {
        // `. ~/.cargo/env && cargo build` would otherwise be asked about for ever.
        if (const auto* rule = the.allowingJustThis(subject))
            return {Behavior::Allow, "", {.Kind = "rule", .Rule = *rule, .Detail = "allow rule"}};
        auto question =
            ask(fmt::format("{} touches {}, which is hidden in your home folder.", call.Summary, *hidden),
                {.Kind = "safety_check", .Detail = *hidden});
        std::erase_if(question.Suggestions,
                      [&](const Rule& rule) { return rule.Content != LiteralContent(text::Trim(call.Scope)); });
        return question;
    }

    const bool staysInside = !places.HasFolders() || !places.FirstOutside(call.Paths);
    const auto* broughtIn = call.Change == Classification::Change::Copied && places.HasFolders()
                                ? places.FirstOutside(call.Sources)
                                : nullptr;
    auto allowing = the.allowRules();
    if (broughtIn)  // "copy" is said of the folder's own files
        std::erase_if(allowing, [](const Rule* rule) { return rule->Content.empty(); });
    if (const auto* rule = (staysInside ? subject.Without(call.OnlyRead) : subject).CoveredBy(allowing))
        return {Behavior::Allow, "", {.Kind = "rule", .Rule = *rule, .Detail = "allow rule"}};

    if (call.Risk == Risk::ReadOnly) {
        const auto* outside = places.HasFolders() ? places.FirstOutside(call.Paths, call.Risk) : nullptr;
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
        !call.PathsOnlyTighten && !places.FirstOutside(call.Paths) && !places.FirstOutside(call.Sources))
        return {Behavior::Allow, "", {.Kind = "mode", .Mode = mode, .Detail = "write inside the workspace"}};

    if (mode == Mode::DontAsk)
        return {Behavior::Deny,
                fmt::format("{} needs approval, and this session cannot prompt. Report what remains to be done "
                            "instead of retrying.",
                            call.Summary),
                {.Kind = "mode", .Mode = mode}};

    auto message = call.Warning.empty() ? call.Summary : call.Summary + " — " + call.Warning;
    if (const auto* outside =
            IsShellTool(tool) && places.HasFolders() ? places.FirstOutside(call.Paths) : nullptr)
        return ask(std::move(message), {.Kind = "workspace", .Detail = *outside});
    if (broughtIn) {
        auto question = ask(std::move(message), {.Kind = "workspace", .Detail = *broughtIn});
        std::erase_if(question.Suggestions, [](const Rule& rule) { return rule.Content.empty(); });
        return question;
    }
    return ask(std::move(message), {.Kind = "risk", .Detail = std::string(String(call.Risk))});
}

std::vector<Rule> SuggestRules(std::string_view tool, const Classification& call) {
    if (call.Risk == Risk::Destructive) return {};
    std::vector<Rule> out;
    const auto subject = RuleSubject(tool, call.Scope).Without(call.OnlyRead);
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
        // Of `npm test 2>&1 | tail` the beginning is what the person thinks of.
        std::string beginning;
        if (IsShellTool(tool)) {
            const auto commands = subject.Commands();
            if (commands.size() == 1) beginning = CommandBeginning(commands[0]);
        } else if (const auto words = text::Words(scope); words.size() >= 2 && !scope.starts_with('"')) {
            // Not for a button's name: "Continue and pay" is another one than "Continue and read".
            beginning = fmt::format("{} {}", words[0], words[1]);
        }
        if (!beginning.empty() && beginning + ":*" != scope) suggest(beginning + ":*");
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

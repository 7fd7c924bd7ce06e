#include "assistant/permissions/rule.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>

#include "assistant/permissions/command_pattern.h"
#include "assistant/permissions/shell_commands.h"
#include "assistant/permissions/started_commands.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::array<std::string_view, 4> behaviorNames{"", "allow", "ask", "deny"};
constexpr std::array<std::string_view, 5> sourceNames{"userSettings", "projectSettings", "localSettings",
                                                      "policySettings", "session"};

// A pattern's characters; `Any` stands for any run of them.
struct patternPiece {
    char Character = 0;
    bool Any = false;
};

std::vector<patternPiece> parsePattern(std::string_view text) {
    std::vector<patternPiece> out;
    for (std::size_t i = 0; i < text.size(); i++) {
        if (text[i] == '\\' && i + 1 < text.size() && (text[i + 1] == '*' || text[i + 1] == '\\'))
            out.push_back({text[++i]});
        else
            out.push_back({text[i], text[i] == '*'});
    }
    return out;
}

bool isPrefix(std::string_view content) { return content.ends_with(":*"); }

bool isWildcard(std::string_view content) {
    return content.contains('*') && std::ranges::any_of(parsePattern(content), &patternPiece::Any);
}

bool matchesPattern(const std::vector<patternPiece>& pattern, std::string_view text) {
    std::size_t p = 0, t = 0, lastAny = pattern.size(), resume = 0;
    while (t < text.size()) {
        if (p < pattern.size() && pattern[p].Any) {
            lastAny = p++;
            resume = t;
        } else if (p < pattern.size() && pattern[p].Character == text[t]) {
            p++;
            t++;
        } else if (lastAny < pattern.size()) {
            p = lastAny + 1;
            t = ++resume;
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p].Any) p++;
    return p == pattern.size();
}

bool isAddress(std::string_view text) {
    static const RE2 address(R"((?s)[A-Za-z0-9+-]+://.*)", RE2::Latin1);
    return RE2::FullMatch(text, address);
}

}  // namespace

std::string_view String(Behavior behavior) { return behaviorNames[static_cast<std::size_t>(behavior)]; }
std::string_view String(RuleSource source) { return sourceNames[static_cast<std::size_t>(source)]; }

std::string Rule::String() const { return Content.empty() ? Tool : Tool + "(" + Content + ")"; }

base::Result<Rule> ParseRule(std::string_view text, RuleSource source, Behavior behavior) {
    text = text::Trim(text);
    const auto open = std::min(text.find_first_of("()"), text.size());
    const auto rest = text.substr(open);
    const bool whole = rest.empty() || (rest.size() >= 2 && rest.front() == '(' && rest.back() == ')');
    if (open == 0 || !whole)
        return base::Error("permission rule " + text::Quote(text) +
                           " is not of the form tool or tool(content)");
    Rule rule{source, behavior, std::string(text::Trim(text.substr(0, open))), {}};
    if (!rest.empty()) rule.Content = rest.substr(1, rest.size() - 2);
    return rule;
}

bool MatchesContent(std::string_view content, std::string_view text) {
    content = text::Trim(content);
    text = text::Trim(text);
    if (content.empty()) return true;
    if (isPrefix(content)) {
        auto prefix = text::Trim(content.substr(0, content.size() - 2));
        return text.starts_with(prefix) && (text.size() == prefix.size() || text[prefix.size()] == ' ');
    }
    if (!content.contains('*')) return content == text;
    // Most differ here. A search compares each rule with each file.
    if (!text.starts_with(text::Trim(content.substr(0, content.find_first_of("*\\"))))) return false;

    auto pattern = parsePattern(content);
    // "npm run *" is also for "npm run" alone.
    const auto size = pattern.size();
    if (size >= 2 && pattern[size - 1].Any && pattern[size - 2].Character == ' ' &&
        std::ranges::count_if(pattern, &patternPiece::Any) == 1 &&
        matchesPattern({pattern.begin(), pattern.end() - 2}, text))
        return true;
    return matchesPattern(pattern, text);
}

std::string EscapeStars(std::string_view text) {
    return text::ReplaceAll(text::ReplaceAll(text, "\\", "\\\\"), "*", "\\*");
}

std::string LiteralContent(std::string_view text) {
    return text.contains('*') ? EscapeStars(text) : std::string(text);
}

bool IsShellTool(std::string_view tool) {
    return text::EqualFold(text::Trim(tool), "bash") || text::EqualFold(text::Trim(tool), "powershell");
}

RuleSubject::RuleSubject(std::string_view tool, std::string_view scope, const std::vector<std::string>& paths)
    : tool(text::Trim(tool)), scope(scope), texts{this->scope} {
    for (const auto& path : paths) folded.push_back(text::Fold(path));
    if (IsShellTool(tool)) {
        const bool bash = text::EqualFold(this->tool, "bash");
        auto line = bash ? SplitShellCommands(scope) : SplitPowerShellCommands(scope);
        auto started = FindStartedCommands(line);
        wellUnderstood = line.Complete;
        hidden = started.Hidden;
        // PowerShell knows no letter case.
        if (!bash) std::ranges::transform(started.Texts, std::back_inserter(folded), text::Fold);
        std::ranges::move(started.Texts, std::back_inserter(texts));
        commands = std::move(started.Commands);
        for (auto& command : line.Commands) {
            texts.push_back(command.Text);
            parts.push_back({std::move(command.Text), command.WritesFile});
        }
        return;
    }
    if (isAddress(scope))
        folded.push_back(text::Fold(scope));  // a host has no letter case
    else if (scope.contains('/'))
        texts.push_back(files::Clean(text::Trim(scope)));  // "/data/pub/../../home" is not in /data/pub
    parts.push_back({texts.back()});
}

bool RuleSubject::IsOf(const Rule& rule) const { return text::EqualFold(text::Trim(rule.Tool), tool); }

bool RuleSubject::Touches(const Rule& rule) const {
    auto matches = [](const std::string& content) {
        return [&](const std::string& text) { return MatchesContent(content, text); };
    };
    if (!IsOf(rule)) return false;
    const CommandPattern pattern(rule.Content);
    return std::ranges::any_of(texts, matches(rule.Content)) ||
           std::ranges::any_of(folded, matches(text::Fold(rule.Content))) ||
           std::ranges::any_of(commands, [&](const auto& command) { return pattern.Matches(command); });
}

bool RuleSubject::MayTouch(const Rule& rule) const { return hidden && IsOf(rule); }

// A rule for the whole tool, or for exactly this text: what is in it doesn't matter then.
bool RuleSubject::coversAll(const Rule& rule) const {
    auto content = text::Trim(rule.Content);
    return content.empty() || content == "*" || (!isWildcard(content) && MatchesContent(content, scope));
}

RuleSubject RuleSubject::Without(const std::vector<std::string>& commands) const {
    auto rest = *this;
    std::erase_if(rest.parts, [&](const part& each) { return std::ranges::count(commands, each.Text) > 0; });
    return rest.parts.empty() ? *this : rest;
}

std::vector<std::string> RuleSubject::Commands() const {
    std::vector<std::string> out;
    // The text of a here-document stands in none of them, and may be a program.
    const auto hasDocument = [](const part& each) { return each.Text.contains("<<"); };
    if (!wellUnderstood || std::ranges::any_of(parts, hasDocument)) return out;
    constexpr std::string_view together = " 2>&1";
    for (const auto& each : parts)
        out.push_back(each.Text.ends_with(together) ? each.Text.substr(0, each.Text.size() - together.size())
                                                    : each.Text);
    return out;
}

const Rule* RuleSubject::CoveredBy(const std::vector<const Rule*>& rules) const {
    auto covers = [&](const Rule& rule, const part& part) {
        return (!part.WritesFile || rule.Content.contains('>')) && MatchesContent(rule.Content, part.Text);
    };
    const bool byParts = wellUnderstood && !parts.empty();
    for (const auto* rule : rules) {
        if (!IsOf(*rule)) continue;
        if (coversAll(*rule)) return rule;
        if (byParts && std::ranges::all_of(parts, [&](const auto& part) { return covers(*rule, part); }))
            return rule;
    }
    const Rule* first = nullptr;
    for (const auto& part : byParts ? parts : std::vector<RuleSubject::part>{}) {
        auto found =
            std::ranges::find_if(rules, [&](const Rule* rule) { return IsOf(*rule) && covers(*rule, part); });
        if (found == rules.end()) return nullptr;
        if (!first) first = *found;
    }
    return first;
}

}  // namespace assistant

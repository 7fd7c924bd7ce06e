// Permission rules: "read", "bash(npm run:*)", "write(/code/app/*)". What they decide is told in policy.h.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace assistant {

// Sorted by weight: of several opinions the greatest counts.
enum class Behavior { None, Allow, Ask, Deny };
std::string_view String(Behavior behavior);  // "allow", "ask", "deny"; empty for None

// Where a rule or a hook comes from. All but Session have a settings file.
enum class RuleSource { UserSettings, ProjectSettings, LocalSettings, PolicySettings, Session };
std::string_view String(RuleSource source);  // "userSettings", …

struct Rule {
    RuleSource Source = RuleSource::Session;
    assistant::Behavior Behavior = Behavior::Allow;
    std::string Tool;
    std::string Content;  // what the call must be about; empty: whatever it is

    std::string String() const;  // "tool" or "tool(content)"
    bool operator==(const Rule&) const = default;
};
base::Result<Rule> ParseRule(std::string_view text, RuleSource source, Behavior behavior);

// Whether a rule's content covers a text. "git commit:*" covers "git commit" and "git commit -m x"; a star
// covers anything, `\*` is a star; anything else must be equal.
bool MatchesContent(std::string_view content, std::string_view text);
// The content that covers exactly this text.
std::string LiteralContent(std::string_view text);
// The text as a part of a content that has a star of its own.
std::string EscapeStars(std::string_view text);

// Whether the rules of this tool are about command lines.
bool IsShellTool(std::string_view tool);

// What a call is about, prepared for being matched against many rules.
class RuleSubject {
public:
    // `paths`: what the call touches. It may not be forbidden, but it is not what is allowed: that is `scope`.
    RuleSubject(std::string_view tool, std::string_view scope, const std::vector<std::string>& paths = {});

    bool IsOf(const Rule& rule) const;  // whether the rule is for this tool
    // A deny or ask rule holds as soon as one part of the call matches it.
    bool Touches(const Rule& rule) const;
    // The call runs something that can't be seen in it, and the rule forbids some things.
    bool MayTouch(const Rule& rule) const;
    // Allow rules have to cover the call in all its parts, one rule or several together. The first of them,
    // in the given order; null when a part is not covered.
    const Rule* CoveredBy(const std::vector<const Rule*>& rules) const;
    // The same without those commands, for which no rule is needed. At least one is left.
    RuleSubject Without(const std::vector<std::string>& commands) const;
    // What each of them runs, wherever its errors are shown. None where the line may run more than these.
    std::vector<std::string> Commands() const;

private:
    struct part {
        std::string Text;
        bool WritesFile = false;
    };
    bool coversAll(const Rule& rule) const;

    std::string tool;
    std::string scope;
    std::vector<part> parts;                         // each has to be allowed
    std::vector<std::string> texts;                  // each may be forbidden
    std::vector<std::vector<std::string>> commands;  // so may these, given as their words
    std::vector<std::string> folded;  // so may these, in whatever letter case the rule is written
    bool wellUnderstood = true;       // false: there may be more in it than `parts`
    bool hidden = false;              // it runs commands that aren't in `texts`
};

}  // namespace assistant

// Which connections and skills an automation's runs may use, as plain functions. Nobody watches these runs:
// what is decided here is all that holds them.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"

namespace ui {

// No list: whatever the folder has. A list, also an empty one: these names and no others.
using AccessList = std::optional<std::vector<std::string>>;
bool Allows(const AccessList& list, std::string_view name);

enum class AccessKind { Connector, Skill };
// Trimmed, sorted, each once.
base::Result<AccessList> CleanAccessList(AccessKind kind, const AccessList& names);

enum class GapReason { Off, Failed, Blocked, NeedsSignIn, NeedsApproval, Removed };

// A chosen name that can't be used now.
struct AccessGap {
    AccessKind Kind;
    std::string Name;
    GapReason Reason;
    std::string Detail;  // why it failed
};
using AccessGaps = std::vector<AccessGap>;

std::string_view String(AccessKind kind);
std::string_view String(GapReason reason);
std::string GapMessage(const AccessGap& gap);
std::string RanWithoutNote(const AccessGaps& gaps);

// Sections for the model, each beginning with an empty line; nothing when there is nothing to say.
std::string GivenGuide(const AccessList& connectors, const AccessList& skills, const AccessGaps& gaps);
std::string MissingGuide(const AccessGaps& gaps);

}  // namespace ui

// What is remembered about skills apart from their folders, in skills-state.json beside the person's skills.
// Changes take turns, among threads and among programs.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace assistant {

struct SkillUse {
    std::string Name;
    base::Time At;
    std::string Request;  // the start of what the person had asked for
};
constexpr auto JsonFields(const SkillUse&) {
    return json::Fields{
        json::Field("name", &SkillUse::Name),
        json::Field("at", &SkillUse::At),
        json::Field("request", &SkillUse::Request, json::WhenSet),
    };
}

struct SkillState {
    std::vector<std::string> DisabledSkills;
    std::map<std::string, std::string> Origins;  // the agent that a skill was imported from
    std::vector<SkillUse> Uses;                  // the oldest first

    bool IsDisabled(std::string_view name) const;
    std::string Origin(const std::string& name) const;          // empty: it was not imported
    std::vector<SkillUse> UsesOf(std::string_view name) const;  // the newest first
    std::map<std::string, base::Time> LastUses() const;
    std::size_t UsedSince(base::Time time) const;  // how many skills, not how many uses
};
constexpr auto JsonFields(const SkillState&) {
    return json::Fields{
        json::Field("disabled", &SkillState::DisabledSkills, json::WhenSet),
        json::Field("origins", &SkillState::Origins, json::WhenSet),
        json::Field("uses", &SkillState::Uses, json::WhenSet),
    };
}

// Empty when there is no file, and when it can't be decoded: then it is set aside as ".corrupt".
base::Result<SkillState> LoadSkillState();

base::Result<> SetSkillEnabled(std::string_view name, bool enabled);
base::Result<> RecordSkillOrigin(std::string_view name, std::string_view origin);
base::Result<> RecordSkillUse(std::string_view name, std::string_view request);
base::Result<> ForgetSkill(std::string_view name);

}  // namespace assistant

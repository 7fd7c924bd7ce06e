// How a skill enters a conversation, and stays in it: as a call of the tool "skill" and that call's result.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/event.h"
#include "assistant/skills/catalog.h"

namespace assistant {

// A value of the Context, which the run sets for an activation and for each batch of tool calls. The messages
// don't change meanwhile.
struct Conversation {
    const std::vector<sdk::Message>* Messages = nullptr;
};

// The skill's text; only a note when the Conversation holds exactly that text already.
std::string SkillLoadResult(const base::Context& ctx, const Skill& skill);

// For a skill that the person chose: the call and its result, as if the model had loaded it, told to the sinks
// as any call is. `run` gives the events their RunID, ChatID, Model and WorkingDir. Nothing happens for a blank
// name. `catalog` may be null.
base::Result<std::vector<sdk::Message>> ActivateSkill(base::Context& ctx, const SkillCatalog* catalog,
                                                      std::string_view name, const EventSinks& sinks,
                                                      const Event& run);

struct CarriedSkills {
    std::vector<sdk::Message> Messages;  // a call and its result for each, the oldest first
    std::vector<std::string> Dropped;    // the names of those that didn't fit, the newest first
};
// The loads that a compaction would lose with the summarised messages, as many as `budget` tokens allow.
CarriedSkills CarrySkills(std::span<const sdk::Message> summarised, std::span<const sdk::Message> kept,
                          std::int64_t budget);

}  // namespace assistant

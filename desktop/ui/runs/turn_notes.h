// The plan that a run starts from, and what the model is told beside the person's words.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "desktop/ui/runs/history.h"

namespace assistant {
class SkillCatalog;
}

namespace ui {

Plan PlanFromTodos(const std::vector<tools::TodoItem>& todos);

// Moves a plan whose steps are all completed from the pinned place into the conversation. False for any other.
bool ArchiveFinishedPlan(store::Store& store, const std::string& chatID, AgentHistory& history,
                         const Plan& plan);

struct StartingPlan {
    std::shared_ptr<tools::TodoList> List;
    Plan Saved;  // that the run continues
};
enum class TurnKind { New, Resumed };
StartingPlan RunPlan(store::Store& store, const std::string& chatID, AgentHistory& history,
                     std::vector<tools::TodoItem> shelved, TurnKind turn);

// Each gives `text` with its note, where there is one to make. `skills` may be null.
std::string WithSkillNote(const assistant::SkillCatalog* skills, const std::string& request, std::string text);
std::string WithSavedPlan(std::string text, const Plan& saved, const std::vector<sdk::Message>& conversation);

}  // namespace ui

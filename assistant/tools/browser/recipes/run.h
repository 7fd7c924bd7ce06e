// One run of a recipe, which may take several calls, and what the model is told about it.
#pragma once
#include "assistant/tools/browser/recipes/making/meaning.h"
#include "assistant/tools/browser/recipes/replay.h"

namespace tools {

struct RecipeRun {
    assistant::Recipe Recipe;                  // as it was when the run began
    std::vector<assistant::RecipeStep> Steps;  // with this run's values
    RecipeReading Reading;                     // of these
    std::size_t Next = 0;
    ReplayStop Stop = ReplayStop::End;
    bool Resumed = false;  // Next has been moved on from that stop
    int StoppedLog = 0;    // the size of the action log at that stop
    base::Time Stopped{};  // when that was
    std::vector<std::string> Deviated{};
    std::map<std::size_t, assistant::RecipeStep> Fixed{};
    bool Saved = false;  // with its repairs
    browser::Duration Elapsed{};

    void Take(const ReplayOutcome& outcome);
    // Once it is over: saves the recipe with its repairs. What to say about that, or nothing.
    std::string UpdateRecipe();
    std::string Report(const ReplayOutcome& outcome, const std::vector<std::string>& pressed,
                       browser::Duration took) const;
};

}  // namespace tools

// What the steps of a path do, as the run's model reads them: no list of words knows how every site calls it.
#pragma once
#include <vector>

#include "assistant/ask_model.h"
#include "assistant/browser/page/records.h"
#include "assistant/tools/browser/core/action_log.h"

namespace tools {

// Then nothing may be saved or replayed.
inline constexpr base::ErrorKind ErrPathNotRead{
    "the model gave no usable answer on which of the steps pay, sign in or take the person's details"};

// One for each step, in one question.
base::Result<std::vector<StepMeaning>> ReadPath(base::Context& ctx, const assistant::AskModel& ask,
                                                const std::vector<RecordedStep>& steps);

// A recipe's steps with one run's values.
class RecipeReading {
public:
    static base::Result<RecipeReading> Of(base::Context& ctx, const assistant::AskModel& ask,
                                          const std::vector<assistant::RecipeStep>& steps);

    // Whether it would pay to do `action` to the element at that step. What is pressed and is called otherwise
    // than the step has it, as the button behind Enter is, is asked about.
    base::Result<bool> Pays(base::Context& ctx, const assistant::AskModel& ask, std::size_t step,
                            const std::string& action, const browser::Identity& element) const;

private:
    std::vector<RecordedStep> steps;
    std::vector<StepMeaning> meanings;
};

}  // namespace tools

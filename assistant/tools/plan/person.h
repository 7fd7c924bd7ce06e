// How a host puts the model's questions and plans before the person. The host decides how long to wait. An
// error means that the waiting itself failed, as when the run is cancelled: it ends the tool's call.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"
#include "base/json/json.h"

namespace tools {

struct Question {
    std::string Question;
    std::string Header{};                // a short label
    std::vector<std::string> Options{};  // none: an open question
    bool MultiSelect = false;
};
constexpr auto JsonFields(const Question&) {
    return json::Fields{
        json::Field("question", &Question::Question),
        json::Field("header", &Question::Header, json::WhenSet),
        json::Field("options", &Question::Options, json::WhenSet),
        json::Field("multiSelect", &Question::MultiSelect, json::WhenSet),
    };
}

struct Answer {
    std::vector<std::string> Selected{};  // options, or the person's own words
    bool Skipped = false;
};
constexpr auto JsonFields(const Answer&) {
    return json::Fields{
        json::Field("selected", &Answer::Selected),
        json::Field("skipped", &Answer::Skipped, json::WhenSet),
    };
}

class Asker {
public:
    virtual ~Asker() = default;
    // Shows them together. The answers are in their order; one that is missing counts as skipped.
    virtual base::Result<std::vector<Answer>> AskUser(base::Context& ctx,
                                                      const std::vector<Question>& questions) = 0;
};

struct PlanDecision {
    bool Approved = false;  // also not when the person did not decide in time
    std::string Words{};    // what the person said with it
};

class PlanApprover {
public:
    virtual ~PlanApprover() = default;
    virtual base::Result<PlanDecision> ApprovePlan(base::Context& ctx, const std::string& plan) = 0;
};

}  // namespace tools

// One step of browser_sequence.
#pragma once
#include "assistant/tools/browser/core/cycle.h"

namespace tools {

struct SequenceStep {
    std::string Action;  // in lower case
    browser::Target Target;
    std::string Text, Choose;
    double Value = 0;
    bool Optional = false;
};
SequenceStep StepFrom(const assistant::Arguments& given);

struct StepOutcome {
    std::string Message;
    tools::Linger Linger = Linger::None;
    std::function<void()> Record{};  // writes the action log, once the page has settled; may be empty
};

// Must outlive the outcomes of its steps.
struct StepPlace {
    base::Context& Ctx;
    const BrowserChat& Chat;
    browser::Page& Page;
    const std::string& WorkingDir;
};
base::Result<StepOutcome> RunStep(const StepPlace& at, const SequenceStep& step);

}  // namespace tools

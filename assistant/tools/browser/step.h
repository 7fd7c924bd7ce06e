// One step of browser_sequence.
#pragma once
#include "assistant/tools/browser/core/acting.h"

namespace tools {

struct SequenceStep {
    std::string Action;  // in lower case
    browser::Target Target;
    std::string Text, Choose;
    double Value = 0;
    bool Optional = false;
};
SequenceStep StepFrom(const assistant::Arguments& given);
bool StaysOnPage(const SequenceStep& step);  // it fills, scrolls, waits or reads

struct StepPlace {
    base::Context& Ctx;
    tools::Acting& Acting;  // has begun
    const std::string& WorkingDir;
};
// What it did.
base::Result<std::string> RunStep(const StepPlace& at, const SequenceStep& step);

}  // namespace tools

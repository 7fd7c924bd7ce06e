// A run that nobody watches: the window's agent without the tools that need a person, and with every approval
// refused.
#pragma once
#include "desktop/ui/automations/outcome.h"
#include "desktop/ui/http/update_gate.h"

namespace ui {

class RunRegistry;
class RunStops;
struct RunServices;

// Safe to use from several threads.
struct UnattendedRunner {
    RunServices& Services;
    RunRegistry& Runs;
    RunStops& Stops;  // the stop in the run's chat cancels `ctx`
    UpdateCheck UpdateRequired;

    base::Result<> Run(base::Context& ctx, const ScheduledTask& task, const RunCause& cause,
                       RunReport& report) const;
};

// The heading keeps its form: the chat list knows these runs by it, and leaves it out of their titles.
std::string RunPrompt(const ScheduledTask& task, const RunCause& cause);

}  // namespace ui

// The page's way to the automations. A request that is refused changes nothing.
#pragma once
#include "desktop/ui/http/call.h"

namespace ui {

class Automations;
struct RunServices;
struct ScheduleState;

class ScheduleRoutes {
public:
    ScheduleRoutes(Automations& automations, RunServices& services)
        : automations(automations), services(services) {}

    base::Result<> ListSchedules(Call& call);
    base::Result<> CreateSchedule(Call& call);
    base::Result<> UpdateSchedule(Call& call);
    base::Result<> DeleteSchedule(Call& call);
    base::Result<> RunScheduleNow(Call& call);
    base::Result<> StopScheduleRun(Call& call);
    base::Result<> RegenerateWebhookSecret(Call& call);
    base::Result<> AgentTrigger(Call& call);

private:
    base::Result<> answer(Call& call, const ScheduleState& state, int status = 200);

    Automations& automations;
    RunServices& services;
};

}  // namespace ui

#include "desktop/ui/runs/sleep.h"

#include "base/log.h"
#include "base/process/piped_program.h"
#include "platform/awake.h"

namespace ui {

base::Hold AcquireSleepInhibitor(std::string_view reason) {
    auto started = base::PipedProgram::Start({.Arguments = platform::KeepAwakeCommand(reason)});
    if (!started) {
        base::log::Debug("could not acquire a sleep inhibitor", {{"error", started.error()}});
        return {};
    }
    return base::Hold([program = std::shared_ptr(*std::move(started))] { program->Stop({}); });
}

}  // namespace ui

// Ties the private browser and the screen to the runs and to the person's holds.
#pragma once
#include "assistant/browser/host.h"
#include "desktop/ui/computer/holds.h"
#include "desktop/ui/computer/scopes.h"
#include "desktop/ui/runs/registry.h"

namespace ui {

// Once. `runs` and `holds` must outlive `host`. `locate` asks the system; it may be missing.
void WatchPersonControl(browser::Host& host, ComputerScopes& scopes, const RunRegistry& runs,
                        PersonHolds& holds, browser::Locator locate);

}  // namespace ui

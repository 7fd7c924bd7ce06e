// The agent socket: one connection carries one run of one chat. Begin here. What is said on it is in
// messages.h, the run itself in window_run.cpp.
#pragma once
#include "desktop/ui/agent/folder_consent.h"
#include "desktop/ui/agent/open_cards.h"
#include "desktop/ui/agent/prompt_manifest.h"
#include "desktop/ui/http/call.h"

namespace ui {

class Automations;
class ChangeHub;
class KeptChats;
class PersonHolds;
class RunRegistry;
class RunStops;
struct ComputerTools;
struct RunServices;

// What the window's runs share. Safe to use from several threads.
struct AgentChat {
    RunServices& Services;
    RunRegistry& Runs;
    RunStops& Stops;
    KeptChats& Kept;
    ChangeHub& ServerChanges;
    ui::Automations& Automations;
    PersonHolds& Holds;
    const ComputerTools& Computer;

    FolderConsent Consent{};
    PresentationGuide Guide{};
    const std::shared_ptr<OpenCards> Cards = std::make_shared<OpenCards>();  // agents in the background ask too

    // Returns when the run has ended, which may be long after its window has gone.
    base::Result<> HandleAgentChat(Call& call);
};

}  // namespace ui

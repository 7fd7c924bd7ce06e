// The rooms of the server, each with what it is given. A room is a folder with a class whose handlers stand in
// routes.cpp; it never sees the Server or this list.
#pragma once
#include <vector>

#include "base/threads.h"
#include "desktop/store/store.h"
#include "desktop/ui/agent/agent_chat.h"
#include "desktop/ui/http/route.h"
#include "desktop/ui/page/page.h"
#include "desktop/ui/runs/registry.h"
#include "desktop/ui/runs/setup/background.h"
#include "desktop/ui/runs/setup/change_hub.h"
#include "desktop/ui/runs/setup/services.h"
#include "desktop/ui/runs/stops.h"
#include "desktop/ui/server.h"
#include "mcp/auth/tokens.h"
#include "mcp/config/manifest.h"

namespace ui {

// A room holds only those above it, and ends before them. One below it is reached through a function.
struct Rooms {
    store::Store& Store;
    const ServerOptions Options;

    const ui::Page Page{Options.Page};

    RunRegistry Runs{};
    RunStops Stops{};

    mcp::Tokens SignIns{};
    mcp::ManifestSource ServerManifest{};
    ChangeHub ServerChanges{};

    RunServices Services{.Store = Store, .SignIns = SignIns, .ServerManifest = ServerManifest};
    ChatBackground Background{};
    AgentChat Agent{Services, Runs, Stops, Background, ServerChanges};

    base::Threads Cleaning{};  // what is tidied once, after the start
};

std::vector<Route> Routes(Rooms& rooms);

}  // namespace ui

// What the page sends and receives. After a change here or in a record: `ninja -C build/release wire`.
#include "desktop/wire/records.h"

#include "desktop/ui/account/account.h"
#include "desktop/ui/account/sign_out.h"
#include "desktop/ui/account/workspaces.h"
#include "desktop/ui/agent/messages.h"
#include "desktop/ui/automations/schedule_records.h"
#include "desktop/ui/chats/chat_list_records.h"
#include "desktop/ui/chats/chats.h"
#include "desktop/ui/devices/remote_bridge.h"
#include "desktop/ui/http/update_gate.h"
#include "desktop/ui/runs/stops.h"
#include "desktop/ui/settings/settings.h"
#include "desktop/ui/settings/ui_state.h"
#include "desktop/wire/types.h"
#include "orchestrator/live_stats.h"
#include "sdk/models.h"
#include "telemetry/compliance.h"

namespace wire {

base::Result<std::string> PageTypes() {
    using namespace ui;
    Types types;
    types.Spell<sdk::ImageData>("string");  // base64
    types.Spell<sdk::Uuid>("string");
    types.Spell<sdk::ToolCallFunctionArguments>("Record<string, unknown>");

    types.Add<ErrorResponse, UpdateRequiredResponse>();

    // Chats.
    types.Add<CreateChatRequest, CreateChatResponse, ChatResponse, TruncateRequest, TruncateResponse>();
    types.Add<ChatListResponse, ChatOverviewResponse, ChatGroupRequest, ChatMetaRequest>();

    // Runs.
    types.Add<AgentChatClientMsg, AgentChatServerMsg>();
    types.Add<StopRunRequest, StopRunResponse>();

    // Automations.
    types.Add<ScheduleList, ScheduleCreateRequest, ScheduleUpdateRequest>();

    // Settings.
    types.Add<SettingsResponse, store::SettingsChange, UIStateResponse, UIStateRequest>();

    // The account.
    types.Add<WalletResponse, SignedOutResponse, SignOutResponse>();
    types.Add<WorkspacesResponse, WorkspaceRequest, CreatedWorkspace>();

    // Paired devices.
    types.Add<PairingResponse, RedeemRequest, RedeemResponse, DevicesResponse, RevokedResponse>();

    // The engine's own answers.
    types.Add<sdk::UserResponse, sdk::ServerlessStatusResponse>();
    types.Add<orchestrator::statsResponse, telemetry::ComplianceState>();

    return "// Made from the server's records (desktop/wire/records.cpp) by `ninja -C build/release wire`. Do "
           "not edit.\n" +
           TRY(types.Text());
}

}  // namespace wire

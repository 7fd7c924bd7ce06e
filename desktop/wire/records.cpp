// What the page sends and receives. After a change here or in a record: `ninja -C build/release wire`.
#include "desktop/wire/records.h"

#include "desktop/ui/account/account.h"
#include "desktop/ui/account/cloud_usage.h"
#include "desktop/ui/account/sign_out.h"
#include "desktop/ui/account/workspaces.h"
#include "desktop/ui/agent/messages.h"
#include "desktop/ui/agent/open_cards.h"
#include "desktop/ui/automations/schedule_records.h"
#include "desktop/ui/background/background_work.h"
#include "desktop/ui/chats/chat_list_records.h"
#include "desktop/ui/chats/chats.h"
#include "desktop/ui/computer/browser_messages.h"
#include "desktop/ui/computer/computer_records.h"
#include "desktop/ui/computer/holds.h"
#include "desktop/ui/computer/permission_records.h"
#include "desktop/ui/connections/records.h"
#include "desktop/ui/connections/registry.h"
#include "desktop/ui/devices/remote_bridge.h"
#include "desktop/ui/http/update_gate.h"
#include "desktop/ui/runs/stops.h"
#include "desktop/ui/settings/settings.h"
#include "desktop/ui/settings/ui_state.h"
#include "desktop/ui/skills/records.h"
#include "desktop/ui/terminals/terminals.h"
#include "desktop/ui/workspace/changed_files.h"
#include "desktop/ui/workspace/documents/documents.h"
#include "desktop/ui/workspace/files.h"
#include "desktop/ui/workspace/knowledge.h"
#include "desktop/ui/workspace/previews.h"
#include "desktop/ui/workspace/sheets/view.h"
#include "desktop/updater/status.h"
#include "desktop/wire/types.h"
#include "orchestrator/live_stats.h"
#include "sdk/models.h"
#include "telemetry/compliance.h"

namespace wire {

// Each Add also declares the records it finds in the fields of the named ones, so a record needs a
// place here only if no listed one leads to it. Naming one twice changes nothing, since typeOf
// finds it in known the second time. The grouping is for the reader alone: the interfaces are kept
// in a map by name, so moving an Add leaves the text as it was.
base::Result<std::string> PageTypes() {
    using namespace ui;
    // One object for all groups, so that a record held by several is declared once, and two
    // records that would get the same name are noticed even when they are in different groups.
    Types types;
    // Spell comes before every Add: typeOf copies a type's text into the line of the member that
    // holds it, so a later Spell would not reach the lines already made.
    types.Spell<sdk::ImageData>("string");  // base64
    types.Spell<sdk::Uuid>("string");
    // An object with any keys, whose values the page has to check before it can use them.
    types.Spell<sdk::ToolCallFunctionArguments>("Record<string, unknown>");

    types.Add<ErrorResponse, UpdateRequiredResponse>();

    // Chats.
    types.Add<CreateChatRequest, CreateChatResponse, ChatResponse, TruncateRequest, TruncateResponse>();
    // Requests follow the same rule as responses: a member gets its "?" from how JsonFields would
    // write it, not from what the server accepts when it reads.
    types.Add<ChatListResponse, ChatOverviewResponse, ChatGroupRequest, ChatMetaRequest>();

    // Runs.
    types.Add<AgentChatClientMsg, AgentChatServerMsg>();
    types.Add<OpenCardsResponse, StopRunRequest, StopRunResponse>();

    // The browser and the screen.
    types.Add<browser::State, BrowserClientMsg, BrowserFrameHeader, UploadResponse>();
    types.Add<BrowserErrorReply, BrowserSuggestionsReply, HandBackRequest>();
    types.Add<ComputerUseRequest, ViewFrameResponse, PermissionsResponse, PermissionChoice>();

    // Automations.
    types.Add<ScheduleList, ScheduleCreateRequest, ScheduleUpdateRequest>();

    // What runs have left running.
    types.Add<ShellsResponse, ShellTailResponse, ShellRequest, ShellActionResponse>();
    types.Add<AgentTasksResponse, AgentTaskActionRequest, AgentTaskResponse>();

    // A chat's folder.
    types.Add<WorkspaceFolderResponse, AgentFilesResponse, FileRequest, FileOpenedResponse>();
    types.Add<WorkbookView>();
    types.Add<ChangedFilesResponse, ConvertersResponse, RenderFailure, CommandsResponse, MemoriesResponse>();
    types.Add<PreviewRequest, PreviewResponse, PreviewStamp, PreviewExternalRequest, PreviewExternalResponse>();

    // Terminals.
    types.Add<TerminalSessionsResponse, TerminalRequest, TerminalClosedResponse>();
    types.Add<TerminalContextResponse, TerminalResize>();

    // Skills.
    types.Add<SkillsResponse, SkillDetailResponse, NamedSkill, SkillToggle>();
    types.Add<SkillSaveRequest, SkillCreateRequest>();
    types.Add<SkillImportPreviewResponse, SkillImportRequest, SkillImportResponse>();

    // Connections.
    types.Add<McpListResponse, McpInstallRequest, McpInstallResponse, McpImportRequest, McpImportResponse>();
    types.Add<McpServerRequest, McpToggleRequest, McpToggleResponse, McpRemoveResponse, McpApproveResponse>();
    // Add makes one interface for each record and never a union, so McpTestPassed and
    // McpTestFailed come out side by side, with nothing that joins them.
    types.Add<McpAuthorizeResponse, McpStatusResponse, McpTestPassed, McpTestFailed, McpRegistryResponse>();

    // Settings.
    types.Add<SettingsResponse, store::SettingsChange, UIStateResponse, UIStateRequest>();
    // Outside ui the namespace goes into the name: the page knows this one as UpdaterStatus.
    types.Add<updater::Status>();

    // The account.
    types.Add<WalletResponse, SignedOutResponse, SignOutResponse, CloudUsageSummary>();
    types.Add<WorkspacesResponse, WorkspaceRequest, CreatedWorkspace>();

    // Paired devices.
    types.Add<PairingResponse, RedeemRequest, RedeemResponse, DevicesResponse, RevokedResponse>();

    // The engine's own answers.
    types.Add<sdk::UserResponse, sdk::ServerlessStatusResponse>();
    // The first letter of each part is raised, so statsResponse becomes OrchestratorStatsResponse.
    types.Add<orchestrator::statsResponse, telemetry::ComplianceState>();

    // This heading is part of what the test compares with the file, so a change to its words also
    // calls for a new wire.ts. TRY leaves the function with the joined faults, and then no text is
    // returned at all.
    return "// Made from the server's records (desktop/wire/records.cpp) by `ninja -C build/release wire`. Do "
           "not edit.\n" +
           TRY(types.Text());
}

}  // namespace wire

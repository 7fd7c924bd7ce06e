#include "desktop/ui/agent/agent_chat.h"

#include "assistant/browser/host.h"
#include "assistant/prompt/scratch.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "desktop/ui/agent/compaction.h"
#include "desktop/ui/agent/window_run.h"
#include "desktop/ui/automations/automations.h"
#include "desktop/ui/computer/computer_tools.h"
#include "desktop/ui/runs/registry.h"
#include "desktop/ui/runs/stops.h"

namespace ui {
namespace {

constexpr std::size_t largestMessage = 8u << 20;

class agentSocket {
public:
    // A closed window does not end `request`; the end of the server and the revoking of a device do.
    agentSocket(AgentChat& room, base::Context& request, std::unique_ptr<net::WebSocket> socket)
        : room(room),
          page(std::make_shared<AgentChatConn>(std::move(socket), Patience(), room.Cards)),
          run(request),
          requestEnd(request.OnCancel([this] { page->Drop(); })) {}
    ~agentSocket() { page->Close({1011, "agent chat closed"}); }

    void Serve();

private:
    void read();
    void changeMode(const AgentChatClientMsg& message);
    void begin(const AgentChatClientMsg& start, const std::string& workspace);
    std::string obstacleTo(const AgentChatClientMsg& start);

    AgentChat& room;
    const std::shared_ptr<AgentChatConn> page;
    base::Context run;
    const base::Context::Subscription requestEnd;
    base::Queue<AgentChatClientMsg> starts{1};
    RunControls controls;
    base::Threads helpers;  // last: they use the rest, and end with the page
};

void agentSocket::Serve() {
    if (!helpers.Start([this] { read(); }) || !helpers.Start([this] { page->KeepAlive(); })) return;
    const auto start = starts.Pop(page->Life());
    if (!start) return;
    starts.Close();

    auto workspace = start->Workspace.empty() ? assistant::DefaultWorkspace() : start->Workspace;
    if (!files::IsFolder(workspace)) {
        page->Tell({.Type = "ready", .Error = "workspace " + text::Quote(workspace) + " is not a directory"});
        return page->Close();
    }
    if (!workspace.starts_with('/')) workspace = files::Absolute(workspace).value_or(workspace);
    begin(*start, workspace);
}

// The run is counted before its chat is read, and no longer once the socket closes: so nothing is cut from the
// chat under it, and a page that has seen it end finds the chat idle.
void agentSocket::begin(const AgentChatClientMsg& start, const std::string& workspace) {
    const base::Hold onceTheChatIsFree([this] {
        room.Computer.Browser.TasksChanged();
        room.Automations.NoteActivity();
    });
    auto counted = room.Runs.Begin(start.ChatID);
    room.Automations.NoteActivity();  // only now: it wakes the scheduler, which must find the chat busy
    room.Computer.Browser.TasksChanged();
    auto stoppable = room.Stops.Register(start.ChatID, run);
    room.Stops.AwaitStopped(run, start.ChatID);  // people write on right after a Stop
    const base::Hold atTheEnd([this] { page->EndRun(); });
    const auto end = [&] {
        stoppable.Release();
        counted.Release();
        page->Close();
    };
    if (const auto obstacle = obstacleTo(start); !obstacle.empty()) {
        page->Tell({.Type = "ready", .Error = obstacle});
        return end();
    }
    page->SetChat(start.ChatID);
    if (start.Compact) {
        RunManualCompaction(run, room.Services, *page, start);
        return end();
    }
    WindowRun window(room, run, page, controls, start, workspace);
    if (window.Run()) end();
}

// Why the run can't start. The message then goes back into the composer.
std::string agentSocket::obstacleTo(const AgentChatClientMsg& start) {
    if (!room.Stops.IsFirst(start.ChatID, run))
        return "This task is working already, in another window or for an automation. Send your message when "
               "it has finished.";
    // A model that knows nothing of it would answer as if it did.
    const auto state = room.Services.Store.ChatTaskState(start.ChatID);
    if (start.Known && !state && state.error().Is(store::ErrNotFound))
        return "This task was deleted in another window, and what was said here with it. Start a new task.";
    return "";
}

void agentSocket::read() {
    const base::Hold atTheEnd([this] { page->Drop(); });
    while (auto message = page->Read()) {
        const auto& type = message->Type;
        if (type == "start") {
            starts.TryPush(*std::move(message));
        } else if (type == "mode") {
            changeMode(*message);
        } else if (type == "note") {
            controls.AddNote(message->Note);
        } else if (type == "pause" || type == "resume") {
            if (const auto paused = controls.SetPaused(type == "pause"))
                page->Tell({.Type = "paused", .Paused = *paused});
        } else if (type == "cancel") {
            run.Cancel(ErrStopped);
            return;
        }
    }
}

void agentSocket::changeMode(const AgentChatClientMsg& message) {
    const auto mode = assistant::ParseMode(text::Trim(message.Mode));
    const auto before = controls.SetMode(mode);
    if (!before) return;
    base::log::Info("permission mode changed mid-run", {{"from", String(*before)},
                                                        {"to", String(mode)},
                                                        {"requested", message.Mode},
                                                        {"chat", message.ChatID}});
    page->Tell(ModeMessage(mode));
}

}  // namespace

base::Result<> AgentChat::HandleAgentChat(Call& call) {
    auto socket = call.Writer.Upgrade({.MaxMessage = largestMessage});
    if (!socket) return PlainRefusal(426, socket.error().Text());
    agentSocket(*this, call.Ctx, *std::move(socket)).Serve();
    return {};
}

}  // namespace ui

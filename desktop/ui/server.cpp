#include "desktop/ui/server.h"

#include "assistant/prompt/scratch.h"
#include "base/files/files.h"
#include "base/heap.h"
#include "base/log.h"
#include "config/browser.h"
#include "desktop/ui/computer/person_control.h"
#include "desktop/ui/http/guards.h"
#include "desktop/ui/rooms.h"
#include "desktop/ui/runs/conversation.h"
#include "desktop/ui/runs/step_media.h"
#include "net/server/body_limit.h"
#include "net/server/server.h"

namespace ui {
namespace {

// A body is in memory before a guard sees its request. This much is enough for what a paired device sends.
constexpr std::size_t largestStrangersBody = 1u << 20;

void cleanScratch() {
    const auto cleaned = assistant::CleanScratch();
    if (cleaned.Error) base::log::Warn("scratch cleanup failed", {{"error", *cleaned.Error}});
    if (cleaned.Removed.empty()) return;
    base::log::Info(
        "reclaimed old session files",
        {{"sessions", cleaned.Removed.size()}, {"kept", cleaned.Kept}, {"bytes", cleaned.BytesFreed}});
}

// The program has ended without warning while the chat had a run. This may have done all but its last hooks.
void tellCutOff(store::Store& store, const std::string& chatID) {
    const auto chat = store.ChatWithOptions(chatID, store::Attachments::NamesOnly);
    if (!chat) return;  // it was deleted
    if (!chat->Messages.empty()) {
        const auto& last = chat->Messages.back();
        if (last.Role == StopRole || (last.Role == "assistant" && last.ToolCalls.empty())) return;
    }
    (void)store.AppendMessage(chatID, store::NewMessage(StopRole, CutOff));
}

// What goes on without a request. Each returns at once.
void startJobs(Rooms& rooms) {
    for (const auto& chat : rooms.Runs.Track(rooms.Store.DataFile("tasks-running")))
        tellCutOff(rooms.Store, chat);
    rooms.Automations.Start();
    (void)rooms.Cleaning.Start(cleanScratch);  // the next start cleans too
    (void)rooms.Cleaning.Start([&rooms] { SweepStepMedia(rooms.Store); });
    (void)rooms.Cleaning.Start([&rooms] { files::SweepTemporaries(rooms.Store.Dir()); });
}

}  // namespace

browser::HostOptions BrowserOptions(const ServerOptions& server) {
    auto options = browser::DefaultOptions();
    options.Flags = server.BrowserFlags;
    return options;
}

Server::Server(store::Store& store, ServerOptions options) : rooms(new ui::Rooms{store, std::move(options)}) {
    WatchPersonControl(rooms->Browser, rooms->Scopes, rooms->Runs, rooms->Holds, rooms->Options.Locate);
}

Server::~Server() { rooms->Automations.Quit(); }

bool Server::StopRuns(std::chrono::milliseconds grace) {
    base::Context quitting;
    base::Context waiting(quitting, grace);
    rooms->Automations.Quit();  // first, or their runs would count as stopped by the person
    rooms->Stops.StopAll(net::ErrServerClosed);
    while (!rooms->Runs.IDs().empty() && waiting.Sleep(std::chrono::milliseconds(20))) {
    }
    return rooms->Automations.Scheduler.WaitForRuns(waiting.Deadline()) && rooms->Runs.IDs().empty();
}

void Server::PrepareBrowser() {
    if (!config::NoBrowserPrepare()) rooms->Browser.Prepare();
}

void Server::StopBrowser() { rooms->Browser.Stop(); }

base::Result<> Server::Serve(net::Listener listener) {
    base::KeepHeapSmall();
    startJobs(*rooms);
    const auto& options = rooms->Options;
    const GuardOptions guards{
        .Token = options.Token,
        .Dev = options.Dev,
        .UpdateRequired = options.UpdateRequired,
        .AdmitDevice = std::bind_front(&RemoteBridge::Authorize, &rooms->Devices),
    };
    const auto largestBody = [guards](const net::Headers& headers) {
        return IsFromWindow(headers, guards) ? LargestUpload : largestStrangersBody;
    };
    http = TRY(net::ServeWithBodyLimit(std::move(listener), Guarded(Routes(*rooms), guards), largestBody));
    return {};
}

}  // namespace ui

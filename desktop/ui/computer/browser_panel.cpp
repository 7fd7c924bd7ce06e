#include "desktop/ui/computer/browser_panel.h"

#include <algorithm>

#include "base/queue.h"
#include "base/threads.h"
#include "desktop/ui/computer/browser_commands.h"
#include "platform/file_manager.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t largestMessage = 4u << 20;
constexpr std::size_t mostOrdered = 64, mostSideBySide = 16;  // beyond them, nothing more is read
constexpr auto writeLimit = 10s, pingLimit = 10s, betweenPings = 20s;
constexpr auto startLimit = 15min;  // the browser may have to be downloaded first

class panelSocket {
public:
    panelSocket(browser::Host& host, base::Context& request, std::unique_ptr<net::WebSocket> socket)
        : host(host), socket(std::move(socket)), viewer(host.Subscribe()), life(request) {}

    ~panelSocket() {
        viewer->Close();
        life.Cancel();
        helpers.Join();
        socket->Close();
    }

    base::Result<> Serve();

private:
    base::Result<> dispatch(BrowserClientMsg message);
    void carryOut(const BrowserClientMsg& message);
    void pump();
    void keepAlive();
    void send(std::string_view data, bool binary = false);

    browser::Host& host;
    const std::unique_ptr<net::WebSocket> socket;
    const std::unique_ptr<browser::Subscriber> viewer;
    base::Context life;
    base::Queue<BrowserClientMsg> ordered{mostOrdered};
    base::Queue<bool> placesTaken{mostSideBySide};
    base::Threads helpers;
};

base::Result<> panelSocket::Serve() {
    // Before the pump: a newer state must not be followed by this one.
    send(json::Write(viewer->Snapshot()));
    TRY(helpers.Start([this] { pump(); }));
    TRY(helpers.Start([this] { keepAlive(); }));
    TRY(helpers.Start([this] {
        base::Context limited(life, startLimit);
        (void)host.Ensure(limited);  // the state tells how it went
    }));
    TRY(helpers.Start([this] {
        for (auto next = ordered.Pop(life); next && !life.Cancelled(); next = ordered.Pop(life))
            carryOut(*next);
    }));
    for (;;)
        if (auto message = json::Read<BrowserClientMsg>(TRY(socket->Read(life)).Data))
            TRY(dispatch(*std::move(message)));
}

base::Result<> panelSocket::dispatch(BrowserClientMsg message) {
    const auto lane = LaneOf(message);
    if (lane == CommandLane::Ordered) return ordered.Push(life, std::move(message));
    if (lane == CommandLane::AtOnce) {
        carryOut(message);
        return {};
    }
    TRY(placesTaken.Push(life, true));
    return helpers.Start([this, message = std::move(message)] {
        const base::Hold place([this] { placesTaken.TryPop(); });
        carryOut(message);
    });
}

void panelSocket::carryOut(const BrowserClientMsg& message) {
    if (const auto reply = BrowserCommand(life, host, *viewer, message)) send(*reply);
}

void panelSocket::pump() {
    for (auto next = viewer->Next(life); next && !life.Cancelled(); next = viewer->Next(life)) {
        if (const auto* frame = std::get_if<browser::ViewFrame>(&*next))
            send(EncodeBrowserFrame(*frame), true);
        else
            send(std::get<std::string>(*next));
    }
}

void panelSocket::keepAlive() {
    while (life.Sleep(betweenPings)) {
        base::Context limited(life, pingLimit);
        if (!socket->Ping(limited)) life.Cancel();
    }
}

void panelSocket::send(std::string_view data, bool binary) {
    base::Context limited(life, writeLimit);
    if (!socket->Write(limited, data, binary)) life.Cancel();
}

}  // namespace

base::Result<> BrowserPanel::HandleBrowserSocket(Call& call) const {
    auto socket = call.Writer.Upgrade({.MaxMessage = largestMessage});
    if (!socket) return PlainRefusal(426, socket.error().Text());
    (void)panelSocket(Host, call.Ctx, *std::move(socket)).Serve();  // however it ends, the panel connects again
    return {};
}

base::Result<> BrowserPanel::BrowserFaviconRoute(Call& call) const {
    const auto icon = Host.Favicon(call.Ctx, call.Query("tab"));
    if (!icon) return call.AnswerEmpty();
    auto& headers = call.Writer.Headers();
    headers.Set("Cache-Control", "private, max-age=3600");
    headers.Set("Content-Security-Policy",
                "default-src 'none'; style-src 'unsafe-inline'");  // it may be an SVG
    return call.AnswerBytes(icon->ContentType, icon->Bytes);
}

base::Result<> BrowserPanel::BrowserRevealRoute(Call& call) const {
    const auto asked = call.Body<RevealRequest>({.Limit = 4096});
    if (!asked || asked->GUID.empty()) return Refusal(400, "Name the download.");
    const auto downloads = Host.Downloads();
    const auto found = std::ranges::find_if(downloads, [&](const browser::Download& download) {
        return download.GUID == asked->GUID && download.State == "completed" && !download.Path.empty();
    });
    if (found == downloads.end()) return Refusal(404, "That download is not available.");
    TRY(platform::RevealInFileManager(call.Ctx, found->Path));
    return call.Answer(RevealResponse{});
}

}  // namespace ui

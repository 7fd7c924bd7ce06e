// Starting the browser, starting it again when it has gone, and stopping it.
#include "assistant/browser/host_core.h"
#include "assistant/browser/install/builds.h"
#include "assistant/browser/install/find.h"
#include "base/files/files.h"
#include "base/log.h"

namespace browser {
namespace {

using namespace std::chrono_literals;

constexpr auto longestStart = 645s;  // the browser may have to be downloaded first
constexpr auto longestLaunch = 45s;
constexpr int mostRestarts = 3;
constexpr auto shortLife = 10s;  // a restored page may bring the browser down again and again
// A crash gives no last chance, and a sign-in may end long after the press: a chat in use is saved all the
// time.
constexpr auto betweenSaves = 1s, savedAfterUse = 60s;

base::Error stoppedError() {
    return base::Error("the browser was stopped (Kovo Wenlo is quitting or restarting)");
}

}  // namespace

HostCore::HostCore(HostOptions options)
    : Options(std::move(options)),
      Downloads(files::Join(Options.Folder, "downloads"), Options.DownloadsFolder) {
    if (Options.Builds) BuildsWatched = Options.Builds->OnChange([this] { Changed(); });
    keeper = std::jthread([this] { keep(); });
    announcer = std::jthread([this] { announce(); });
}

HostCore::~HostCore() {
    BuildsWatched.Release();
    Stop();
    Life.Cancel();
    keeper.join();
    announcer.join();
    Work.Join();
    Stop();  // background work may have started it again
}

void HostCore::InBackground(std::function<void()> work) {
    if (const auto started = Work.Start(std::move(work)); !started)
        base::log::Warn("browser work was dropped", {{"error", started.error()}});
}

base::Result<std::shared_ptr<devtools::Connection>> HostCore::Link() const {
    std::lock_guard lock(Mutex);
    if (!Connection) return base::Error(ErrGone, "the browser is not running");
    return Connection;
}

devtools::Answer HostCore::Call(base::Context& ctx, std::string_view method, json::Object parameters) const {
    return devtools::Session(TRY(Link()), "").Call(ctx, method, std::move(parameters));
}

base::Result<> HostCore::Ensure(base::Context& ctx) {
    const auto wake = ctx.OnCancel([this] {
        std::lock_guard lock(Mutex);
        StatusChanged.notify_all();
    });
    std::unique_lock lock(Mutex);
    if (Status == Status::Stopped || Status == Status::Failed) {
        TRY(ctx.Check());
        Status = Status::Starting;
        Failure.reset();
        KeeperWanted.TryPush(true);
        Changed();
    }
    while (Status != Status::Ready || !Connection->Alive()) {
        if (Status == Status::Failed) return *Failure;
        if (Status == Status::Stopped) return stoppedError();
        TRY(ctx.Check());
        StatusChanged.wait_until(lock, std::min(ctx.Deadline(), Clock::now() + 1s));
    }
    return {};
}

void HostCore::keep() {
    while (!Life.Cancelled()) {
        base::Context pause(Life, betweenSaves);
        (void)KeeperWanted.Pop(pause);  // or the time has passed
        std::unique_lock lock(Mutex);
        if (Status == Status::Ready && !Connection->Alive()) Status = Status::Restarting;
        const auto status = Status;
        lock.unlock();
        if (status == Status::Starting) {
            shortLives = 0;
            start(1);
        } else if (status == Status::Restarting) {
            shortLives = Clock::now() - lastStart < shortLife ? shortLives + 1 : 0;
            start(shortLives > mostRestarts ? 0 : mostRestarts);
        } else if (status == Status::Ready) {
            base::Context brief(Life, 5s);
            SaveChats(brief, Clock::now() - savedAfterUse);
            ReleaseIdleChats();
        }
    }
}

void HostCore::start(int attempts) {
    std::lock_guard one(Lifecycle);
    base::Context ctx(Life, longestStart);
    std::unique_lock lock(Mutex);
    if (Status != Status::Starting && Status != Status::Restarting) return;
    Starting = &ctx;
    lock.unlock();
    Changed();

    base::Result<> started = base::Error("the browser keeps stopping");
    for (int attempt = 0; attempt < attempts && !started && !ctx.Cancelled(); attempt++) {
        lose();
        started = launch(ctx);
    }
    if (!started) {
        base::log::Warn("the browser did not start", {{"error", started.error()}});
        lose();
    }
    lastStart = Clock::now();

    lock.lock();
    Starting = nullptr;
    if (ctx.Cancelled() && ctx.Cause()->Is(base::ErrCancelled)) return;  // by Stop, which says what comes next
    Status = started ? Status::Ready : Status::Failed;
    if (!started) Failure = started.error();
    StatusChanged.notify_all();
    Changed();
}

base::Result<> HostCore::launch(base::Context& ctx) {
    const auto program = TRY(FindBrowser(ctx, Options.Builds.get()));
    base::Context limited(ctx, longestLaunch);
    TRY(files::MakeFolders(Options.Folder, 0700), "make the browser's folder");
    Process = TRY(devtools::Process::Launch(
        limited, {program, files::Join(Options.Folder, "profile"), Options.Flags},
        [this](const devtools::Event& event) { Take(event); },
        [this] {
            CloseAllTabs();
            KeeperWanted.TryPush(true);
        }));
    (void)files::RemoveAll(Downloads.Staging);  // only leftovers, and the profile is ours now

    std::map<std::string, Clock::time_point> interrupted;  // with when each was last needed
    {
        std::lock_guard lock(Mutex);
        Connection = Process->Link();
        Generation++;
        for (const auto& [name, chat] : Chats)
            if (chat->Lost && !chat->Lost->empty()) interrupted[name] = chat->Needed;
    }
    json::Object files;
    files["patterns"].emplace_array().push_back(json::Object{{"urlPattern", "file://*"}});
    TRY(Call(limited, "Fetch.enable", std::move(files)));
    TRY(Call(limited, "Target.setDiscoverTargets", {{"discover", true}}));
    TRY(Call(limited, "Target.setAutoAttach",
             {{"autoAttach", true}, {"waitForDebuggerOnStart", true}, {"flatten", true}}));
    for (const auto& [name, needed] : interrupted) {
        const auto opened = OpenChat(limited, name);
        // This is no use of it. Else a browser that stops often never lets a chat go, and each start is slower.
        std::lock_guard lock(Mutex);
        ChatLocked(name)->Needed = needed;
        if (!opened) return opened.error();
    }
    return {};
}

// Ends what is left of the process. Its connection's end has closed the tabs.
void HostCore::lose() {
    Process.reset();
    std::lock_guard lock(Mutex);
    Connection.reset();
}

void HostCore::Stop() {
    std::unique_lock lock(Mutex);
    const bool wasReady = std::exchange(Status, Status::Stopped) == Status::Ready;
    if (Starting) Starting->Cancel();
    StatusChanged.notify_all();
    lock.unlock();

    std::lock_guard one(Lifecycle);
    lock.lock();
    if (Status == Status::Ready) return;  // somebody has started it again meanwhile
    lock.unlock();
    base::Context root;
    base::Context brief(root, 5s);
    if (wasReady) SaveChats(brief, Clock::time_point::min());
    lose();
    Changed();
}

base::Result<> Host::Recovered(base::Context& ctx, int generation) {
    base::Context limited(ctx, 60s);
    for (const auto began = Clock::now();;) {
        {
            std::lock_guard lock(core->Mutex);
            if (core->Status == Status::Failed) return base::Error(core->Failure->Text());
            if (core->Status == Status::Stopped) return stoppedError();
            const bool ready = core->Status == Status::Ready && core->Connection->Alive();
            if (ready && core->Generation > generation) return {};
            if (ready && Clock::now() - began >= 1500ms) return ErrOnlyPageClosed;
        }
        TRY(limited.Sleep(100ms), "the browser did not come back");
    }
}

}  // namespace browser

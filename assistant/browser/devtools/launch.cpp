#include "assistant/browser/devtools/launch.h"

#include <fmt/format.h>

#include "assistant/browser/devtools/session.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/process/child.h"
#include "base/process/piped_program.h"
#include "base/text.h"
#include "config/child_environment.h"

namespace browser::devtools {
namespace {

using namespace std::chrono_literals;

constexpr int profileInUse = 21;  // the browser's exit status
constexpr std::size_t keptErrorBytes = 600;

std::vector<std::string> commandLine(const LaunchOptions& options) {
    std::vector<std::string> line{
        options.Program,
        "--headless",
        "--remote-debugging-pipe",
        "--user-data-dir=" + options.Profile,
        "--no-startup-window",
        "--no-first-run",
        "--disable-background-networking",
        "--disable-component-update",
        "--disable-sync",
        "--password-store=basic",
        "--use-mock-keychain",
        // A page that comes back from that cache tells of no load. A sandboxed frame in a process of its own
        // may run before it is prepared, and in a sealed tab nothing may. The others are windows that nobody
        // sees.
        "--disable-features=BackForwardCache,IsolateSandboxedIframes,Translate,WebUIOmniboxPopup,"
        "WebUIOmniboxAimPopup,InitialWebUI",
        // Without a window it claims to have no mouse, and pages show what they show to telephones.
        "--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes="
        "4",
        "--force-device-scale-factor=2",  // a cast is never sharper than this
        // Calls between browsers go around the proxy that keeps a sealed tab from the network.
        "--webrtc-ip-handling-policy=disable_non_proxied_udp",
    };
    if (::geteuid() == 0) {
        base::log::Warn("the browser runs without its sandbox, which it can't have as root");
        line.push_back("--no-sandbox");
    }
    line.insert(line.end(), options.Flags.begin(), options.Flags.end());
    return line;
}

// A browser makes a folder for the socket by which a second one finds it, and links to that from its profile.
constexpr auto socketName = "SingletonSocket";

std::string socketFolderOf(const std::string& profile) {
    const auto socket = files::Resolve(files::Join(profile, socketName));
    if (!socket || files::IsInside(profile, *socket)) return "";
    return std::string(files::Folder(*socket));
}

// One that was killed has not. Only by name: a folder that holds anything else stays.
void removeSocketFolder(const std::string& folder) {
    for (const auto* name : {socketName, "SingletonCookie"}) (void)files::Remove(files::Join(folder, name));
    (void)files::Remove(folder);
}

}  // namespace

base::Result<std::unique_ptr<Process>> Process::Launch(base::Context& ctx, const LaunchOptions& options,
                                                       std::function<void(const Event&)> onEvent,
                                                       std::function<void()> onEnd) {
    TRY(files::MakeFolders(options.Profile, 0700), "make the browser's folder");
    std::unique_ptr<Process> process(new Process());
    {
        auto calls = TRY(base::NewPipe());
        auto answers = TRY(base::NewPipe());
        auto errors = TRY(base::NewPipe());
        process->child = TRY(base::Child::Start({.Arguments = commandLine(options),
                                                 .Environment = config::WithoutSecrets(),
                                                 .Descriptors = {calls.Read.Number(), answers.Write.Number()}},
                                                {.Errors = errors.Write.Number()}),
                             "start the browser");
        process->connection = std::make_shared<Connection>(std::move(answers.Read), std::move(calls.Write));
        process->errorReader = std::jthread(
            [self = process.get(), from = std::move(errors.Read)] { self->keepLastWords(from.Number()); });
    }
    process->connection->Listen(std::move(onEvent), std::move(onEnd));
    const auto version = Session(process->connection, "").Call(ctx, "Browser.getVersion");
    if (!version) return process->whyNotStarted(version.error(), options.Profile);
    process->socketFolder = socketFolderOf(options.Profile);  // only now is the profile known to be this one's
    return process;
}

Process::~Process() {
    if (connection) {
        connection->Send("", "Browser.close", {});
        (void)endsWithin(3s);  // if not, it is killed
        child->KillGroup();
        connection->Close();
    }
    if (!socketFolder.empty()) removeSocketFolder(socketFolder);
    life.Cancel();
}

int Process::Pid() const { return child->Pid(); }

bool Process::endsWithin(std::chrono::milliseconds time) {
    pollfd end{child->Ended(), POLLIN, 0};
    base::Poll({&end, 1}, base::Context::Clock::now() + time);
    return end.revents != 0;
}

void Process::keepLastWords(int descriptor) {
    for (;;) {
        const auto piece = base::ReadSome(life, descriptor);
        if (!piece || piece->empty()) return;
        lastWords += *piece;
        if (lastWords.size() > keptErrorBytes) lastWords.erase(0, lastWords.size() - keptErrorBytes);
    }
}

base::Error Process::whyNotStarted(const base::Error& error, const std::string& profile) {
    if (!IsGone(error) || !endsWithin(2s)) return base::Error("the browser did not start: " + error.Text());
    child->KillGroup();
    const int status = base::ExitStatus(child->Wait());
    if (status == profileInUse)
        return base::Error(
            fmt::format("the browser's folder {} is in use: is Kovo Wenlo running twice?", profile));
    (void)life.Sleep(100ms);  // for its last lines; a helper of its own may keep the pipe open
    life.Cancel();
    errorReader.join();
    const auto said = text::ToUtf8(text::Trim(lastWords));
    return base::Error(
        fmt::format("the browser ended at its start (status {}){}{}", status, said.empty() ? "" : ": ", said));
}

}  // namespace browser::devtools

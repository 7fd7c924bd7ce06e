/*
 * Runs a login shell in a pseudo-terminal, keeps its latest output and hands it to any number of
 * viewers. The watcher thread drives a session: it reads chunks, publishes them to the buffer and
 * the feeds, then waits for the shell's end and records it. Close only cancels life; that ends the
 * watcher's read, and the watcher then hangs up on the shell. The session's mutex guards what
 * callers and the watcher share, and slow calls on the terminal are made outside it, on a shared
 * pointer copied under the lock.
 */
#include "desktop/ui/terminals/session.h"

#include <re2/re2.h>
#include <signal.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/log.h"
#include "base/process/no_terminal.h"
#include "base/text.h"
#include "config/child_environment.h"
#include "config/environment.h"
#include "desktop/ui/http/whole_seconds.h"
#include "platform/programs.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t scrollbackBytes = 256u << 10;
// Bytes, not chunks: a busy shell prints thousands of tiny ones in the time that a page takes to draw.
constexpr std::size_t mostPending = 8u << 20;
constexpr auto timeToLeave = 500ms;  // a shell that is hung up on saves its history

std::string loginShell() {
    if (auto chosen = config::QuotedVar("SHELL"); !chosen.empty()) return chosen;
    return files::Exists("/bin/zsh") ? "/bin/zsh" : "/bin/sh";
}

// Each job has a process group of its own, and not every shell passes the signal on.
void hangUp(pid_t session) {
    for (const auto program : platform::RunningPrograms()) {
        // getsid(0) would ask about this very process, and kill with zero or a negative number
        // reaches whole groups.
        if (program <= 0 || ::getsid(program) != session) continue;
        ::kill(program, SIGHUP);
        ::kill(program, SIGCONT);  // one that is stopped would never learn of it
    }
}

}  // namespace

std::string TerminalFeed::Next(base::Context& ctx) {
    // Looks at pending before the first wait, and once more after Pop has failed, so output that
    // came before the end is still given out. A wake-up left over from output already taken finds
    // pending empty and waits again.
    for (bool more = true;; more = news.Pop(ctx).has_value()) {
        std::lock_guard lock(mutex);
        if (!pending.empty() || !more) return std::exchange(pending, {});
    }
}

bool TerminalFeed::Add(std::string_view chunk) {
    std::lock_guard lock(mutex);
    // The flag is needed because pending is emptied: without it a later small chunk would fit
    // again and leave a gap in the output.
    if (overrun || pending.size() + chunk.size() > mostPending) {
        overrun = true;
        pending = std::string();  // attaching again is the quicker way to the present
        End();
        return false;
    }
    pending += chunk;
    // May find the queue full, which does no harm: one waiting wake-up is enough, as Next takes
    // everything at once.
    news.TryPush(true);
    return true;
}

base::Result<std::shared_ptr<TerminalSession>> TerminalSession::Start(std::string id, std::string title,
                                                                      std::string dir) {
    const auto program = loginShell();
    const auto folder = files::Stat(dir);
    // A folder that does not exist is left out of the start, yet the view keeps the one that was
    // asked for.
    auto shell = base::Terminal::Start({.Arguments = {program, "-l"},
                                        .Folder = folder && folder->IsFolder ? dir : "",
                                        .Environment = config::WithoutSecrets({"TERM=xterm-256color"})},
                                       {});
    if (!shell)
        return shell.error().Is(base::ErrNoTerminal) ? shell.error() : shell.error().Wrap("start the shell");

    if (title.empty()) {
        // "/bin/zsh" gives "zsh".
        title = files::Base(program);
        if (title.ends_with(".exe")) title.resize(title.rfind('.'));
    }
    base::log::Info("terminal session started", {{"id", id}, {"title", title}});
    // The constructor is private, out of reach of make_shared. It also starts the watcher.
    return std::shared_ptr<TerminalSession>(
        new TerminalSession({std::move(id), std::move(title), std::move(dir)}, *std::move(shell)));
}

std::shared_ptr<TerminalFeed> TerminalSession::Attach() {
    // The replay is copied and the feed registered under one lock, so a chunk lands in exactly one
    // of the two, neither lost nor doubled.
    std::lock_guard lock(mutex);
    auto feed = std::make_shared<TerminalFeed>(scrollbackLocked());
    std::erase_if(feeds, [](const auto& each) { return each.expired(); });
    if (view.Exited)
        feed->End();
    else
        feeds.push_back(feed);
    return feed;
}

base::Result<> TerminalSession::Type(base::Context& ctx, std::string_view input) {
    const auto open = terminal();
    if (!open) return base::Error("the shell has ended");
    return open->Write(ctx, input);
}

void TerminalSession::Resize(base::Terminal::Size size) {
    if (const auto open = terminal()) (void)open->Resize(size);  // fails only for one that is ending
}

TerminalSessionView TerminalSession::View() const {
    std::lock_guard lock(mutex);
    auto now = view;
    now.Started = WholeSeconds(started).Local();
    if (!now.Exited) now.Seconds = (base::Time::Now() - started) / 1s;
    return now;
}

std::vector<std::string> TerminalSession::RecentOutput(std::size_t lines) const {
    // Removes colour and cursor sequences, titles and other control strings, short escapes and
    // control characters, but keeps tab, line feed and carriage return. Latin1 matches byte by
    // byte, as the scrollback may begin in the middle of a UTF-8 character.
    static const RE2 escapes(
        R"(\x1b\[[0-9;?]*[ -/]*[@-~]|\x1b\][^\x07\x1b]*(\x07|\x1b\\)|\x1b[PX^_][^\x1b]*\x1b\\|\x1b[ -/]*[0-~]|)"
        R"([\x00-\x08\x0b\x0c\x0e-\x1f\x7f])",
        RE2::Latin1);
    std::unique_lock lock(mutex);
    auto plain = scrollbackLocked();
    // The copy is cleaned without the lock, so the watcher can go on publishing.
    lock.unlock();
    RE2::GlobalReplace(&plain, escapes, "");
    plain = text::ReplaceAll(plain, "\r\n", "\n");
    const auto all = text::Split(plain, "\n");
    const auto kept = std::span(all).last(std::min(lines, all.size()));
    return {kept.begin(), kept.end()};
}

std::string TerminalSession::LiveCwd(base::Context& ctx) const {
    const auto open = terminal();
    const auto folder = open ? platform::WorkingFolder(ctx, open->Pid()) : "";
    // Falls back to the folder asked for once the shell has ended or its own cannot be found.
    return folder.empty() ? View().Dir : folder;
}

void TerminalSession::watch() {
    const auto program = terminal();
    while (!life.Cancelled()) {
        const auto chunk = program->Read(life).value_or("");
        // An error, the end of the output and Close all arrive here as an empty chunk.
        if (chunk.empty()) break;
        publish(chunk);
    }
    const int exitCode = awaitEnd(*program);
    finish(exitCode);
    base::log::Info("terminal session ended", {{"id", View().ID}, {"exit", exitCode}});
}

int TerminalSession::awaitEnd(base::Terminal& program) {
    base::Context always;
    // Fails once Close has cancelled life. The shell then gets the hang-up and half a second
    // before it is killed; the later waits use contexts that do not depend on life.
    if (!program.Wait(life)) {
        hangUp(program.Pid());
        base::Context moment(always, timeToLeave);
        if (!program.Wait(moment)) program.Kill();
    }
    const auto status = program.Wait(always);
    if (!status) return 1;
    return program.Signal() ? -1 : *status;
}

void TerminalSession::publish(std::string_view chunk) {
    std::lock_guard lock(mutex);
    output += chunk;
    // Trims only above 512 KiB, and then down to 256 KiB: 524,289 bytes lose the oldest 262,145.
    // Most chunks are thus appended without moving the buffer.
    if (output.size() > 2 * scrollbackBytes) output.erase(0, output.size() - scrollbackBytes);
    // Drops viewers that have let go and those that fell too far behind.
    std::erase_if(feeds, [&](const auto& each) {
        const auto feed = each.lock();
        return !feed || !feed->Add(chunk);
    });
}

void TerminalSession::finish(int exitCode) {
    // One lock for the flag and the feeds: an Attach comes either before, and its feed is ended
    // here, or after, and it ends the feed itself.
    std::lock_guard lock(mutex);
    view.Exited = true;
    view.ExitCode = exitCode;
    view.Seconds = (base::Time::Now() - started) / 1s;
    shell.reset();
    for (const auto& each : std::exchange(feeds, {}))
        if (const auto feed = each.lock()) feed->End();
}

std::shared_ptr<base::Terminal> TerminalSession::terminal() const {
    std::lock_guard lock(mutex);
    return shell;
}

std::string TerminalSession::scrollbackLocked() const {
    return output.substr(output.size() - std::min(output.size(), scrollbackBytes));
}

}  // namespace ui

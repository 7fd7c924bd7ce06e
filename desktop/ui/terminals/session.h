// One of the person's shells. It outlives the page, and tells whoever attaches what it has printed lately.
#pragma once
#include <memory>
#include <mutex>
#include <thread>

#include "base/json/json.h"
#include "base/process/process.h"
#include "base/queue.h"

namespace ui {

struct TerminalSessionView {
    std::string ID;
    std::string Title;
    std::string Dir;  // as asked for
    base::Time Started;
    bool Exited = false;
    int ExitCode = 0;  // -1: a signal ended it
    std::int64_t Seconds = 0;
};
constexpr auto JsonFields(const TerminalSessionView&) {
    return json::Fields{
        json::Field("id", &TerminalSessionView::ID),
        json::Field("title", &TerminalSessionView::Title),
        json::Field("dir", &TerminalSessionView::Dir, json::WhenSet),
        json::Field("started", &TerminalSessionView::Started),
        json::Field("exited", &TerminalSessionView::Exited),
        json::Field("exitCode", &TerminalSessionView::ExitCode),
        json::Field("seconds", &TerminalSessionView::Seconds),
    };
}

// The output on its way to one viewer, without a gap: it ends where something would have to be left out. Safe
// to use from several threads.
class TerminalFeed {
public:
    explicit TerminalFeed(std::string replay) : Replay(std::move(replay)) {}

    const std::string Replay;              // what was printed before
    std::string Next(base::Context& ctx);  // all that has come since; empty: the end
    bool Add(std::string_view chunk);      // never waits; false: the feed has ended
    void End() { news.Close(); }           // what has come is still given out

private:
    base::Queue<bool> news{1};

    // Guarded by mutex.
    std::mutex mutex;
    std::string pending;
    bool overrun = false;
};

// Safe to use from several threads.
class TerminalSession {
public:
    static base::Result<std::shared_ptr<TerminalSession>> Start(std::string id, std::string title,
                                                                std::string dir);
    ~TerminalSession() { Close(); }  // and waits until the shell has ended

    std::shared_ptr<TerminalFeed> Attach();  // letting go of it detaches
    base::Result<> Type(base::Context& ctx, std::string_view input);
    void Resize(base::Terminal::Size size);
    void Close() { life.Cancel(); }

    TerminalSessionView View() const;
    std::vector<std::string> RecentOutput(std::size_t lines) const;  // without escapes
    std::string LiveCwd(base::Context& ctx) const;

private:
    TerminalSession(TerminalSessionView view, std::shared_ptr<base::Terminal> shell)
        : view(std::move(view)), shell(std::move(shell)) {}

    void watch();
    int awaitEnd(base::Terminal& program);
    void publish(std::string_view chunk);
    void finish(int exitCode);
    std::shared_ptr<base::Terminal> terminal() const;
    std::string scrollbackLocked() const;

    const base::Time started = base::Time::Now();
    base::Context life;

    // Guarded by mutex.
    mutable std::mutex mutex;
    TerminalSessionView view;
    std::shared_ptr<base::Terminal> shell;  // let go at the end, while somebody may still be typing
    std::string output;                     // the newest; up to twice of what is given out
    std::vector<std::weak_ptr<TerminalFeed>> feeds;

    std::jthread watcher{[this] { watch(); }};  // last: it has ended before the fields it uses go
};

}  // namespace ui

// What the browser's events say about a page: its frames, its navigations, its requests.
#pragma once
#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/browser/devtools/connection.h"

namespace browser {

using Clock = base::Context::Clock;

// A frame of the page's own site. Those of other sites live in other processes.
struct Frame {
    std::string ID, Parent;
    int Document = 0;  // a new one for each that the frame shows
};

// The page at one moment. The numbers only grow.
struct Moment {
    int Version = 0;
    bool Navigating = false;  // until the new document has been read
    int Starts = 0, Commits = 0, SameDocument = 0, Windows = 0;
    bool Dialog = false;
    int Sent = 0;           // requests, and messages over an open connection
    int YoungRequests = 0;  // under way, and worth waiting for
    int Requests = 0;
    Clock::time_point LastRequest{}, LastInput{}, LastKey{};
};

// Safe to use from several threads.
class Progress {
public:
    explicit Progress(std::string mainFrame) : main(std::move(mainFrame)), frames{{main, "", 0}} {}

    void Take(const devtools::Event& event);
    void Wake();  // something else has changed
    void NoteInput();
    void NoteKey();  // a typed one
    void ForgetRequests();

    Moment Now() const;
    // Waits until the Version is another, at most for `time`.
    base::Result<> AwaitNews(base::Context& ctx, int version, Clock::duration time);

    const std::string& MainFrame() const { return main; }
    std::vector<Frame> Frames() const;  // the main one first, parents before their children

private:
    struct request {
        Clock::time_point Began, Heard;  // Heard: the last piece of its answer
    };
    void takeFrameLocked(std::string_view method, const json::Value& params);
    void takeRequestLocked(std::string_view method, const json::Value& params);
    void dropChildrenLocked(const std::string& parent);

    const std::string main;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::condition_variable changed;
    Moment now;
    bool committed = false;  // the navigation under way has its document
    std::vector<Frame> frames;
    int documents = 0;
    std::map<std::string, request> requests;
};

}  // namespace browser

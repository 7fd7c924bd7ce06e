// Our scripts in a page: an isolated world in each frame, which the page's own scripts can't reach.
#pragma once
#include <set>

#include "assistant/browser/devtools/session.h"
#include "assistant/browser/page/progress.h"

namespace browser {

inline constexpr base::ErrorKind ErrDocumentChanged{"the page went on to another document"};

// A function of page/scripts/api.js, and what it is given.
struct ScriptCall {
    std::string_view Function;
    json::Object Argument{};
};

// Safe to use from several threads.
class Worlds {
public:
    Worlds(devtools::Session& session, Progress& progress) : session(session), progress(progress) {}

    // An empty `frame` is the main one.
    devtools::Answer Call(base::Context& ctx, const std::string& frame, ScriptCall call);
    // The same for a function that answers with an element: the protocol's handle of it, or nothing.
    base::Result<std::string> Handle(base::Context& ctx, const std::string& frame, ScriptCall call);
    devtools::Answer Evaluate(base::Context& ctx, const std::string& expression);

    // The parent's reference to the element that holds this frame.
    base::Result<int> Owner(base::Context& ctx, const Frame& frame);
    // Tells the scripts what they can't see by themselves: who listens for presses, and closed shadow roots.
    base::Result<> Discover(base::Context& ctx, const std::string& frame);

private:
    struct world {
        int Document = -1, Context = 0;
        std::string Api;  // handles
        std::string DocumentNode;
        std::set<int> Listeners{};  // nodes that the scripts have been told of
        std::map<std::string, int> Owners{};
    };
    struct place {
        int Context;
        std::string Api, DocumentNode;
    };
    base::Result<place> enter(base::Context& ctx, const std::string& frame);
    base::Result<world> install(base::Context& ctx, const Frame& frame);
    devtools::Answer run(base::Context& ctx, std::string_view method, json::Object parameters);
    devtools::Answer invoke(base::Context& ctx, const place& at, ScriptCall call, bool byValue);
    devtools::Answer handOver(base::Context& ctx, const place& at, std::string_view function,
                              const std::vector<int>& nodes);
    base::Result<> discoverListeners(base::Context& ctx, const std::string& frame, const place& at);
    base::Result<> discoverRoots(base::Context& ctx, const place& at);
    void freeIfStuck(Clock::time_point asked);

    devtools::Session& session;
    Progress& progress;

    // Guarded by mutex.
    std::mutex mutex;
    std::map<std::string, world> worlds;  // by frame
    std::optional<Clock::time_point> silentSince;
};

}  // namespace browser

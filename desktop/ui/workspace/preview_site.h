// A folder as a web site of its own, for a frame of the window and for the person's browser.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "desktop/ui/http/call.h"
#include "net/server/server.h"

namespace ui {

// http://localhost:PORT/. The port makes an origin, so its pages keep what they store and load their own data,
// while the window's server (at 127.0.0.1, with its cookie) and every other folder stay closed to them. A page
// may be a stranger's: it loads from its own folder only, and never what is hidden there. Where a browser shows
// it in a tab of its own, it gets a frame from us, as it has one in the window: no policy keeps a page that has
// the tab from going to its author's address with what it has read. That frame is at another port of localhost.
// At another name browsers would take the page for a third party's, and refuse what it stores; here it also sees
// the cookies that other servers of localhost have set for scripts. Safe to use from several threads.
class PreviewSite {
public:
    // On `port` if that is free: what the pages stored before belongs to it.
    static base::Result<std::shared_ptr<PreviewSite>> Open(std::string workspace, std::uint16_t port = 0);

    const std::string ID;
    const std::string Workspace;
    std::uint16_t Port() const { return port; }

    // The address of a page that is opened now. A built site counts its addresses from its own folder: what
    // isn't at the top is looked for beside this page.
    std::string Show(std::string_view entry);
    // Whether the page at this address has asked for something from the web since it was last loaded.
    bool LacksWeb(const std::string& path) const;

    void Touch(base::Time now);
    base::Time Touched() const;  // when it was last asked for anything

private:
    explicit PreviewSite(std::string workspace);
    base::Result<> serve(Call& call);
    void takeReport(const std::string& body);

    std::uint16_t port = 0, framePort = 0;  // fixed once opened

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::string shownFolder;
    std::set<std::string> lackWeb;
    base::Time touched = base::Time::Now();

    std::unique_ptr<net::Server> server, frameServer;  // last: they call back
};

}  // namespace ui

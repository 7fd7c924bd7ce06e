// What can be done with the page in a tab. An action is: Begin, act, Watch::Settle.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "assistant/browser/devtools/errors.h"
#include "assistant/browser/page/records.h"
#include "base/context.h"
#include "base/hold.h"
#include "base/json/json.h"

namespace browser {

struct PageCore;

// Sees what happens on a page from Page::Begin on. Belongs to one thread, and must not outlive its Page.
class Watch {
public:
    Watch(Watch&&) noexcept;
    ~Watch();  // ends it

    // Waits until the page is quiet, and ends the watch. A navigation under way stretches the budget.
    Change Settle(base::Context& ctx, Duration budget);
    void Quick();  // Settle won't wait for typing to pause, nor for suggestions
    void End();

private:
    friend class Page;
    struct state;
    explicit Watch(std::unique_ptr<state> self);
    std::unique_ptr<state> self;
};

// Safe to use from several threads; actions take turns. A limit of 0 or less stands for the usual one.
class Page {
public:
    explicit Page(std::shared_ptr<PageCore> core) : core(std::move(core)) {}

    // Going places.
    base::Result<> Navigate(base::Context& ctx, const std::string& address);  // waits for the document
    base::Result<> History(base::Context& ctx, int steps);                    // -1 is one page back
    base::Result<> Back(base::Context& ctx) { return History(ctx, -1); }
    std::string URL(base::Context& ctx);  // empty when it can't be read
    std::string Title(base::Context& ctx);

    // In our own world of the main frame: the document is there, the page's variables are not. Awaits a
    // promise.
    base::Result<json::Value> Evaluate(base::Context& ctx, const std::string& expression);
    // One command of the DevTools protocol.
    base::Result<json::Value> Call(base::Context& ctx, std::string_view method, json::Object parameters = {});

    // Waiting.
    Watch Begin(base::Context& ctx);
    base::Hold HoldNetwork(base::Context& ctx);  // requests are followed between watches too
    // None: nothing came in time. `heard`: wait for new text, not for new controls.
    std::optional<Change> AwaitChange(base::Context& ctx, Duration budget, Duration wait, bool heard);
    // None: it was not loading. `thin`: a page with next to nothing on it counts as loading.
    std::optional<Change> AwaitLoaded(base::Context& ctx, Duration budget, Duration most, bool thin);
    bool AwaitContent(base::Context& ctx, Duration budget);  // false: it was not blank
    bool HasNews(base::Context& ctx);
    base::Result<> WaitPresent(base::Context& ctx, const std::string& selector, const std::string& text,
                               Duration limit);

    // Elements. `acted` is filled as far as the action got; failures about the target carry a TargetError.
    base::Result<browser::Snapshot> Snapshot(base::Context& ctx, SnapshotOptions options = {});
    // `option`: the text to fill in, which may name one of several answers.
    base::Result<Identity> Identify(base::Context& ctx, const Target& target, Purpose purpose = Purpose::Press,
                                    std::string_view option = {});
    base::Result<> ClickTarget(base::Context& ctx, const Target& target, Acted& acted);
    base::Result<> FillTarget(base::Context& ctx, const std::string& text, const Target& target, Acted& acted);
    base::Result<> FillAndChoose(base::Context& ctx, const std::string& text, const std::string& wanted,
                                 const Target& target, Acted& acted);
    // A field may drop later what it has shown. One last look, before what was filled is told as done: at all
    // fields since BeginFills, and the last one is left first. An error names those that show something else.
    void BeginFills();
    base::Result<> LookAgain(base::Context& ctx);
    // An empty target: whatever has the focus.
    base::Result<> PressKeys(base::Context& ctx, const std::vector<std::string>& names, const Target& target,
                             Acted& acted);
    base::Result<> SetInputFiles(base::Context& ctx, const std::string& selector,
                                 const std::vector<std::string>& paths);

    // Reading.
    std::string Preview(base::Context& ctx, int length);  // empty on failure
    base::Result<std::string> Text(base::Context& ctx, const std::string& selector, int limit);  // 0: all
    base::Result<std::vector<Link>> Links(base::Context& ctx, int limit);
    base::Result<std::vector<Field>> Fields(base::Context& ctx, int limit);
    base::Result<std::vector<Scroller>> Scrollers(base::Context& ctx);
    base::Result<ScrollState> Scroll(base::Context& ctx, const ScrollRequest& request);
    // `chunks` keeps what was read before a failure.
    base::Result<> ReadProgressively(base::Context& ctx, const std::string& selector, int passes,
                                     std::vector<ReadChunk>& chunks);
    std::vector<std::string> OtherSitesFrames(base::Context& ctx);
    base::Result<std::vector<Media>> MediaElements(base::Context& ctx);
    base::Result<std::string> ControlMedia(base::Context& ctx, const std::string& selector,
                                           const std::string& action, double value);

    // Pictures and files, as bytes.
    base::Result<std::string> Screenshot(base::Context& ctx);  // JPEG
    base::Result<> AnnotateMarks(base::Context& ctx);
    void ClearAnnotations(base::Context& ctx);
    base::Result<std::string> PrintPDF(base::Context& ctx);
    base::Result<std::string> FetchBinary(base::Context& ctx, const std::string& address,
                                          std::size_t limit = 64u << 20);

    // For a person who watches. `onFrame` is called until the Hold ends, on the connection's thread: it must
    // not wait, nor call the browser.
    base::Result<base::Hold> StartScreencast(base::Context& ctx, int maxWidth, int maxHeight,
                                             std::function<void(const CastFrame&)> onFrame);
    base::Result<> ClickAtFraction(base::Context& ctx, double x, double y);
    base::Result<> ScrollAtFraction(base::Context& ctx, double x, double y, double deltaY);
    base::Result<> PressKey(base::Context& ctx, const std::string& name);
    base::Result<> MinimizeWindow(base::Context&) { return {}; }  // the panel is its only window

private:
    const std::shared_ptr<PageCore> core;
};

}  // namespace browser

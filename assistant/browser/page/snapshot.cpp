// The numbered listing: each frame offers its best elements, and the best of all are kept.
#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/target.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

struct offered {
    SnapItem Item;
    bool IsField = false;
    double Cost = 0;  // what costs least is listed first
    int Order = 0;
};

// Adds the counts to the snapshot, as if nothing were listed.
base::Result<> offer(base::Context& ctx, PageCore& page, const ShownFrame& frame,
                     const SnapshotOptions& options, Snapshot& snapshot, std::vector<offered>& all) {
    // Taken before the call: one that fails may have given them out all the same.
    const int first = std::exchange(page.Marks->Next, page.Marks->Next + options.Limit);
    const auto answer = TRY(page.Worlds.Call(ctx, frame.ID,
                                             {"list",
                                              {{"next", first},
                                               {"limit", options.Limit},
                                               {"beyond", options.InViewOnly ? 0 : options.Beyond},
                                               {"onlyNew", options.OnlyNew},
                                               {"needs", options.Needs},
                                               {"top", frame.ViewTop - frame.Top},
                                               {"bottom", frame.ViewBottom - frame.Top}}}));
    page.Marks->Next = IntAt(answer, "next");
    for (const auto& item : ListAt(answer, "items"))
        all.push_back(
            {ItemFrom(item), FlagAt(item, "field"), NumberAt(item, "cost"), static_cast<int>(all.size())});
    snapshot.Total += IntAt(answer, "total");
    snapshot.InView += IntAt(answer, "inView");
    snapshot.MoreAbove += IntAt(answer, "above");
    snapshot.MoreBelow += IntAt(answer, "below");
    snapshot.MoreFields += IntAt(answer, "fields");
    if (frame.ID != page.Progress.MainFrame()) return {};
    snapshot.URL = TextAt(answer, "url");
    snapshot.Title = TextAt(answer, "title");
    snapshot.ScrollY = IntAt(answer, "scrollY");
    snapshot.Height = IntAt(answer, "height");
    snapshot.Viewport = IntAt(answer, "viewport");
    return {};
}

void keepBest(std::vector<offered> all, const SnapshotOptions& options, Snapshot& snapshot) {
    std::ranges::stable_sort(all, {}, &offered::Cost);
    const auto inView = std::ranges::count(all, "", [](const offered& each) { return each.Item.Where; });
    all.resize(
        std::min<std::size_t>({all.size(), std::size_t(options.Limit), std::size_t(inView + options.Beyond)}));
    std::ranges::sort(all, {}, [](const offered& each) { return std::tie(each.Item.Where, each.Order); });
    for (auto& each : all) {
        snapshot.MoreAbove -= each.Item.Where == "above";
        snapshot.MoreBelow -= each.Item.Where == "below";
        snapshot.MoreFields -= each.IsField;
        snapshot.Items.push_back(std::move(each.Item));
    }
}

base::Result<Snapshot> list(base::Context& ctx, PageCore& page, const SnapshotOptions& options) {
    TRY(DiscoverAll(ctx, page));
    const auto frames = TRY(ShownFrames(ctx, page));
    const auto turn = TRY(page.Marks->Listing.Take(ctx));
    Snapshot snapshot;
    std::vector<offered> all;
    for (const auto& frame : frames) {
        const auto done = offer(ctx, page, frame, options, snapshot, all);
        if (!done && (&frame == &frames.front() || EndsTheCall(ctx, done.error()))) return done.error();
    }
    keepBest(std::move(all), options, snapshot);
    snapshot.Next = page.Marks->Next;
    return snapshot;
}

}  // namespace

SnapItem ItemFrom(const json::Value& item) {
    return {.ID = IntAt(item, "id"),
            .Role = TextAt(item, "role"),
            .Name = TextAt(item, "name"),
            .Value = TextAt(item, "value"),
            .Hint = TextAt(item, "hint"),
            .State = TextAt(item, "state"),
            .Disabled = FlagAt(item, "disabled"),
            .ReadOnly = FlagAt(item, "readOnly"),
            .Expanded = FlagAt(item, "expanded"),
            .Selected = FlagAt(item, "selected"),
            .Context = TextAt(item, "context"),
            .Where = TextAt(item, "where"),
            .Changed = FlagAt(item, "changed")};
}

base::Result<Snapshot> Page::Snapshot(base::Context& ctx, SnapshotOptions options) {
    options.Limit = options.Limit <= 0 ? 60 : std::min(options.Limit, 5000);
    options.Beyond = options.Beyond <= 0 ? options.Limit : std::min(options.Beyond, options.Limit);
    for (int tries = 1;; tries++) {
        auto snapshot = list(ctx, *core, options);
        if (snapshot || !snapshot.error().Is(ErrDocumentChanged) || tries == 20) return snapshot;
        TRY(core->Pause(ctx, 50ms));
    }
}

}  // namespace browser

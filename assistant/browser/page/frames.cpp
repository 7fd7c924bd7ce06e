#include "assistant/browser/page/frames.h"

#include <algorithm>

#include "assistant/browser/devtools/values.h"

namespace browser {
namespace {

using namespace devtools;

constexpr std::size_t mostShown = 12, mostMeasured = 40;

Answer measure(base::Context& ctx, PageCore& page, const Frame& frame) {
    const int owner = TRY(page.Worlds.Owner(ctx, frame));
    return page.Worlds.Call(ctx, frame.Parent, {"frameBox", {{"ref", owner}}});
}

}  // namespace

base::Result<std::vector<ShownFrame>> ShownFrames(base::Context& ctx, PageCore& page) {
    std::vector<ShownFrame> shown{{page.Progress.MainFrame()}};
    std::size_t measured = 0;
    for (const auto& frame : page.Progress.Frames()) {
        const auto parent = std::ranges::find(shown, frame.Parent, &ShownFrame::ID);
        if (parent == shown.end()) continue;
        if (shown.size() == mostShown || ++measured > mostMeasured) break;
        const auto box = measure(ctx, page, frame);
        if (!box && EndsTheCall(ctx, box.error())) return box.error();
        if (!box || !box->is_object()) continue;
        const double top = parent->Top + NumberAt(*box, "top");
        const double bottom = parent->Top + std::min(NumberAt(*box, "bottom"), NumberAt(*box, "viewport"));
        shown.push_back({frame.ID, top, std::max(top, parent->ViewTop), std::min(bottom, parent->ViewBottom)});
    }
    return shown;
}

base::Result<std::vector<FrameAnswer>> AskFrames(base::Context& ctx, PageCore& page, const ScriptCall& call) {
    std::vector<FrameAnswer> answers;
    for (const auto& frame : TRY(ShownFrames(ctx, page))) {
        auto answer = page.Worlds.Call(ctx, frame.ID, call);
        if (answer)
            answers.push_back({frame.ID, std::move(*answer)});
        else if (answers.empty() || EndsTheCall(ctx, answer.error()))
            return answer.error();
    }
    return answers;
}

base::Result<> DiscoverAll(base::Context& ctx, PageCore& page) {
    for (const auto& frame : TRY(ShownFrames(ctx, page))) {
        const auto done = page.Worlds.Discover(ctx, frame.ID);
        if (!done && EndsTheCall(ctx, done.error())) return done;  // else most elements are found without it
    }
    return {};
}

base::Result<FrameAnswer> Reach(base::Context& ctx, PageCore& page, FrameAnswer inner) {
    const auto frames = page.Progress.Frames();
    while (TextAt(inner.Value, "state") == "ready" && inner.Frame != page.Progress.MainFrame()) {
        const auto frame = std::ranges::find(frames, inner.Frame, &Frame::ID);
        if (frame == frames.end()) return ErrDocumentChanged;
        const int owner = TRY(page.Worlds.Owner(ctx, *frame));
        json::Object point{
            {"ref", owner}, {"x", NumberAt(inner.Value, "x")}, {"y", NumberAt(inner.Value, "y")}};
        auto outer = TRY(page.Worlds.Call(ctx, frame->Parent, {"reachFrame", std::move(point)}));
        inner.Frame = frame->Parent;
        inner.Value = std::move(outer);
    }
    return inner;
}

}  // namespace browser

// The frames that a person sees, and where they lie.
#pragma once
#include "assistant/browser/page/core.h"

namespace browser {

struct Point {
    double X = 0, Y = 0;
};

struct ShownFrame {
    std::string ID;
    double Top = 0;  // of its content, in the tab's view
    // The part of the tab's view that it fills.
    double ViewTop = 0, ViewBottom = 1e9;
};

// The main frame first, then some of those of its site that have a size.
base::Result<std::vector<ShownFrame>> ShownFrames(base::Context& ctx, PageCore& page);

// Asks each of them. A frame within the page that fails is left out.
struct FrameAnswer {
    std::string Frame;
    json::Value Value;
};
base::Result<std::vector<FrameAnswer>> AskFrames(base::Context& ctx, PageCore& page, const ScriptCall& call);

base::Result<> DiscoverAll(base::Context& ctx, PageCore& page);

// Takes a point of a frame up to the tab's view, with a hit test in each parent. The answer is that of the last
// frame that was asked: its "state" is "ready", with "x" and "y", or says what stands in the way.
base::Result<FrameAnswer> Reach(base::Context& ctx, PageCore& page, FrameAnswer inner);

}  // namespace browser

// What the tools share that change files.
#pragma once
#include "assistant/prechecked.h"
#include "assistant/tools/args/workspace.h"

namespace tools {

// A path outside the working folder is refused before the person is asked about it. The Paths of its
// Classification must be those that it writes.
class WritesInside : public assistant::Classifier, public assistant::Prechecked {
public:
    base::Result<> Precheck(const assistant::ToolContext& at,
                            const assistant::Arguments& arguments) const override {
        for (const auto& path : Classify(at, arguments).Paths) TRY(CleanWorkspacePath(at.WorkingDir, path));
        return {};
    }
};

}  // namespace tools

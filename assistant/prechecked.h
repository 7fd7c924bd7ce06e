// One more thing that a Tool may say about a call (tool.h).
#pragma once
#include "assistant/tool.h"

namespace assistant {

// Tells of a call that it can only fail, before the person is asked to approve it.
class Prechecked {
public:
    virtual ~Prechecked() = default;
    virtual base::Result<> Precheck(const ToolContext& at, const Arguments& arguments) const = 0;
    // The same by what lies in the folder now. Not asked while an earlier call may still change that.
    virtual base::Result<> Foresee(const ToolContext&, const Arguments&) const { return {}; }
};

}  // namespace assistant

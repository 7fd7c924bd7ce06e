// A sub-agent is given some of its parent's tools, so a tool can't know by itself which others its caller has.
#pragma once
#include <memory>

#include "assistant/registry.h"

namespace assistant {

// A value of the Context, which the run sets for each batch of tool calls.
struct CallersTools {
    std::shared_ptr<const Registry> Tools;  // may be null
};

}  // namespace assistant

// A call runs some time after it was judged, and perhaps approved. By then its arguments may mean something
// else.
#pragma once
#include "assistant/tool.h"

namespace assistant {

// A value of the Context of each call that a run makes.
struct Judged {
    const Classification* Call;  // as the person was shown it; never null
};

}  // namespace assistant

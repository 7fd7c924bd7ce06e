// An application's windows and the controls in them, as a short numbered list.
#pragma once
#include "assistant/screen/access/reader.h"

namespace screen {

base::Result<AXSnapshot> ReadSnapshot(AXReader reader, const AXApp& app, const AXQuery& query);

}  // namespace screen

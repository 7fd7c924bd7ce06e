// The application that the model named, if it may be worked.
#pragma once
#include "assistant/screen/access/driver.h"
#include "assistant/screen/access/probes.h"

namespace screen {

inline constexpr base::ErrorKind ErrOwnApplication{
    "Kovo Wenlo is where the person talks to you and approves your actions; "
    "it is not worked through these tools"};

bool IsSelf(const AXApp& app);  // this process, or another copy

// Never Kovo Wenlo itself: the agent could answer its own approval cards.
base::Result<AXApp> ResolveApp(Probes& probes, AXDriver& driver, std::string_view name);

// A control by its number in a snapshot, for the pointer. The gates are the caller's.
base::Result<Element> AXElementFor(base::Context& ctx, Probes& probes, AXDriver& driver, std::string_view app,
                                   int id);

}  // namespace screen

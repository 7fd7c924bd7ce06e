// Applications by the loose names that the model gives them: finding, raising and opening one.
#pragma once
#include <functional>

#include "assistant/screen/ports/ports.h"

namespace screen {

// The path's last part, without ".app" or ".desktop". AXDriver::Resolve knows a running application by it.
std::string BundleName(std::string_view path);
std::vector<Bundle> RunningBundles(ApplicationsPort& applications);
base::Result<AXApp> FindRunning(ApplicationsPort& applications, std::string_view name);

// False when there is none.
bool RaiseApp(ApplicationsPort& applications, std::string_view name);

struct FrontApp {
    std::string Name{};  // empty when that cannot be told
    bool IsSelf = false;
};
FrontApp Frontmost(ApplicationsPort& applications);

inline constexpr base::ErrorKind ErrNoApplications{"no applications could be listed"};
// The path of the best match among all applications; its refusals, or ErrNoApplications.
using Catalogue = std::function<base::Result<std::string>(std::string_view name)>;

// Answers the path that it opened; none when the system knew the name.
base::Result<std::string> OpenApplicationByName(base::Context& ctx, ApplicationsPort& applications,
                                                const std::string& name, Opening how,
                                                const Catalogue& catalogue);

}  // namespace screen

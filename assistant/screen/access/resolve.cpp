#include "assistant/screen/access/resolve.h"

#include <unistd.h>

#include "base/text.h"

namespace screen {

bool IsSelf(const AXApp& app) {
    return app.PID == getpid() || app.Bundle == OwnBundle ||
           text::EqualFold(text::ReplaceAll(app.Name, " ", ""), "kovowenlo");
}

base::Result<AXApp> ResolveApp(Probes& probes, AXDriver& driver, std::string_view name) {
    TRY(probes.AXAccess());
    name = text::Trim(name);
    if (name.empty()) return base::Error("name the application");
    auto app = TRY(driver.Resolve(name));
    if (IsSelf(app)) return ErrOwnApplication;
    return app;
}

base::Result<Element> AXElementFor(base::Context& ctx, Probes& probes, AXDriver& driver, std::string_view app,
                                   int id) {
    return driver.ElementFor(ctx, TRY(ResolveApp(probes, driver, app)), id);
}

}  // namespace screen

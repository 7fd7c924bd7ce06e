#include "assistant/screen/access/resolve.h"

#include <unistd.h>

#include "base/text.h"

namespace screen {
namespace {

bool isSelf(const AXApp& app) {
    return app.PID == getpid() || app.Bundle == OwnBundle ||
           text::EqualFold(text::ReplaceAll(app.Name, " ", ""), "kovowenlo");
}

}  // namespace

base::Result<AXApp> ResolveApp(Probes& probes, AXDriver& driver, std::string_view name) {
    TRY(probes.AXAccess());
    name = text::Trim(name);
    if (name.empty()) return base::Error("name the application");
    auto app = TRY(driver.Resolve(name));
    if (isSelf(app))
        return base::Error(
            "Kovo Wenlo is where the person talks to you and approves your actions; "
            "it is not worked through these tools");
    return app;
}

base::Result<Element> AXElementFor(base::Context& ctx, Probes& probes, AXDriver& driver, std::string_view app,
                                   int id) {
    return driver.ElementFor(ctx, TRY(ResolveApp(probes, driver, app)), id);
}

}  // namespace screen

// The system learns of our addresses from the property list.
#import <ServiceManagement/ServiceManagement.h>
#include <fmt/format.h>
#include <unistd.h>

#include "base/log.h"
#include "base/process/process.h"
#include "desktop/cmd/app/placement.h"
#include "desktop/native/mac/cocoa.h"

namespace app {
namespace {

SMAppService* loginItem() { return [SMAppService agentServiceWithPlistName:@"ai.orvanta.kovowenlo.plist"]; }

}  // namespace

base::Result<> LaunchApp(const std::string& bundle) {
    base::log::Info(fmt::format("Launching {} from PID={}", bundle, ::getpid()));
    return base::StartDetached({.Arguments = {"/usr/bin/open", "-n", bundle, "--args", "--take-over"}});
}

void Register(base::Context&, const std::string& bundle) {
    SMAppService* service = loginItem();
    if (service.status == SMAppServiceStatusEnabled)
        return base::log::Info("service is already enabled, no need to register again");
    if (service.status == SMAppServiceStatusRequiresApproval)
        return base::log::Info("service is currently disabled and will not start at login");
    base::log::Info("service not registered, registering now");
    NSError* failed = nil;
    if (![service registerAndReturnError:&failed])
        base::log::Info(fmt::format("Failed to register {} as a login item: {}", bundle,
                                    native::FromCocoa(failed.description)));
}

void Unregister() {
    NSError* failed = nil;
    if (![loginItem() unregisterAndReturnError:&failed])
        base::log::Info("could not remove the login item: " + native::FromCocoa(failed.description));
}

}  // namespace app

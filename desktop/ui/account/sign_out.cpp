/*
 * Signs the person out in a fixed order: running tasks are stopped, the sign-out call is made, and
 * only when it succeeds is the local state of the account cleared. The clearing steps don't depend
 * on one another, so each failure is logged and the next step still runs.
 */
#include "desktop/ui/account/sign_out.h"

#include "base/log.h"
#include "config/environment.h"
#include "identity/workspace.h"
#include "sdk/client.h"

namespace ui {
namespace {

namespace log = base::log;

constexpr std::chrono::seconds patience{30};

// The person is signed out by then, whatever is left.
void warnOf(const base::Result<>& step, std::string_view message) {
    if (!step) log::Warn(message, {{"error", step.error()}});
}

}  // namespace

base::Result<> SignOut::SignoutRoute(Call& call) const {
    const auto stopped = Stops.StopAll(ErrStopped).size();
    // Limits the sign-out call alone; stopping the tasks is already done.
    base::Context limited(call.Ctx, patience);
    if (const auto out = sdk::Client{.Base = config::ConnectableHost()}.Signout(limited); !out) {
        log::Error("sign out failed", {{"error", out.error()}});
        // Returns before anything local is cleared, so cached user and workspace stay as they
        // were.
        return call.Answer(SignOutResponse{"Couldn't sign out: " + out.error().Text(), false, stopped}, 502);
    }
    warnOf(Store.ClearUser(), "sign out: clearing the cached account failed");
    warnOf(Settings.SelectWorkspace("", ""), "sign out: clearing the selected workspace failed");
    identity::SetCloudWorkspaceID("");  // also when the store has failed
    warnOf(ForgetCloudSkills(), "sign out: removing the cloud skills key failed");
    warnOf(ForgetAccountServers(), "sign out: removing the account's connections failed");
    log::Info("signed out", {{"stoppedTasks", stopped}});
    return call.Answer(SignOutResponse{.SignedOut = true, .StoppedTasks = stopped});
}

}  // namespace ui
